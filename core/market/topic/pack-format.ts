/** The headings and labels of a development pack, by which it is written and later read in parts. */

export const PACK_HEADINGS = {
  bible: "### 2.1 人物圣经",
  world: "## 4. 世界规则",
  structure: "## 5. 结构处方",
  beats: "### 5.1 前 12 章节拍",
} as const;

/** Labels of the people in the pack; none of them is ever a person's name. */
export const PACK_PERSON_LABELS = {
  protagonist: "主角",
  antagonist: "对手",
  supporting: "配角",
  name: "姓名",
  identity: "身份",
  want: "欲望",
  need: "需求",
  wound: "创伤",
  lie: "谎言",
  arc: "弧光",
  voice: "声音",
  relationships: "关系",
  opposition: "主题对立",
  escalation: "升级",
  function: "功能",
  relationshipMap: "关系网",
  voiceNotes: "声音笔记",
} as const;

export const TOPIC_REASON_LABEL = "能爆的原因";
