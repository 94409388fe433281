/** Where each important person stands now, as free labelled fields, and the change lists that chapters bring. */
import { type ExtraField, fieldLine } from "../../text/field-lines.ts";
import { replyLines } from "../../text/generated-document.ts";
import { splitLines } from "../../text/lines.ts";
import { sectionTitle } from "../../text/markdown-sections.ts";
import { collapseBlanks } from "../../text/one-line.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { nameKey, stripNameQuotes, titleFinder } from "./name-keys.ts";

export interface CharacterState {
  name: string;
  /** In file order; a label may repeat and a value may span several lines. */
  fields: ExtraField[];
}

export interface StateChange {
  op: "update" | "add" | "remove";
  name: string;
  /** In an update, an empty value deletes the field. */
  fields: ExtraField[];
}

export const STATE_CHANGE_VERBS: ReadonlyMap<string, StateChange["op"]> = new Map([
  ["更新", "update"],
  ["修改", "update"],
  ["新增", "add"],
  ["新出场", "add"],
  ["添加", "add"],
  ["移除", "remove"],
  ["退场", "remove"],
  ["删除", "remove"],
]);

export function parseCharacterState(text: string): CharacterState[] {
  const states: CharacterState[] = [];
  let open: CharacterState | undefined;
  for (const line of splitLines(text)) {
    const name = sectionTitle(line);
    if (name !== null) {
      open = { name, fields: [] };
      states.push(open);
    } else if (open && !/^(?:#\s|>)/.test(line)) {
      readFieldLine(open.fields, line);
    }
  }
  return states.filter(({ fields }) => fields.length > 0);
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
 * Whether writing a state text back from its parsed form would drop or reword a line of it. The author may have noted
 * something that is no field; whoever rewrites the file keeps a copy of such a text first.
 */
export function rewriteLosesStateText(text: string): boolean {
  const kept = new Set(splitLines(serializeCharacterState(parseCharacterState(text))).map((line) => line.trim()));
  return splitLines(text).some((line) => !kept.has(line.trim()));
}

/** The change list of one chapter: the first change of each person. */
export function parseStateChanges(reply: string): StateChange[] {
  const changes = new Map<string, StateChange>();
  let open: StateChange | undefined;
  const close = () => {
    if (!open || (open.op !== "remove" && open.fields.length === 0)) return;
    const key = nameKey(open.name);
    if (key && !changes.has(key)) changes.set(key, open);
  };
  for (const line of replyLines(reply)) {
    const title = sectionTitle(line);
    if (title !== null) {
      close();
      open = openChange(title);
    } else if (open) {
      readFieldLine(open.fields, line);
    }
  }
  close();
  return [...changes.values()];
}

/** "更新：张三" names what to do; a bare name adds the person. Any other heading with a colon is none of ours. */
function openChange(title: string): StateChange | undefined {
  const colon = title.search(/[：:]/);
  const op = colon < 0 ? "add" : STATE_CHANGE_VERBS.get(title.slice(0, colon).trim());
  const name = stripNameQuotes(title.slice(colon + 1));
  return op && name ? { op, name, fields: [] } : undefined;
}

/** The states after a chapter. Names match exactly, or loosely when only one person can be meant. */
export function applyStateChanges(
  states: readonly CharacterState[],
  changes: readonly StateChange[],
): CharacterState[] {
  const result = new Set(states.map(({ name, fields }) => ({ name, fields: fields.map((field) => ({ ...field })) })));
  const find = titleFinder([...result], ({ name }) => name);
  for (const { op, name, fields } of changes) {
    const person = find(name);
    if (op === "remove") {
      if (person) result.delete(person);
    } else if (person) {
      for (const field of fields) setField(person.fields, field);
    } else if (op === "add") {
      result.add({ name: name.trim(), fields: fields.map((field) => ({ ...field })) });
    }
  }
  return [...result];
}

function setField(fields: ExtraField[], { label, value }: ExtraField): void {
  const at = fields.findIndex((field) => field.label === label);
  const found = fields[at];
  if (found && value) found.value = value;
  else if (found) fields.splice(at, 1);
  else if (value) fields.push({ label, value });
}

/** One line per person within a token budget; people named in one of the focus texts come first. */
export function pickCharacterStateLines(
  states: readonly CharacterState[],
  tokenBudget: number,
  focusTexts: readonly string[] = [],
): string {
  const inFocus = ({ name }: CharacterState) =>
    name.trim() !== "" && focusTexts.some((text) => text.includes(name.trim()));
  const focused = new Set(states.filter(inFocus));
  const others = states.filter((state) => !focused.has(state));
  return takeWithinBudget([...focused, ...others].map(formatStateLine), tokenBudget, estimateTokens).join("\n");
}

function formatStateLine({ name, fields }: CharacterState): string {
  return `- ${name}：${fields.map(({ label, value }) => `${label} ${collapseBlanks(value)}`).join("；")}`;
}
