/** What drives a new book: one of the ideas that topic development offers, with everything a premise is made from. */

import { withoutFenceLines } from "../text/code-fence.ts";
import { splitLines } from "../text/lines.ts";
import { trimEndOf } from "../text/trim-end.ts";
import { labelledListLines, linesWithoutBold, splitSemicolons, withoutBlanks } from "./topic/reply-reading.ts";

export interface StoryEngine {
  /** Tells the candidates of one round apart. */
  index: number;
  title: string;
  logline: string;
  genre: string;
  /** What a reader of this genre is promised. */
  promise: string;
  /** The protagonist's edge. */
  mechanism: string;
  mechanismForm: string;
  mechanismCost: string;
  mechanismLimit: string;
  /** Conflicts that the mechanism is good for. */
  mechanismUses: string[];
  protagonist: string;
  antagonist: string;
  /** The levels on which the antagonist comes back. */
  escalation: string[];
  differentiation: string;
  theme: string;
  worldRules: string[];
  structure: StructurePrescription;
  /** Where the conflicts of later volumes come from. */
  sustainability: string[];
  risk: string;
  /** The candidate as the model wrote it. */
  raw: string;
  feasibility?: FeasibilityVerdict;
}

export interface StructurePrescription {
  /** The name of a story shape. */
  shape: string;
  volumePhases: string;
  goldenThree: string;
  promiseLadder: string;
  firstVolumeClimax: string;
}

/** What the rankings say of an idea's chances. */
export interface FeasibilityVerdict {
  level: "high" | "mid";
  reasons: string[];
}

/** Fills the gaps of a stored engine. */
export const EMPTY_STORY_ENGINE: Readonly<StoryEngine> = {
  index: 0,
  title: "",
  logline: "",
  genre: "",
  promise: "",
  mechanism: "",
  mechanismForm: "",
  mechanismCost: "",
  mechanismLimit: "",
  mechanismUses: [],
  protagonist: "",
  antagonist: "",
  escalation: [],
  differentiation: "",
  theme: "",
  worldRules: [],
  structure: { shape: "", volumePhases: "", goldenThree: "", promiseLadder: "", firstVolumeClimax: "" },
  sustainability: [],
  risk: "",
  raw: "",
};

// The reply with the candidates of one round

interface StoryEngineParse {
  candidates: StoryEngine[];
  /** Fewer than two: nothing to choose from. */
  unparsed: boolean;
  /** The reply without its code fence. */
  rawText: string;
}

const CANDIDATES_MAX = 3;
const CANDIDATE_HEADING_RE = /^#{2,3}\s*候选\s*([1-9])$/;

type EngineTextField = {
  [Field in keyof StoryEngine]-?: StoryEngine[Field] extends string ? Field : never;
}[keyof StoryEngine];
type EngineField = EngineTextField | "mechanismUses" | "worldRules" | "structure" | "sustainability";

const ENGINE_FIELD_ALIASES: ReadonlyMap<string, EngineField> = new Map<string, EngineField>([
  ["暂定名", "title"],
  ["书名", "title"],
  ["一句话故事", "logline"],
  ["题材壳与读者承诺", "promise"],
  ["题材壳", "genre"],
  ["金手指", "mechanism"],
  ["金手指/核心机制", "mechanism"],
  ["核心机制", "mechanism"],
  ["情感钩子", "mechanism"],
  ["核心卖点", "mechanism"],
  ["机制形态", "mechanismForm"],
  ["金手指形态", "mechanismForm"],
  ["能力形态", "mechanismForm"],
  ["机制代价", "mechanismCost"],
  ["代价", "mechanismCost"],
  ["机制边界", "mechanismLimit"],
  ["机制限制", "mechanismLimit"],
  ["限制", "mechanismLimit"],
  ["边界", "mechanismLimit"],
  ["三种冲突用法", "mechanismUses"],
  ["冲突用法", "mechanismUses"],
  ["主角内核", "protagonist"],
  ["主角", "protagonist"],
  ["对手与升级", "antagonist"],
  ["对手", "antagonist"],
  ["阻力与升级", "antagonist"],
  ["阻力线", "antagonist"],
  ["对手与阻力", "antagonist"],
  ["差异化变量", "differentiation"],
  ["差异化", "differentiation"],
  ["主题与情绪", "theme"],
  ["主题", "theme"],
  ["世界规则", "worldRules"],
  ["结构处方", "structure"],
  ["可持续性", "sustainability"],
  ["最大风险", "risk"],
  ["风险", "risk"],
]);

/** A heading with more than the candidate's number begins none: its fields belong to the candidate before it. */
export function parseStoryEngines(reply: string): StoryEngineParse {
  const rawText = withoutFenceLines(reply);
  const blocks: { index: number; lines: string[] }[] = [];
  for (const line of splitLines(rawText)) {
    const index = CANDIDATE_HEADING_RE.exec(line.replaceAll("**", "").trim())?.[1];
    if (index !== undefined) blocks.push({ index: Number(index), lines: [] });
    else blocks.at(-1)?.lines.push(line);
  }
  const candidates = blocks
    .slice(0, CANDIDATES_MAX)
    .map(({ index, lines }) => parseStoryEngineBlock(lines.join("\n"), index));
  return { candidates, unparsed: candidates.length < 2, rawText };
}

