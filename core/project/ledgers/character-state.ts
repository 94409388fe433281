/** Where each important person stands now, as free labelled fields, and the change lists that chapters bring. */
import { type ExtraField, fieldLine } from "../../text/field-lines.ts";
import { replyLines, withoutBold } from "../../text/generated-document.ts";
import { isLeftAsIs, isToldGone, withoutLeftNote } from "../../text/left-as-is.ts";
import { detectLineEnding, lineSpans, splitLines } from "../../text/lines.ts";
import { headingSpans, type SectionSpan, sectionTitle } from "../../text/markdown-sections.ts";
import { collapseBlanks, joinLines } from "../../text/one-line.ts";
import { titleOf } from "../../text/reply-headings.ts";
import { withTabledEntries } from "../../text/reply-tables.ts";
import { insertSection, removeSections } from "../../text/section-edits.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { entityFinder, type NamedEntity } from "../bible/entities.ts";
import { isOwnDeath, saysAlive, saysDead } from "../bible/life-status.ts";
import { withoutNameNote } from "../bible/person-names.ts";
import { CHANGE_VERBS, type ChangeOp, withEqualHeadings } from "./change-headings.ts";
import { itemsWithNote, nameInNote, nameKey, notedTitleFinder, stripNameQuotes, titleFinder } from "./name-keys.ts";

export interface CharacterState {
  name: string;
  /** In file order; a label may repeat and a value may span several lines. */
  fields: ExtraField[];
}

export interface StateChange {
  op: ChangeOp;
  name: string;
  /** In an update, an empty value deletes the field. */
  fields: ExtraField[];
  /** It tells of 苏瑶（替身）, and not of 苏瑶: nobody is meant who isn't called exactly so. */
  isOfAnother?: boolean;
}

export function parseCharacterState(text: string): CharacterState[] {
  const states: CharacterState[] = [];
  let open: CharacterState | undefined;
  for (const line of splitLines(text)) {
    const name = sectionTitle(line);
    if (name !== null) {
      open = { name, fields: [] };
      states.push(open);
    } else if (open && !isAside(line)) {
      readFieldLine(open.fields, line);
    }
  }
  return states.filter(({ fields }) => fields.length > 0);
}

