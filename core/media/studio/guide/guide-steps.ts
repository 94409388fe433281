/** What the tour of the overview says, and about which part of it. */

interface GuideStep {
  target: string;
  title: string;
  text: string;
  /** Which end of a part that is taller than the free room matters more. */
  align: "start" | "end";
}

const step = (number: number) => `.wizard > .wizard-step:nth-of-type(${number})`;

export const GUIDE_STEPS: readonly GuideStep[] = [
  {
    target: ".hero",
    title: "这里是本书的指挥部",
    text: "进度条看全书走到哪；有未写章节时，「继续写作」一键回到下一章。",
    align: "end",
  },
  {
    target: step(1),
    title: "第一步 · 设定",
    text: "从「创作要求」出发（可 AI 帮写），再让 AI 依次生成世界观、人物、故事主线——正文的一切都从这里取材。",
    align: "end",
  },
  {
    target: step(2),
    title: "第二步 · 大纲",
    text: "把故事主线铺成卷与章的骨架；章卡随时可以在卡板上手写调整。",
    align: "end",
  },
  {
    target: step(3),
    title: "第三步 · 逐章生成",
    text: "AI 只起草：每章正文你都在对比面板逐行核对，点「接受」才落盘。续写从第一个未写章接着来。",
    align: "end",
  },
  {
    target: step(4),
    title: "第四步 · 审校",
    text: "体检、伏笔回收、一致性检查在这里收尾——全部只提示问题，不擅自改你的稿子。",
    align: "start",
  },
];
