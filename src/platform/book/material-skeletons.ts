/** What a new material starts from, for the kinds that have a form of their own. */

const SKELETONS = {
  opening: [
    "> 开局模板：沉淀黄金三章与开局钩子的设计要点，开局打磨/签约评估时翻出来对照。",
    "分类：模板",
    "",
    "## 钩子（第一章前 300 字）",
    "",
    "## 黄金三章节奏",
    "",
    "## 主角登场与目标",
    "",
    "## 参考案例",
    "",
  ],
  benchmark: [
    "> 对标笔记：拆一本书（或一类书）的爽点、节奏与结构，只记「可借鉴」的点。",
    "分类：对标",
    "",
    "## 书目与定位",
    "",
    "## 核心爽点",
    "",
    "## 节奏与结构",
    "",
    "## 可借鉴清单",
    "",
  ],
  wordlist: [
    "> 词表：攒可复用的词与句式。下面「触发词：」填上词组（顿号分隔）后，",
    "> 成章/续写的标题+简介命中 ≥2 个词组时，本素材片段注入提示词；留空则永不注入。",
    "触发词：",
    "分类：词表",
    "",
    "## 词汇",
    "",
    "## 句式",
    "",
  ],
};

export type MaterialTemplateKind = keyof typeof SKELETONS;

export function isMaterialTemplateKind(value: unknown): value is MaterialTemplateKind {
  return typeof value === "string" && Object.hasOwn(SKELETONS, value);
}

/** The file name ends in ".md". */
export function materialTemplate(kind: MaterialTemplateKind, fileName: string): string {
  const title = fileName.slice(0, -".md".length);
  return [`# ${title}`, "", ...SKELETONS[kind]].join("\n");
}
