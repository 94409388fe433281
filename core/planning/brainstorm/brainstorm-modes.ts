/** What the author can brainstorm about, and how much is asked for and shown. */

export interface BrainstormMode {
  id: string;
  /** What the author reads in the menu. */
  label: string;
  /** What the model reads. */
  instruction: string;
  source: "builtin" | "preset";
}

/** In menu order. */
export const BRAINSTORM_MODES: readonly BrainstormMode[] = [
  {
    id: "plot",
    label: "情节走向",
    instruction:
      "给出方向真正不同的情节走向：升级路径、强弱对比、要付的代价至少有一样不同，不要只换人名地名。每条一两句话，写明主要冲突和关键转折。必须顺着既有设定和人物逻辑走，不推翻已经写出的事实。",
    source: "builtin",
  },
  {
    id: "twist",
    label: "反转",
    instruction:
      "给出反转点子。每条写清「表层预期 → 真相」两层，并指明伏笔埋在哪一章、哪个细节里。反转要与设定自洽，读者回头能找到线索，不靠天降救兵或临时加设定。",
    source: "builtin",
  },
  {
    id: "dialogue",
    label: "对白",
    instruction:
      "给出关键台词或言语交锋。每条注明谁在什么场合说。台词要合人物的身份和脾气，带着两人关系里的张力，拿来就能放进正文；不写替作者讲设定的说明式对白。",
    source: "builtin",
  },
  {
    id: "detail",
    label: "细节点子",
    instruction:
      "给出可以撒进正文的具体细节：道具、习惯、环境、五感、小动作。每条一句话，写明用在哪里、起什么作用（铺垫、加强或呼应）。",
    source: "builtin",
  },
  {
    id: "naming",
    label: "起名",
    instruction:
      "按上下文最需要的那一类起名：人名、地名、功法、组织都可以。每个名字附一句理由，说音、说义、说与题材合不合。名字要读得顺、记得住，不用生僻字。",
    source: "builtin",
  },
  {
    id: "blurb",
    label: "书籍简介 / 黄金导语",
    instruction:
      "写给读者看的书籍简介。第 1 条是不超过 40 字的黄金导语，一句话勾住人；其余各条是完整简介，分别从冲突、人物、悬念、爽感等不同卖点切入。不剧透结局。",
    source: "builtin",
  },
];

/** At volume scope each idea of this mode comes with a pro and a con. */
export const BRAINSTORM_PLOT_MODE = "plot";
/** For this mode the local name generator is offered first. */
export const BRAINSTORM_NAMING_MODE = "naming";

/** Ideas asked for per request. */
export const BRAINSTORM_COUNT = 8;

export const BRAINSTORM_SYSTEM_PROMPT =
  "你是资深网文策划编辑，擅长头脑风暴，熟悉各题材的结构。你的任务是围绕作者给定的范围做定向发散：候选之间方向必须真正拉开，宁少勿滥，不凑数，不写空话，不解释，不复述题目。";

/** In tokens, `chapterSummaryChars` aside. */
export const BRAINSTORM_CONTEXT_LIMITS = {
  synopsis: 2000,
  bookOutline: 3000,
  volumeChapters: 3000,
  chapterText: 3000,
  prevRecap: 200,
  selectionSurrounding: 600,
  chapterSummaryChars: 80,
} as const;

/** The author's presets join the built-in modes; one that is named like a built-in mode rewrites its instruction. */
export function mergeBrainstormModes(
  modes: readonly BrainstormMode[],
  presets: readonly { name: string; instruction: string }[],
): BrainstormMode[] {
  const merged = modes.map((mode) => ({ ...mode }));
  const builtIn = new Map(merged.map((mode) => [mode.label.trim(), mode]));
  for (const { name, instruction } of presets) {
    const mode = builtIn.get(name.trim());
    if (mode) mode.instruction = instruction;
    else merged.push({ id: `preset:${name.trim()}`, label: name, instruction, source: "preset" });
  }
  return merged;
}

const TEMPERATURE_STEP = 0.1;
const TEMPERATURE_MAX = 1.3;

/** Whoever asks for another batch wants something else: each is a little freer than the one before. */
export function batchTemperature({ temperatureCreative }: { temperatureCreative: number }, batch: number): number {
  return Math.min(temperatureCreative + batch * TEMPERATURE_STEP, TEMPERATURE_MAX);
}
