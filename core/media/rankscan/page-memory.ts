/**
 * What the author has typed and chosen in the panel. It outlives the page, which goes whenever he looks elsewhere; a half-made
 * edit counts as long as the text that it began from is the same.
 */

import type { StageRunMode, StitchRequest } from "../../market/desk/rankscan-protocol.ts";
import { REQUEST_REPORTS_MAX } from "../../market/desk/rankscan-protocol.ts";
import type { PoolReportRow } from "../../market/desk/research-protocol.ts";
import { isRecord } from "../../text/json-record.ts";
import { fnv1a32 } from "../../text/text-hash.ts";
import { ZONES, type Zone } from "./zones.ts";

export interface PageMemory {
  /** Another one's memory doesn't count. */
  workspace: string;
  /** The author's own choice; "" follows the work. */
  zone: Zone | "";
  mode: StageRunMode;
  channel: string;
  platform: string;
  track: string;
  brief: string;
  manualTitle: string;
  /** Ids of reports. */
  primary: string;
  secondaries: readonly string[];
  constraints: string;
  /** One for each report that he has begun to edit. */
  reportEdits: readonly NonNullable<Edit>[];
  engineEdit: Edit<EngineFields>;
  /** Ideas of the report on the screen that were handed on. */
  landedIdeas: Edit<readonly number[]>;
}

export interface EngineFields {
  title: string;
  logline: string;
  differentiation: string;
}

/** Something made from a text, with the fingerprint of that text. */
type Edit<Value = string> = { from: number; value: Value } | undefined;

export function emptyMemory(workspace = ""): PageMemory {
  return {
    workspace,
    zone: "",
    mode: "quality",
    channel: "",
    platform: "",
    track: "",
    brief: "",
    manualTitle: "",
    primary: "",
    secondaries: [],
    constraints: "",
    reportEdits: [],
    engineEdit: undefined,
    landedIdeas: undefined,
  };
}

/** What the state slot holds, for this workspace. The last request stands in for picks and constraints that it lacks. */
export function readMemory(stored: unknown, workspace: string, lastRequest: StitchRequest | undefined): PageMemory {
  const memory = emptyMemory(workspace);
  if (isRecord(stored) && stored.workspace === workspace) {
    for (const name of ["channel", "platform", "track", "brief", "manualTitle", "primary", "constraints"] as const) {
      const value = stored[name];
      if (typeof value === "string") memory[name] = value;
    }
    memory.zone = ZONES.find((zone) => zone === stored.zone) ?? "";
    if (stored.mode === "standard") memory.mode = "standard";
    memory.secondaries = listOf(stored.secondaries, "string");
    // An earlier version kept a single one.
    const edits = Array.isArray(stored.reportEdits) ? stored.reportEdits : [stored.reportEdit];
    const readText = (value: unknown) => (typeof value === "string" ? value : undefined);
    memory.reportEdits = edits.flatMap((edit) => readEdit(edit, readText) ?? []);
    memory.engineEdit = readEdit(stored.engineEdit, readEngineFields);
    memory.landedIdeas = readEdit(stored.landedIdeas, (value) => listOf(value, "number"));
  }
  if (!lastRequest) return memory;
  if (!memory.primary) {
    memory.primary = lastRequest.primary;
    memory.secondaries = lastRequest.reports.filter((id) => id !== lastRequest.primary);
  }
  memory.constraints ||= lastRequest.constraints ?? "";
  return memory;
}

function listOf<Type extends "string" | "number">(value: unknown, type: Type) {
  type Item = Type extends "string" ? string : number;
  return Array.isArray(value) ? value.filter((item): item is Item => typeof item === type) : [];
}

function readEdit<Value>(stored: unknown, read: (value: unknown) => Value | undefined): Edit<Value> {
  if (!isRecord(stored) || typeof stored.from !== "number") return undefined;
  const value = read(stored.value);
  return value === undefined ? undefined : { from: stored.from, value };
}

function readEngineFields(value: unknown): EngineFields | undefined {
  if (!isRecord(value)) return undefined;
  const { title, logline, differentiation } = value;
  const isWhole = [title, logline, differentiation].every((field) => typeof field === "string");
  return isWhole ? (value as unknown as EngineFields) : undefined;
}

/** What was made of this text; nothing once it has changed. */
export function editOf<Value>(edit: Edit<Value>, text: string): Value | undefined {
  return edit && edit.from === fnv1a32(text) ? edit.value : undefined;
}

export function newEdit<Value>(text: string, value: Value): Edit<Value> {
  return { from: fnv1a32(text), value };
}

export function reportEditOf({ reportEdits }: Pick<PageMemory, "reportEdits">, report: string): string | undefined {
  const from = fnv1a32(report);
  return reportEdits.find((edit) => edit.from === from)?.value;
}

/** The edits after a change to that report; an absent `value` ends its edit. */
export function withReportEdit(
  { reportEdits }: Pick<PageMemory, "reportEdits">,
  report: string,
  value?: string,
): Pick<PageMemory, "reportEdits"> {
  const from = fnv1a32(report);
  const others = reportEdits.filter((edit) => edit.from !== from);
  return { reportEdits: value === undefined ? others : [...others, { from, value }] };
}

export interface ReportPicks {
  /** "" while there are no reports. */
  primary: string;
  secondaries: readonly string[];
}

/** The picks as they hold for the reports that are there. */
export function pickedReports(
  { primary, secondaries }: Pick<PageMemory, "primary" | "secondaries">,
  reports: readonly PoolReportRow[],
): ReportPicks {
  const ids = reports.map(({ id }) => id);
  const main = ids.includes(primary) ? primary : (ids[0] ?? "");
  const others = secondaries.filter((id) => id !== main && ids.includes(id));
  return { primary: main, secondaries: [...new Set(others)].slice(0, REQUEST_REPORTS_MAX - 1) };
}