function parseStoryEngineBlock(block: string, index: number): StoryEngine {
  const fields = new Map<EngineField, string>();
  for (const { label, value } of labelledListLines(linesWithoutBold(block))) {
    const field = ENGINE_FIELD_ALIASES.get(withoutBlanks(label));
    if (field && value) fields.set(field, value);
  }
  const text = (field: EngineField) => fields.get(field) ?? "";
  const list = (field: EngineField) => splitSemicolons(text(field));
  const promise = text("promise");
  const antagonist = text("antagonist");
  const levels = ESCALATION_MARK_RE.exec(antagonist);
  return {
    index,
    title: text("title"),
    logline: text("logline"),
    genre: text("genre") || (splitSemicolons(promise)[0] ?? ""),
    promise,
    mechanism: text("mechanism"),
    mechanismForm: text("mechanismForm"),
    mechanismCost: text("mechanismCost"),
    mechanismLimit: text("mechanismLimit"),
    mechanismUses: list("mechanismUses"),
    protagonist: text("protagonist"),
    antagonist,
    escalation: levels ? splitSemicolons(antagonist.slice(levels.index + levels[0].length)) : [],
    differentiation: text("differentiation"),
    theme: text("theme"),
    worldRules: list("worldRules"),
    structure: parsePrescription(text("structure")),
    sustainability: list("sustainability"),
    risk: text("risk"),
    raw: block.trim(),
  };
}

const ESCALATION_MARK_RE = /升级(?:路径)?\s*[：:]/;

/** The antagonist without the levels of his escalation, which stand behind him in the same text. */
export function antagonistWithoutLevels({ antagonist, escalation }: StoryEngine): string {
  const mark = escalation.length ? antagonist.search(ESCALATION_MARK_RE) : -1;
  return mark < 0 ? antagonist : trimEndOf(antagonist.slice(0, mark).trim(), "；;，,。 ");
}

const PRESCRIPTION_LABELS: ReadonlyMap<string, keyof StructurePrescription> = new Map<
  string,
  keyof StructurePrescription
>([
  ["故事形状", "shape"],
  ["形状", "shape"],
  ["卷级相位", "volumePhases"],
  ["卷相位", "volumePhases"],
  ["黄金三章", "goldenThree"],
  ["承诺-兑现阶梯", "promiseLadder"],
  ["承诺阶梯", "promiseLadder"],
  ["承诺—兑现阶梯", "promiseLadder"],
  ["第一卷高潮/卷末钩子", "firstVolumeClimax"],
  ["第一卷高潮", "firstVolumeClimax"],
  ["卷末钩子", "firstVolumeClimax"],
]);
const PRESCRIPTION_LABEL_RE = new RegExp(`(${[...PRESCRIPTION_LABELS.keys()].join("|")})\\s*[：:]`, "g");

/** "形状：谜题；黄金三章：1收信；2封铺；3验方": a part goes up to the next label, for it may hold semicolons. */
function parsePrescription(text: string): StructurePrescription {
  const parts = { ...EMPTY_STORY_ENGINE.structure };
  const labels = [...text.matchAll(PRESCRIPTION_LABEL_RE)];
  for (const [at, label] of labels.entries()) {
    const field = PRESCRIPTION_LABELS.get(label[1] ?? "");
    const value = text.slice(label.index + label[0].length, labels[at + 1]?.index);
    if (field) parts[field] ||= trimEndOf(value.trim(), "；; ");
  }
  return parts;
}

const REQUIRED_FIELDS: readonly (readonly [EngineTextField, string])[] = [
  ["title", "暂定名"],
  ["logline", "一句话故事"],
  ["genre", "题材壳"],
  ["promise", "读者承诺"],
  ["mechanism", "金手指/核心机制"],
  ["mechanismForm", "机制形态"],
  ["mechanismCost", "机制代价"],
  ["mechanismLimit", "机制边界"],
  ["protagonist", "主角内核"],
  ["antagonist", "对手"],
  ["differentiation", "差异化变量"],
  ["theme", "主题与情绪"],
  ["risk", "最大风险"],
];

/** Of everything that a book needs at least this many. */
const ENOUGH = 3;

export function validateStoryEngine(engine: StoryEngine): string[] {
  const name = `候选 ${engine.index}`;
  const missing = REQUIRED_FIELDS.filter(([field]) => !engine[field].trim());
  const isShort = (list: readonly string[]) => list.length < ENOUGH;
  return [
    ...missing.map(([, label]) => `${name} 缺少「${label}」`),
    ...(isShort(engine.mechanismUses) ? [`${name} 的「三种冲突用法」不足 3 条`] : []),
    ...(isShort(engine.escalation) ? [`${name} 的对手「升级」不足 3 级`] : []),
    ...(isShort(engine.worldRules) ? [`${name} 的「世界规则」不足 3 条`] : []),
    ...(isShort(engine.sustainability) ? [`${name} 的「可持续性」不足 3 个卷级冲突源`] : []),
    ...(engine.structure.shape.trim() ? [] : [`${name} 的「结构处方」缺少故事形状`]),
  ];
}
