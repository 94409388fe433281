/** The page's one record: what the host has told it, what the author has typed, and what only this page knows. */

import type { RankscanMessage, RankscanRequest, StitchRequest } from "../../market/desk/rankscan-protocol.ts";
import { EMPTY_RESEARCH, type ResearchState } from "../../market/desk/research-protocol.ts";
import { EMPTY_STITCH, type StitchState } from "../../market/desk/stitch-protocol.ts";
import type { EditorReview } from "../../market/topic/engine-review.ts";
import { openPageChannel } from "../shared/page-channel.ts";
import { emptyMemory, type PageMemory, pickedReports, type ReportPicks } from "./page-memory.ts";
import { currentStage, defaultZone, hasFlow, isBusy, type Zone } from "./zones.ts";

const channel = openPageChannel();

type PanelInfo = Omit<Extract<RankscanMessage, { type: "init" }>, "type">;

interface PageDesk {
  /** Nothing is drawn before it has come. */
  info: PanelInfo | undefined;
  research: ResearchState;
  stitch: StitchState;
  memory: PageMemory;
  /** The editor's opinion that the author would rather do without. */
  skippedReview: EditorReview | undefined;
  /** Sides of the two comparisons. */
  compared: Record<"engine" | "premise", { a: string; b: string }>;
  readonly isTopic: boolean;
  readonly mode: PageMemory["mode"];
}

export const desk: PageDesk = {
  info: undefined,
  research: EMPTY_RESEARCH,
  stitch: EMPTY_STITCH,
  memory: emptyMemory(),
  skippedReview: undefined,
  compared: { engine: { a: "", b: "" }, premise: { a: "", b: "" } },
  get isTopic() {
    return desk.info?.mode === "topic";
  },
  get mode() {
    return desk.memory.mode;
  },
};

export function storedMemory(): unknown {
  return channel.getState();
}

/** Changes what must outlive the page. */
export function remember(change: Partial<PageMemory>): void {
  Object.assign(desk.memory, change);
  channel.setState(desk.memory);
}

/** The host may answer before this returns. */
export function post(request: RankscanRequest): void {
  channel.postMessage(request);
}

// What follows from the record

export const busy = () => isBusy(desk);
export const stage = () => currentStage(desk);

export function shownZone(): Zone {
  return (hasFlow(desk) && desk.memory.zone) || defaultZone(desk);
}

export function picks(): ReportPicks {
  return pickedReports(desk.memory, desk.research.reports);
}

/** The chosen reports and constraints, as every step that begins with them takes them. */
export function stitchRequest(): StitchRequest {
  const { primary, secondaries } = picks();
  const others = desk.research.reports.flatMap(({ id }) => (secondaries.includes(id) ? id : []));
  const constraints = desk.memory.constraints.trim();
  return { reports: primary ? [primary, ...others] : [], primary, ...(constraints && { constraints }) };
}
