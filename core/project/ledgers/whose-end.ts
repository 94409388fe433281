/**
 * Whose end the notes of a chapter tell of. 苏瑶（将军） may be 苏瑶 herself; 苏瑶（替身）, 苏瑶（傀儡） and 苏瑶（梦中） are not, and no
 * list could hold all that a story puts in somebody's place. So she lives on, unless the book itself knows her by what stands
 * behind her name.
 */
import { type ExtraField, LABEL_MAX_LENGTH } from "../../text/field-lines.ts";
import { withoutBold } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { castEntryNames, parseCastOverview } from "../bible/cast-overview.ts";
import { type EntityEntry, entityFinder, isPerson } from "../bible/entities.ts";
import { isOwnDeath } from "../bible/life-status.ts";
import { MIN_NAME_FORM_LENGTH, withoutAliasLabel, withoutNameNote } from "../bible/person-names.ts";
import { characterCardNames, splitDocCards } from "../bible/setting-cards.ts";
import { type CharacterState, isDeath, type StateChange } from "./character-state.ts";
import { nameInNote } from "./name-keys.ts";

/** What the book has of its people. */
interface PeopleOnRecord {
  state: readonly CharacterState[];
  entities: readonly EntityEntry[];
  /** The text of "characters.md". */
  characters: string;
}

const PART_RE = /[，,。；;、/|（）()\s]+/;
const IDENTITY_LABEL_RE = /(?:身份|职[位务业]|官[职衔]|头衔|爵位|定位|角色|称呼|[称封名外绰道法]号|[化别本真姓又]名)$/;
/** 有一具化身 and 被替身顶替 tell what he has, and what befell him. */
const NO_ROLE_RE = /[有带养炼控召借被着]/;
/** 掌门（林岳） is 林岳, whatever else the book has of him. 侍卫（林岳） and 师父（林岳） may be people of his. */
const OFFICE_RE =
  /^[^假伪冒]*(?:掌[门教柜]|[宗门帮教城庄谷岛堂峰阁寨族府盟楼]主|长老|将军|元帅|统领|都督|太守|知府|县令|捕头|丞相|宰相|国师|皇帝|皇后|太后|太子|公主|王爷|世子)$/;
/** Who only leaves the story. */
const GONE_RE = /^(?:已经?|暂时|彻底)?(?:退场|离场|离[开去]|远[走行]|归隐|失踪|下落不明)[^的]*$/;

/**
 * The changes, with his plain name for whoever dies or leaves under one with a note, and with a mark where that is somebody
 * else than the bearer of the name.
 */
export function withWhoseEnd(changes: readonly StateChange[], people: PeopleOnRecord): StateChange[] {
  let find: ReturnType<typeof ownerFinder> | undefined;
  return changes.map((change) => {
    const isEnd = change.op === "remove" || isDeath(change);
    if (!isEnd || !withoutNameNote(change.name)) return change;
    find ??= ownerFinder(people);
    const name = find(change);
    return name ? { ...change, name } : { ...change, isOfAnother: true };
  });
}

/** The name of the one who is plainly meant; nothing where that may be somebody else. */
function ownerFinder(people: PeopleOnRecord): (change: StateChange) => string | undefined {
  const headings = new Set(people.state.map(({ name }) => name.trim()));
  const findEntities = entityFinder(people.entities.filter(isPerson));
  const isOnRecord = (name: string) => headings.has(name) || findEntities(name).length > 0;
  const rolesOf = roleFinder(people);
  const isKnownAs = (name: string, role: string) => rolesOf(name).some((told) => isRole(told, role));
  return (change) => {
    const name = change.name.trim();
    const bare = withoutNameNote(name) ?? name;
    if (headings.has(name)) return headings.has(bare) ? undefined : name;
    const note = nameInNote(name);
    const isState = (part: string) => isOwnDeath(part) || (!isDeath(change) && GONE_RE.test(part));
    if (note.split(PART_RE).every((part) => isState(part) || isKnownAs(bare, withoutAliasLabel(part)))) return bare;
    const isOffice = OFFICE_RE.test(bare) && !isOnRecord(bare);
    return isOnRecord(note) && (isOffice || isKnownAs(note, bare)) ? note : undefined;
  };
}

