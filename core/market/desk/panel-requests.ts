/**
 * Reads what the ranking-scan panel's page asks for. Its fields are checked and cut to their limits; a request that doesn't
 * fit the moment is refused with a sentence for the author, or dropped where the page offers no such button.
 */

import { isRecord } from "../../text/json-record.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { HotListScope } from "../hot-list/scan-scope.ts";
import { isJudgedVerdict } from "../topic/greenlight.ts";
import {
  ENGINE_TEXT_MAX,
  ENGINE_TITLE_MAX,
  RANKSCAN_TEXT_MAX,
  type RankscanPanelOptions,
  type RankscanRequest,
  REQUEST_REPORTS_MAX,
  STITCH_STAGE_TITLES,
  type StitchRequest,
} from "./rankscan-protocol.ts";
import type { ResearchState } from "./research-protocol.ts";
import type { StitchState } from "./stitch-protocol.ts";

/** What the panel shows when the request comes. */
export interface RequestContext {
  research: Readonly<ResearchState>;
  stitch: Readonly<StitchState>;
  mode: RankscanPanelOptions["mode"];
}

export type ReadRequest = { request: RankscanRequest; refusal?: undefined } | { request?: undefined; refusal: string };

const ID_MAX = 20;
const KEY_MAX = 40;
const TYPED_TITLE_MAX = 60;
const REPORT_MAX = 200_000;

// Cleaning

function clipRankscanText(value: unknown, length = RANKSCAN_TEXT_MAX): string | undefined {
  return typeof value === "string" ? cutToLength(value.trim(), length) || undefined : undefined;
}

function normalizeRankscanTags(value: unknown): string[] {
  const tags = Array.isArray(value) ? value.flatMap((tag) => clipRankscanText(tag, ID_MAX) ?? []) : [];
  return [...new Set(tags)].slice(0, REQUEST_REPORTS_MAX);
}

function normalizeRankscanScope({ channel, platform, track }: Fields): HotListScope {
  const [place, genre] = [clipRankscanText(platform, ID_MAX), clipRankscanText(track, ID_MAX)];
  return {
    ...((channel === "male" || channel === "female") && { channel }),
    ...(place && { platform: place }),
    ...(genre && { track: genre }),
  };
}

type Fields = Readonly<Record<string, unknown>>;

function stitchRequest({ reports, primary, constraints }: Fields): StitchRequest {
  return {
    reports: normalizeRankscanTags(reports),
    primary: clipRankscanText(primary, ID_MAX) ?? "",
    constraints: clipRankscanText(constraints),
  };
}

function wholeNumber(value: unknown): number | undefined {
  return Number.isInteger(value) ? (value as number) : undefined;
}

// Refusals

const BUSY_ACTIONS = {
  "stitch-premise": "生成创作要求",
  "stitch-write": "写入编辑器",
  "stitch-start-book": "开书",
  "stitch-review": "做红队/修订",
  "stitch-opening": "重验开篇",
  "stitch-trial": "试写第 1 章",
  "stitch-bible": "生成人物圣经",
  "stitch-world": "生成世界/结构",
  "stitch-greenlight": "做绿灯评审",
  "stitch-back": "返回候选",
} as const;

type AnsweredType = keyof typeof BUSY_ACTIONS;

const NEEDS_ENGINE: ReadonlySet<string> = new Set([
  "stitch-premise",
  "stitch-bible",
  "stitch-world",
  "stitch-greenlight",
] satisfies AnsweredType[]);

const NO_PREMISE: { readonly [Type in AnsweredType]?: string } = {
  "stitch-write": "还没有创作要求：先在阶段 3 用选中的引擎生成，再写入编辑器。",
  "stitch-start-book": "还没有创作要求：先在阶段 3 生成，再开书（这次点击没有提交）。",
  "stitch-review": "还没有创作要求：先在阶段 3 生成，再做红队（这次点击没有提交）。",
  "stitch-opening": "还没有创作要求：先在阶段 3 生成，再做开篇验证（这次点击没有提交）。",
};

function isAnswered(type: string): type is AnsweredType {
  return Object.hasOwn(BUSY_ACTIONS, type);
}

/** For the requests whose buttons the author may press at a wrong moment. */
function refusalOf(type: AnsweredType, { busy, selected, premiseText }: Readonly<StitchState>): string | undefined {
  const action = BUSY_ACTIONS[type];
  if (NEEDS_ENGINE.has(type) && selected < 0) return `引擎选择已失效：先回阶段 1 点「选这个引擎」，再${action}。`;
  if (NO_PREMISE[type] && !premiseText) return NO_PREMISE[type];
  return busy ? `上一件事还在跑：等它结束再${action}（这次点击没有提交）。` : undefined;
}

// Reading

/** Nothing for what is no request, or comes too late. */
export function readRankscanRequest(message: unknown, context: RequestContext): ReadRequest | undefined {
  if (!isRecord(message) || typeof message.type !== "string") return undefined;
  const { type } = message;
  const { stitch, mode } = context;
  // The library is another panel, and nothing here changes it.
  if (type === "paradigm-open" || type === "ready" || type === "cancel" || type === "close") {
    return { request: { type } };
  }
  if (stitch.stageRun > 0) {
    return { refusal: `阶段 ${stitch.stageRun} 还在跑：等它结束再操作（这次点击没有提交）。` };
  }
  if (type === "stitch-start-book" && mode !== "topic") return undefined;
  if (isAnswered(type)) {
    const refusal = refusalOf(type, stitch);
    return refusal ? { refusal } : { request: { type } };
  }
  const request = type.startsWith("stitch-")
    ? readStitchRequest(type, message, context)
    : readResearchRequest(type, message, context.research);
  return request && { request };
}

