/** The field lines of the story documents, "- 状态：埋设", and the entries that are made of them. */

import { splitLines } from "./lines.ts";
import { sectionTitle } from "./markdown-sections.ts";

/** A longer label is no label: the line is prose. */
export const LABEL_MAX_LENGTH = 12;

/** A leading "1." or "-", removed by callers that want the bare item. */
export const LIST_MARKER_RE = /^(?:\d+\s*[.、)]|[-*])\s*/;

/** A labelled value; where an entry keeps such a list, they are the fields it has no name for and writes back. */
export interface ExtraField {
  label: string;
  value: string;
}

export interface LabeledFields<Field extends string> {
  fields: Record<Field, string>;
  extra: ExtraField[];
}

export interface EntryHandlers<Entry> {
  create(title: string): Entry;
  /** The label whose value is the entry's content. */
  contentLabel?: string;
  /** Answers false when the entry has no such field. */
  field(entry: Entry, label: string, value: string): boolean;
  pushExtra(entry: Entry, label: string, value: string): void;
  finalize(entry: Entry, contentValue: string, freeLines: string[]): void;
}

/**
 * A bullet without indentation, a label and the first colon of the line, of either width. What looks for the colon first
 * costs the same for every line; models sometimes send thousands of blanks.
 */
export function fieldLine(line: string): ExtraField | null {
  const colon = line.search(/[：:]/);
  if (colon < 2 || !/^[-*]/.test(line)) return null;
  const label = line.slice(1, colon).trim();
  return label.length <= LABEL_MAX_LENGTH ? { label, value: line.slice(colon + 1).trim() } : null;
}

/** Reads fields whose values may go on over the following lines. What stands before the first field is left out. */
export function parseLabeledFields<Field extends string>(
  lines: readonly string[],
  labels: Readonly<Record<string, Field>>,
): LabeledFields<Field> {
  const names = new Map(Object.entries(labels));
  const values = new Map<Field, ExtraField>();
  for (const name of names.values()) values.set(name, { label: name, value: "" });
  const extra: ExtraField[] = [];
  let target: ExtraField | undefined;
  for (const line of lines) {
    const field = fieldLine(line);
    if (field) {
      const name = names.get(field.label);
      if (name === undefined) extra.push(field);
      else values.set(name, field);
      target = field;
    } else if (target && line.trim()) {
      target.value = target.value ? `${target.value}\n${line.trim()}` : line.trim();
    }
  }
  const fields = Object.fromEntries([...values].map(([name, { value }]) => [name, value]));
  return { fields: fields as Record<Field, string>, extra };
}

/** Reads the "## " entries of a ledger. Here a field ends with its line; loose lines belong to the entry's content. */
export function parseEntryBlocks<Entry>(text: string, handlers: EntryHandlers<Entry>): Entry[] {
  const entries: Entry[] = [];
  let open: { entry: Entry; contentValue: string; freeLines: string[] } | undefined;
  const close = () => {
    if (!open) return;
    handlers.finalize(open.entry, open.contentValue, open.freeLines);
    entries.push(open.entry);
  };
  for (const line of splitLines(text)) {
    const title = sectionTitle(line);
    if (title !== null) {
      close();
      open = { entry: handlers.create(title), contentValue: "", freeLines: [] };
      continue;
    }
    if (!open) continue;
    const field = fieldLine(line);
    if (!field) {
      if (line.trim()) open.freeLines.push(line.trim());
    } else if (handlers.contentLabel !== undefined && field.label === handlers.contentLabel) {
      open.contentValue = field.value;
    } else if (!handlers.field(open.entry, field.label, field.value)) {
      handlers.pushExtra(open.entry, field.label, field.value);
    }
  }
  close();
  return entries;
}

export function joinEntryContent(contentValue: string, freeLines: readonly string[]): string {
  return [contentValue.trim(), freeLines.join("\n").trim()].filter((part) => part !== "").join("\n");
}

/** The number that the whole text is, when it is above 0. */
export function parsePositiveInt(text: string): number | null {
  const digits = text.trim();
  const value = /^[0-9]+$/.test(digits) ? Number(digits) : 0;
  return value > 0 ? value : null;
}

/** Names as authors list them, separated by commas, slashes, bars or blanks; each once. */
export function splitNameList(text: string): string[] {
  return [...new Set(text.split(/[、,，/／|\s]+/))].filter((name) => name !== "");
}
