/** Where the author stands: which of the three zones he needs, and how far topic development has come. */

import type { StageRunMode } from "../../market/desk/rankscan-protocol.ts";
import type { ResearchState } from "../../market/desk/research-protocol.ts";
import type { StitchState } from "../../market/desk/stitch-protocol.ts";
import { PREMISE_SECTION_KEYS, parsePremise } from "../../project/bible/premise.ts";

export const ZONES = ["scan", "tear", "stitch"] as const;
export type Zone = (typeof ZONES)[number];

export interface DeskState {
  research: Readonly<ResearchState>;
  stitch: Readonly<StitchState>;
  isTopic: boolean;
  mode: StageRunMode;
}

const isAtWork = ({ state }: { state: string }) => state === "searching" || state === "streaming";

export function isScanning({ research }: DeskState): boolean {
  return isAtWork(research.scan);
}

export function isTearingDown({ research }: DeskState): boolean {
  return isAtWork(research.teardown);
}

/** A step of topic development, or a whole stage of it. */
export function isDeveloping({ stitch }: DeskState): boolean {
  return stitch.busy || stitch.stageRun > 0;
}

export function isBusy(desk: DeskState): boolean {
  return isScanning(desk) || isTearingDown(desk) || isDeveloping(desk);
}

/** A book that was begun with a development pack can be held against it. */
export function isPayoffShown({ stitch, isTopic }: DeskState): boolean {
  return !isTopic && stitch.payoffInfo?.devPack === true;
}

/** What the desk has come to is what the book starts from. Where it says nothing, the editor has kept the author's own text. */
export function isPremiseInBook({ stitch, isTopic }: DeskState): boolean {
  const premise = parsePremise(stitch.premiseText);
  const ofBook = parsePremise(stitch.payoffInfo?.premiseText ?? "");
  const told = ([...PREMISE_SECTION_KEYS.values(), "chapterCount"] as const).filter((field) => premise[field]);
  return !isTopic && told.length > 0 && told.every((field) => premise[field] === ofBook[field]);
}

/** Topic development has something of its own, beside the card of the payoff check. */
export function hasTopicWork({ research, stitch }: DeskState): boolean {
  const { candidates, premiseText, error } = stitch;
  return research.reports.length > 0 || candidates.length > 0 || premiseText !== "" || error !== "";
}

export function hasTopicContent(desk: DeskState): boolean {
  return hasTopicWork(desk) || isPayoffShown(desk);
}

/** There is anything to show at all. */
export function hasFlow(desk: DeskState): boolean {
  const { entries, scan, teardown } = desk.research;
  return entries.length > 0 || scan.state !== "idle" || teardown.state !== "idle" || hasTopicContent(desk);
}

/** There is something in the zone beside its invitation to begin. */
export function isZoneUsed(desk: DeskState, zone: Zone): boolean {
  const { entries, scan, teardown } = desk.research;
  if (zone === "scan") return entries.length > 0 || scan.state !== "idle";
  return zone === "tear" ? teardown.state !== "idle" : hasTopicContent(desk);
}

const PAID_WORK_QUESTION = "再点一次确认（人物、世界和创作要求会清空）";

/** What a button asks that would do away with what another engine or other references can't bring back; false without any. */
export function paidWorkQuestion({ stitch }: DeskState): string | false {
  const isThere = stitch.premiseText !== "" || stitch.bible !== undefined || stitch.worldStructure !== undefined;
  return isThere && PAID_WORK_QUESTION;
}

/** New engines also take the place of those that the kept versions of a premise belong to. */
export function newEnginesQuestion(desk: DeskState): string | false {
  return desk.stitch.premiseVersions.length > 0 ? PAID_WORK_QUESTION : paidWorkQuestion(desk);
}

export function defaultZone(desk: DeskState): Zone {
  const { teardown, draft } = desk.research;
  if (teardown.state === "done" && draft?.saved === false) return "tear";
  if (hasTopicContent(desk)) return "stitch";
  return teardown.state === "idle" ? "scan" : "tear";
}

/** The stage that the author should look at now, from 1 to 4. */
export function currentStage({ stitch, mode }: DeskState): number {
  const { candidates, selected, devReview, devRevision, premiseText } = stitch;
  if (candidates.length === 0 || selected < 0) return 1;
  if (mode === "standard") return 3;
  if (!devReview) return 2;
  if (premiseText) return 4;
  return devReview.verdict !== "pass" || devRevision ? 2 : 3;
}