/** 镇北将军 is a 将军. Only what comes first says what he is: 弟子，体内封印残魂 makes him no 残魂. */
function isRole(told: string, role: string): boolean {
  const [first = "", ...others] = told.split(PART_RE);
  if (first === role || others.includes(role)) return true;
  return role.length >= MIN_NAME_FORM_LENGTH && first.endsWith(role) && !NO_ROLE_RE.test(first);
}

/** What the book calls somebody: his other names, his titles, and what he is. */
function roleFinder({ state, entities, characters }: PeopleOnRecord): (name: string) => string[] {
  const findEntities = entityFinder(entities);
  const cast = parseCastOverview(characters);
  const { cards } = splitDocCards(characters);
  // Whoever died in a chapter stands there, too, under the name by which its notes told of him.
  const listed = entities.filter(({ title, firstChapter }) => firstChapter || !withoutNameNote(title));
  return (name) => {
    const [entity, namesake] = findEntities(name);
    const others = entity && !namesake ? [entity.title, ...entity.aliases] : [];
    const names = new Set([name, ...others.filter((other) => findEntities(other).length === 1)]);
    const roles = [
      ...headedBy(listed, names, ({ title }) => title).flatMap(({ title, aliases, extra }) => [
        nameInNote(title),
        ...aliases,
        ...extra.flatMap(rolesInField),
      ]),
      ...headedBy(state, names, (person) => person.name).flatMap((person) => [
        nameInNote(person.name),
        ...person.fields.flatMap(rolesInField),
      ]),
      // Behind the first part of his line anything may be told.
      ...headedBy(cast, names, (entry) => entry.name).flatMap((entry) => [
        ...castEntryNames(entry),
        ...entry.blurb.split(PART_RE).slice(0, 1),
        entry.tier,
      ]),
      ...headedBy(cards, names, ({ title }) => title).flatMap((card) => [
        nameInNote(card.title),
        ...characterCardNames(card),
        ...rolesInCard(card.section),
      ]),
    ];
    return [...names, ...roles.map(withoutAliasLabel)].filter(Boolean);
  };
}

/** Those who bear one of the names alone, else the only one who bears it with a note. */
function headedBy<Item>(items: readonly Item[], names: ReadonlySet<string>, nameOf: (item: Item) => string): Item[] {
  const exact = items.filter((item) => names.has(nameOf(item).trim()));
  if (exact.length > 0) return exact;
  const noted = items.filter((item) => names.has(withoutNameNote(nameOf(item)) ?? ""));
  return noted.length === 1 ? noted : [];
}

/** 医女；能力：傀儡、化身 is one field behind the other. */
function rolesInField({ label, value }: ExtraField): string[] {
  const isIdentity = label.length <= LABEL_MAX_LENGTH && IDENTITY_LABEL_RE.test(label);
  return isIdentity ? value.split(/[；;\n]/).slice(0, 1) : [];
}

/** "- **身份**：医女", "| 身份 | 医女 |", and 医女 below "### 身份". */
function rolesInCard(section: string): string[] {
  const lines = splitLines(section).flatMap((line) => withoutBold(line).replace(/^[-*•|\s]+/, "") || []);
  return lines.flatMap((line, at) => {
    const [, heading = ""] = /^###+\s*(\S.*)/.exec(lines[at - 1] ?? "") ?? [];
    const [label = "", ...values] = line.split(/[：:|]/);
    const fields = [
      { label: heading.trim(), value: line },
      { label: label.trim(), value: values.join(" ") },
    ];
    return fields.flatMap(rolesInField);
  });
}
