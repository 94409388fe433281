/** Three ways for one story to go, each driven by another question, so that the author has something to choose between. */
import { PLOT_TYPE_TRAITS, PLOT_TYPES, type PlotType, plotTypeOffset } from "../../craft/plot/plot-types.ts";
import type { Prompt } from "../../craft/prompt.ts";

/** Output cap of each of them. */
export const SYNOPSIS_CANDIDATES_MAX_TOKENS = 4096;
const DIRECTIONS = 3;

/** Where a story ends that is driven by such a question. */
const SYNOPSIS_DIRECTION_ENDINGS: Readonly<Record<PlotType, string>> = {
  对抗: "主角赢下正面冲突，但代价落在关系或名声上；赢的方式必须带选择成本",
  揭秘: "真相揭开，主角发现自己也在局中；答案要推翻他开局时的一个判断",
  关系: "主角在关系里做出不可逆选择，放弃原目标的一部分；选择后关系格局回不去",
  资源: "主角拿到想要的资源，却失去更重要的东西；兑现时刻要同时给出代价",
  探索: "抵达目的地，发现更大的未知；终点不是答案，而是下一段旅程的入口",
  成长: "主角完成转变，但旧身份回不去了；成长要落在一次具体选择上",
  日常: "日常被打破后重建，代价是接受平凡；重建后的日常与开局不同",
  规则: "主角利用规则赢，也被规则反噬；赢法必须留下一个可继续追的隐患",
};

/** The same genre always gets the same three. */
export function buildSynopsisDirectionVariants({ system, user }: Prompt, genre: string): Prompt[] {
  const start = plotTypeOffset(genre);
  return Array.from({ length: DIRECTIONS }, (_, n) => {
    const driver = PLOT_TYPES[(start + n) % PLOT_TYPES.length] as PlotType;
    const direction = [
      "## 本次候选方向（唯一差异；输出格式与上面完全一致，不要把本小节写进成稿）",
      `- 核心戏剧问题以「${driver}」为主驱动：${PLOT_TYPE_TRAITS[driver].question}。`,
      `- 结局落点：${SYNOPSIS_DIRECTION_ENDINGS[driver]}`,
      "- 其他五个小节照常写，但都要为这个方向服务；另外两份候选会用不同方向，请让本方向明显区别于它们。",
    ];
    return { system, user: `${user}\n\n${direction.join("\n")}` };
  });
}