function readResearchRequest(
  type: string,
  fields: Fields,
  { scan, teardown, entries, draft, reports }: Readonly<ResearchState>,
): RankscanRequest | undefined {
  const isFree = ({ state }: { state: string }) => state !== "searching" && state !== "streaming";
  const index = wholeNumber(fields.index);
  const brief = clipRankscanText(fields.brief);
  switch (type) {
    case "scan":
      return isFree(scan) ? { type, ...normalizeRankscanScope(fields) } : undefined;
    case "snapshot-save":
      return { type };
    case "teardown":
      return isFree(teardown) && index !== undefined && entries[index] ? { type, index, brief } : undefined;
    case "teardown-manual": {
      const title = clipRankscanText(fields.title, TYPED_TITLE_MAX);
      return isFree(teardown) && title ? { type, title, brief } : undefined;
    }
    case "save": {
      // Whatever has become of its list: the report was paid for.
      return draft && !draft.saved && draft.index === index
        ? { type, index, text: clipRankscanText(fields.text, REPORT_MAX) }
        : undefined;
    }
    case "copy":
    case "timeline-save":
      return draft && { type };
    case "discard":
      return draft && !draft.saved ? { type } : undefined;
    case "report-open": {
      const id = clipRankscanText(fields.id, ID_MAX);
      return id && isFree(teardown) && reports.some((report) => report.id === id) ? { type, id } : undefined;
    }
    case "inspiration-save":
    case "inspiration-inject": {
      const i = wholeNumber(fields.i);
      return i !== undefined && draft && teardown.inspirations[i] !== undefined ? { type, i } : undefined;
    }
    default:
      return undefined;
  }
}

function readStitchRequest(type: string, fields: Fields, { stitch }: RequestContext): RankscanRequest | undefined {
  const index = wholeNumber(fields.index);
  const isCandidate = stitch.candidates.some((engine) => engine.index === index);
  switch (type) {
    case "stitch-select":
      return index !== undefined && isCandidate ? { type, index } : undefined;
    case "stitch-ab": {
      const { kind } = fields;
      const [a, b] = [clipRankscanText(fields.a, ID_MAX), clipRankscanText(fields.b, ID_MAX)];
      return (kind === "engine" || kind === "premise") && a && b ? { type, kind, a, b } : undefined;
    }
    case "stitch-dev-diff":
      return stitch.devRevision && stitch.devPackPrevious ? { type } : undefined;
    case "stitch-save-pack":
      return stitch.selected >= 0 && (stitch.bible || stitch.worldStructure) ? { type } : undefined;
    case "stitch-payoff-save":
      return { type };
  }
  return stitch.busy ? undefined : readIdleRequest(type, fields, stitch);
}

/** What only counts while no step runs. */
function readIdleRequest(type: string, fields: Fields, stitch: Readonly<StitchState>): RankscanRequest | undefined {
  const hasPack = stitch.selected >= 0 && stitch.bible && stitch.worldStructure;
  switch (type) {
    case "stitch-import":
    case "stitch-payoff-check":
      return { type };
    case "stitch-generate": {
      const request = stitchRequest(fields);
      return request.primary ? { type, ...request } : undefined;
    }
    case "stitch-reroll":
      return { type, ...stitchRequest(fields) };
    case "stitch-engine-edit": {
      const index = wholeNumber(fields.index);
      if (index === undefined || !stitch.candidates.some((engine) => engine.index === index)) return undefined;
      const title = clipRankscanText(fields.title, ENGINE_TITLE_MAX);
      const logline = clipRankscanText(fields.logline, ENGINE_TEXT_MAX);
      return {
        type,
        index,
        title,
        logline,
        differentiation: clipRankscanText(fields.differentiation, ENGINE_TEXT_MAX),
      };
    }
    case "stitch-engine-review":
      return stitch.candidates.length >= 2 ? { type } : undefined;
    case "stitch-greenlight-judge": {
      const [key, { verdict }] = [clipRankscanText(fields.key, KEY_MAX), fields];
      const isItem = stitch.greenlightPrecheck?.items.some((item) => item.key === key);
      return key && isItem && isJudgedVerdict(verdict) ? { type, key, verdict } : undefined;
    }
    case "stitch-dev-review":
      return hasPack ? { type } : undefined;
    case "stitch-dev-revise":
      return hasPack && stitch.devReview ? { type } : undefined;
    case "stitch-premise-adopt": {
      const id = clipRankscanText(fields.id, ID_MAX);
      return id ? { type, id } : undefined;
    }
    case "stitch-run-stage": {
      const stage = wholeNumber(fields.stage) ?? 0;
      const mode = fields.mode === "standard" ? "standard" : "quality";
      return STITCH_STAGE_TITLES[stage - 1] ? { type, stage, mode, ...stitchRequest(fields) } : undefined;
    }
    case "stitch-diff":
      return stitch.revision && stitch.premiseV1Text ? { type } : undefined;
    case "stitch-revert": {
      const { target } = fields;
      return target === "premise" || target === "structure" ? { type, target } : undefined;
    }
    case "stitch-clear-feedback":
      return stitch.premiseFeedback ? { type } : undefined;
    default:
      return undefined;
  }
}