/** A title or a quotation among the fields is the author's, and no part of them. */
function isAside(line: string): boolean {
  return /^(?:#\s|>)/.test(line);
}

/** Adds a field, or continues the last one; a loose line before the first field belongs to nothing. */
function readFieldLine(fields: ExtraField[], line: string): void {
  const field = fieldLine(line);
  const last = fields.at(-1);
  if (field) fields.push(field);
  else if (last && line.trim()) last.value = `${last.value}\n${line.trim()}`.trim();
}

export function serializeCharacterState(states: readonly CharacterState[]): string {
  const lines = ["# 人物当前状态", ""];
  for (const { name, fields } of states) {
    lines.push(`## ${name}`, ...fields.map(({ label, value }) => `- ${label}：${value}`), "");
  }
  return lines.join("\n");
}

/**
 * The change list of one chapter: the first change of each person, unless he dies after it. Where the dead man's name is added
 * anew, it has gone to somebody else: the 皇帝 is dead, long live the 皇帝.
 */
export function parseStateChanges(reply: string): StateChange[] {
  const changes = new Map<string, StateChange>();
  let open: StateChange | undefined;
  const close = () => {
    if (open) open = withPlainName({ ...open, fields: changedFields(open.fields) });
    if (!open || (open.op !== "remove" && open.fields.length === 0)) return;
    const key = nameKey(open.name);
    const known = changes.get(key);
    const isNews = !known || isDeath(open) || (open.op === "add" && isDeath(known));
    if (key && isNews) changes.set(key, open);
  };
  for (const line of replyLines(withEqualHeadings(withTabledEntries(reply, [...CHANGE_VERBS.keys()])))) {
    if (sectionTitle(line) !== null) {
      close();
      open = openChange(titleOf(line));
    } else if (open && !isAboutOthers(line)) {
      readFieldLine(open.fields, line);
    }
  }
  close();
  return [...changes.values()];
}

/** Two lines with one label, such as 关系, say two things. Without a value, or told to be gone, the field goes. */
function changedFields(lines: readonly ExtraField[]): ExtraField[] {
  const said = new Map<string, Set<string>>();
  for (const { label, value } of lines) {
    if (isLeftAsIs(value)) continue;
    const values = said.get(label) ?? new Set();
    said.set(label, isToldGone(value) ? values : values.add(withoutLeftNote(value)));
  }
  return [...said].map(([label, values]) => ({ label, value: [...values].filter(Boolean).join("；") }));
}

/** 韩七（战死） is 韩七, and what stands behind his name is his state. Told dead as 韩七（假死）, he is not. */
function withPlainName(change: StateChange): StateChange {
  const { name, fields } = change;
  const note = nameInNote(name);
  const bare = withoutNameNote(name);
  const isAlive = saysAlive(note);
  if (!bare || !(isAlive || isOwnDeath(note))) return change;
  const isStatus = ({ label }: ExtraField) => STATUS_LABEL_RE.test(label);
  if (!fields.some(isStatus)) return { ...change, name: bare, fields: [{ label: "状态", value: note }, ...fields] };
  if (!isAlive || !isDeath(change)) return { ...change, name: bare };
  const doubted = fields.map((field) => (isStatus(field) ? { ...field, value: `${field.value}（${note}）` } : field));
  return { ...change, name: bare, fields: doubted };
}

/** 阿苓、顾行舟：无变化 is no part of the value above it. */
function isAboutOthers(line: string): boolean {
  return !fieldLine(line) && isLeftAsIs(line.slice(line.search(/[：:]/) + 1));
}

/** "更新：张三" names what to do; a bare name adds the person. Any other heading with a colon is none of ours. */
function openChange(title: string): StateChange | undefined {
  const colon = title.search(/[：:]/);
  const op = colon < 0 ? "add" : CHANGE_VERBS.get(title.slice(0, colon).trim());
  const name = stripNameQuotes(title.slice(colon + 1));
  return op && name ? { op, name, fields: [] } : undefined;
}

/** True for a change that says so. Who only leaves the story doesn't die of it. */
export function isDeath(change: StateChange): boolean {
  return statusesOf(change).some((status) => saysDead(status, change.op === "remove"));
}

/** True for a change that says so of somebody who was thought dead. A new place alone may be one of somebody's memories. */
export function isReturn(change: StateChange): boolean {
  return statusesOf(change).some(saysAlive);
}

const STATUS_LABEL_RE = /^(?:(?:当前|最新|目前|现)?状态|生死(?:状态)?|存亡|结局)$/;

function statusesOf({ fields }: StateChange): string[] {
  return fields.flatMap(({ label, value }) => (STATUS_LABEL_RE.test(label) ? value : []));
}

/** What is told of the dead, of their graves, and of how others remember them. */
const ABOUT_THE_DEAD_RE =
  /[死逝殒葬墓坟尸]|(?<![逃流])亡|[已病身]故|遗[体物言像愿骨]|灵[堂位牌柩]|魂|[回追]忆|梦[中里见]|幻[象影觉]|[消溃]散|生前|追[封谥]|昭雪|平反|安息|入土|头七/;

/**
 * For a name that a dead man bears. Whoever has a state, or is introduced, in words that speak of no dead, is somebody who lives:
 * the next 皇帝, or he himself.
 */
export function showsLife(change: StateChange): boolean {
  const { op, name, fields } = change;
  const whoHeIs = [nameInNote(name), ...fields.flatMap(({ label, value }) => (label === "身份" ? value : []))];
  const isIntroduced = op === "add" && whoHeIs.some(Boolean);
  const told = [nameInNote(name), ...fields.map(({ value }) => value)];
  return (isIntroduced || statusesOf(change).length > 0) && !told.some((value) => ABOUT_THE_DEAD_RE.test(value));
}

/** Else what the ledger has of his death would stand beside his new place. */
export function withLivingStatus(change: StateChange): StateChange {
  if (statusesOf(change).length > 0) return change;
  return { ...change, fields: [{ label: "状态", value: "存活" }, ...change.fields] };
}

/**
 * "state.md" after a chapter. Names match exactly, or loosely when only one person can be meant; who is there already is also
 * known by his other names among the `entities`. The author notes more about his people than fields: those lines stay, even
 * when the person goes.
 */
export function applyStateChanges(
  text: string,
  changes: readonly StateChange[],
  entities: readonly NamedEntity[] = [],
): string {
  const findEntity = entityFinder(entities);
  return changes.reduce((state, change) => applyStateChange(state, change, findEntity), text);
}

/** Names of the updates that had nobody to change. `text` is the ledger after all changes. */
export function updatesWithoutPerson(
  text: string,
  changes: readonly StateChange[],
  entities: readonly NamedEntity[],
): string[] {
  const findEntity = entityFinder(entities);
  return changes.flatMap((change) =>
    change.op === "update" && !findPerson(text, change, findEntity) ? change.name.trim() : [],
  );
}

type EntityFinder = ReturnType<typeof entityFinder>;

function findPerson(text: string, change: StateChange, findEntity: EntityFinder): SectionSpan | undefined {
  const { op, name } = change;
  const people = headingSpans(text);
  const titleOf = ({ heading }: SectionSpan) => heading;
  const find = titleFinder(people, titleOf);
  if (change.isOfAnother) return find(name);
  const findNoted = (wanted: string) => {
    const [noted, another] = itemsWithNote(people, titleOf, wanted);
    return find(wanted) ?? find(nameInNote(wanted)) ?? (another ? undefined : noted);
  };
  // Who comes back as 裴九（假死归来） was there before.
  if (op === "add") return findNoted(name) ?? (isReturn(change) ? find(withoutNameNote(name) ?? "") : undefined);
  const found = find(name) ?? find(nameInNote(name)) ?? notedTitleFinder(people, titleOf)(name);
  if (found) return found;
  // The list of entities may know only one of them.
  if (itemsWithNote(people, titleOf, name).length > 1) return undefined;
  const [entity, namesake] = findEntity(name);
  const called = entity && !namesake ? [findNoted(entity.title), ...entity.aliases.map(find)] : [];
  const [known, another] = new Set(called.filter((person) => person !== undefined));
  return known && !another ? known : findNoted(name);
}

function applyStateChange(text: string, change: StateChange, findEntity: EntityFinder): string {
  const { op, name, fields } = change;
  const person = findPerson(text, change, findEntity);
  if (!person) {
    if (op !== "add") return text;
    const started = text.trim() ? text : serializeCharacterState([]);
    return insertSection(started, started.length, [`## ${name.trim()}`, ...fields.map(formatField)].join("\n"));
  }
  const { headingEnd, end } = person;
  const notes = text.slice(headingEnd, end);
  if (op === "remove") {
    const left = joinNotes(readNotes(notes).filter(({ field }) => field === undefined));
    return left.trim() ? text.slice(0, headingEnd) + left + text.slice(end) : removeSections(text, [person]);
  }
  return text.slice(0, headingEnd) + fields.reduce(setField, notes) + text.slice(end);
}

/** On one line: whatever stands on a line of its own is the author's. */
function formatField({ label, value }: ExtraField): string {
  return `- ${label}：${joinLines(value)}`;
}

interface NoteLine {
  text: string;
  lineBreak: string;
  /** The number of the line with which its field begins; undefined for the author's own lines, which belong to none. */
  field: number | undefined;
}

/**
 * The lines below a person's heading, told apart as `parseCharacterState` does. But what stands behind all fields and a blank
 * line is a note of the author's, and no change takes it away.
 */
function readNotes(notes: string): NoteLine[] {
  const lines = lineSpans(notes).map(({ start, end, next }) => ({
    text: notes.slice(start, end),
    lineBreak: notes.slice(end, next),
  }));
  const last = lines.findLastIndex(({ text }) => fieldLine(text));
  let field: number | undefined;
  return lines.map((line, at) => {
    const isBlank = !line.text.trim();
    if (at <= last && fieldLine(line.text)) field = at;
    else if (at > last && isBlank) field = undefined;
    return { ...line, field: isAside(line.text) || isBlank ? undefined : field };
  });
}

function joinNotes(lines: readonly NoteLine[]): string {
  return lines.map(({ text, lineBreak }) => text + lineBreak).join("");
}

function labelOf(line: string): string | undefined {
  return withoutBold(fieldLine(line)?.label ?? "") || undefined;
}

/** The lines below a person's heading with the field set; a field without a value goes. */
function setField(notes: string, field: ExtraField): string {
  const lines = readNotes(notes);
  const old = lines.find(({ text }) => labelOf(text) === field.label);
  if (old) {
    const [label = ""] = /^[^：:]*[：:]\s*/.exec(old.text) ?? [];
    const now = field.value ? [{ ...old, text: label + joinLines(field.value) }] : [];
    return joinNotes(lines.flatMap((line) => (line === old ? now : line.field === old.field ? [] : line)));
  }
  if (!field.value) return notes;
  // Behind the last field and what the author noted right below it.
  const lastOfFields = lines.findLastIndex((line) => line.field !== undefined);
  const gap = lines.findIndex(({ text }, at) => at > lastOfFields && !text.trim());
  const place = lastOfFields < 0 ? 0 : gap < 0 ? lines.length - 1 : gap - 1;
  const added = detectLineEnding(notes) + formatField(field);
  return joinNotes(lines.map((line, at) => (at === place ? { ...line, text: line.text + added } : line)));
}

/** One line per person within a token budget; people named in one of the focus texts come first. */
export function pickCharacterStateLines(
  states: readonly CharacterState[],
  tokenBudget: number,
  focusTexts: readonly string[] = [],
): string {
  const focused = namedInTexts(states, focusTexts, ({ name }) => [name]);
  const lines = [...new Set([...focused, ...states])];
  return takeWithinBudget(lines.flatMap(formatStateLine), tokenBudget, estimateTokens).join("\n");
}

/** The people whom the texts name, those of an earlier text first: the plan of a chapter counts for more than the last one. */
export function namedInTexts(
  states: readonly CharacterState[],
  texts: readonly string[],
  namesOf: (state: CharacterState) => readonly string[],
): CharacterState[] {
  const firstText = (state: CharacterState) => {
    const names = namesOf(state).flatMap((name) => withoutNameNote(name) ?? (name.trim() || []));
    return texts.findIndex((text) => names.some((name) => text.includes(name)));
  };
  return states
    .map((state) => ({ state, at: firstText(state) }))
    .filter(({ at }) => at >= 0)
    .sort((a, b) => a.at - b.at)
    .map(({ state }) => state);
}

/** None for a person of whom nothing is told: 伤势 without a value would pass for an injury. */
function formatStateLine({ name, fields }: CharacterState): string[] {
  const told = fields.filter(({ value }) => value.trim() !== "");
  return told.length > 0
    ? [`- ${name}：${told.map(({ label, value }) => `${label} ${collapseBlanks(value)}`).join("；")}`]
    : [];
}
