/** The story shapes and rhythm phases that plan prompts and checks share. */

export interface StoryShape {
  name: string;
  curve: string;
}

export const STORY_SHAPES: readonly StoryShape[] = [
  { name: "斩妖除魔", curve: "低谷开局，随一次次讨伐逐级攀升，终局决一死战登至最高点" },
  { name: "探险寻宝", curve: "为明确目标启程，途中阻碍层层加码，夺宝一刻到顶，携宝归来回落收束" },
  { name: "远行归来", curve: "离开熟悉的旧世界，在异乡屡挫屡学，带着蜕变归来，曲线先降后扬" },
  { name: "白手起家", curve: "从一无所有起步，靠一次次小胜累积上扬，偶有重挫，终至功成" },
  { name: "悲剧", curve: "开局即有高度，希望几度重燃又被打碎，一路下行至毁灭收束" },
  { name: "重生", curve: "主角坠入谷底后获得第二次机会，曲线 V 形反转，此后稳步攀升" },
  { name: "喜剧", curve: "误会与混乱逐级加码逼近失控，真相揭晓一刻集中释放，收束于圆满" },
  { name: "谜题", curve: "真相被层层掩盖，每揭一层悬念更紧，最终揭示到顶后迅速回落" },
  { name: "循环", curve: "同一局面反复重演，主角在轮回中积累变量，破循环一刻完成跃升" },
];

export const STORY_SHAPE_NAMES: readonly string[] = STORY_SHAPES.map(({ name }) => name);

export const RHYTHM_PHASES = ["蓄势", "攀升", "高潮", "收尾"] as const;
export type RhythmPhase = (typeof RHYTHM_PHASES)[number];

export const RHYTHM_PHASE_MEANINGS: Record<RhythmPhase, string> = {
  蓄势: "低位蓄力、压抑期待，为后续攀升铺垫",
  攀升: "冲突升级、连番小胜或逼近目标，势能持续走高",
  高潮: "全书或本阶段的情绪顶点，集中兑现此前铺垫的期待",
  收尾: "高潮之后回落收束，交代余波并留住向下一阶段的钩子",
};

export function findStoryShape(text: string): StoryShape | undefined {
  const name = text.trim();
  return STORY_SHAPES.find((shape) => shape.name === name);
}

function isRhythmPhase(text: string): text is RhythmPhase {
  return RHYTHM_PHASES.some((phase) => phase === text);
}

/** "" for an empty phase. */
export function formatRhythmPhaseLine(text: string): string {
  const phase = text.trim();
  const meaning = isRhythmPhase(phase) ? `——${RHYTHM_PHASE_MEANINGS[phase]}` : "";
  return phase && `本卷节奏相位：${phase}${meaning}`;
}
