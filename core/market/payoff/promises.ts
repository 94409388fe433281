/** What a development pack promises of its book, as single promises that can be checked against the text. */

import { collapseBlanks } from "../../text/one-line.ts";
import { type PackSection, PACK_PERSON_LABELS as PERSON, packSectionBody } from "../topic/pack-format.ts";
import { type LabelledValue, labelledLine, withoutBlanks } from "../topic/reply-reading.ts";
import { clipText } from "../topic/text-likeness.ts";

/** In the order in which they are checked, when there are too many for one request. */
const PROMISE_CATEGORIES = [
  "opening",
  "structure",
  "beat",
  "character",
  "mechanism",
  "world",
  "reader",
  "keep",
] as const;
type PromiseCategory = (typeof PROMISE_CATEGORIES)[number];

export interface DevPackPromise {
  id: string;
  category: PromiseCategory;
  label: string;
  text: string;
  /** Of a beat. */
  chapter?: number;
}

const PROMISE_TEXT_MAX = 180;
const PROMISES_MAX = 16;
const SUPPORTING_MAX = 2;
const WORLD_RULES_MAX = 3;

type Found = Omit<DevPackPromise, "id">;

interface PromiseLine {
  category: PromiseCategory;
  label: string;
  section: PackSection;
  /** Finds the line by its label, without blanks. */
  line: RegExp;
  /** Opens the value, and says nothing. */
  lead?: RegExp;
}

/** Promises that stand in a line of their own. */
const PROMISE_LINES: readonly PromiseLine[] = [
  { category: "reader", label: "读者承诺", section: "market", line: /^读者承诺/, lead: /^一句话[：:]/ },
  { category: "mechanism", label: "核心机制", section: "engine", line: /^金手指/, lead: /^能力[：:]/ },
  { category: "character", label: "主角内核", section: "engine", line: /^主角内核$/ },
  { category: "character", label: "对手与升级", section: "engine", line: /^对手/ },
  { category: "structure", label: "黄金三章", section: "structure", line: /^黄金三章/ },
  { category: "structure", label: "承诺-兑现阶梯", section: "structure", line: /^承诺-兑现阶梯/ },
  { category: "structure", label: "第一卷高潮", section: "structure", line: /^第一卷高潮/ },
  { category: "opening", label: "第 3 章兑现承诺", section: "opening", line: /第3章.*兑现/ },
  { category: "opening", label: "第 1 章留下读者", section: "opening", line: /为什么留下/ },
  { category: "keep", label: "必须保留", section: "review", line: /^必须保留/ },
];

export function extractDevPackPromises(pack: string): DevPackPromise[] {
  const lines = PROMISE_LINES.map(({ category, label, section, line, lead = /^/ }): Found => {
    const field = packFields(pack, section).find((candidate) => line.test(withoutBlanks(candidate.label)));
    return { category, label, text: field?.value.replace(lead, "") ?? "" };
  });
  const found = [...lines, ...peoplePromises(pack), ...rulePromises(pack), ...beatPromises(pack)].map((promise) => ({
    ...promise,
    text: clipText(collapseBlanks(promise.text), PROMISE_TEXT_MAX).text,
  }));
  const isFirst = ({ label }: Found, at: number) => found.findIndex((promise) => promise.label === label) === at;
  return found
    .filter((promise, at) => promise.text && isFirst(promise, at))
    .map((promise, at) => ({ id: `p${at + 1}`, ...promise }));
}

function peoplePromises(pack: string): Found[] {
  const people = packFields(pack, "bible");
  const lineOf = (role: string) => people.find(({ label }) => label === role)?.value ?? "";
  const hero = lineOf(PERSON.protagonist);
  const opponent = lineOf(PERSON.antagonist);
  const supporting = people.filter(({ label }) => label === PERSON.supporting).slice(0, SUPPORTING_MAX);
  const promise = (label: string, ...parts: string[]): Found => {
    return { category: "character", label, text: parts.filter(Boolean).join("；") };
  };
  return [
    promise("主角弧光", namedAs(PERSON.protagonist, hero), trait(hero, PERSON.arc), trait(hero, PERSON.lie)),
    promise("对手升级", namedAs(PERSON.antagonist, opponent), trait(opponent, PERSON.escalation)),
    ...supporting.map(({ value }, at) =>
      promise(`配角 ${at + 1}`, personName(value), trait(value, PERSON.function), trait(value, PERSON.arc)),
    ),
  ];
}

function namedAs(role: string, value: string): string {
  const name = personName(value);
  return name && `${role} ${name}`;
}

/** "林青（医女）；欲望：…" begins with the name, unless there is none. */
export function personName(value: string): string {
  const name = value.split(/[（(；;]/, 1)[0]?.trim() ?? "";
  return /[：:]/.test(name) ? "" : name;
}

const NEXT_TRAIT_RE = new RegExp(`[；;]\\s*(?:${Object.values(PERSON).join("|")})[：:]`);

/** What a person's line says behind this label, up to the next: it may hold semicolons. */
function trait(value: string, label: string): string {
  const mark = new RegExp(`${label}[：:]`).exec(value);
  const [text = ""] = mark ? value.slice(mark.index + mark[0].length).split(NEXT_TRAIT_RE, 1) : [];
  return text.trim() && `${label}：${text.trim()}`;
}

function rulePromises(pack: string): Found[] {
  const rules = packSectionBody(pack, "world").flatMap((line) => /^\s*[-*+]\s(.*)$/s.exec(line)?.[1]?.trim() || []);
  return rules.slice(0, WORLD_RULES_MAX).map((text, at) => ({ category: "world", label: `世界规则 ${at + 1}`, text }));
}

function beatPromises(pack: string): Found[] {
  return packFields(pack, "beats").flatMap(({ label, value }) => {
    const chapter = Number(/^第([0-9]+)章$/.exec(withoutBlanks(label))?.[1]);
    return chapter ? { category: "beat" as const, label: `第 ${chapter} 章节拍`, text: value, chapter } : [];
  });
}

/** Lines of a section that have a label; the author may have taken the list marks away. */
export function packFields(pack: string, section: PackSection): LabelledValue[] {
  return packSectionBody(pack, section).flatMap((line) => {
    const field = labelledLine(line.trim().replace(/^[-*+]\s+/, ""));
    return field?.label && field.value ? field : [];
  });
}

/** Those that can be checked by now, the most telling first. */
export function selectPromises(promises: readonly DevPackPromise[], lastWritten: number): DevPackPromise[] {
  const rank = ({ category }: DevPackPromise) => PROMISE_CATEGORIES.indexOf(category);
  return promises
    .filter(({ chapter = 0 }) => chapter <= lastWritten)
    .sort((a, b) => rank(a) - rank(b) || (a.chapter ?? 0) - (b.chapter ?? 0))
    .slice(0, PROMISES_MAX);
}
