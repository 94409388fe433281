/** Under which heading the author finds what a request cost, told from the request's label. */

const USAGE_CATEGORY_OTHER = "其他";
/** Writing, continuing and batch-writing chapters. A chapter's title may hold any word, so its label cannot tell. */
export const USAGE_CATEGORY_CHAPTERS = "成章与续写";

/** The first rule that fits decides. */
const RULES: ReadonlyArray<readonly [RegExp, category: string]> = [
  [/签约/, "签约评估"],
  [/拆书|拆解/, "拆书"],
  [/体检|审校/, "AI 体检"],
  [/大纲评审|评审大纲/, "大纲评审"],
  [/AI 修改/, "AI 修改"],
  [/改写|润色|定向修复/, "选区改写"],
  [/人物卡|回流|原作|创作要求|文风|设定/, "设定与回流"],
  [/大纲|本卷|卷摘要|节拍|梗概|复检|故事形状|情节序列|续排|期待线/, "大纲与节拍"],
  [/头脑风暴|起名|封面|灵感/, "灵感工具"],
  [/^续写|^第[0-9]+章|接着写|成章/, USAGE_CATEGORY_CHAPTERS],
];

export function usageCategoryForLabel(label: string): string {
  const trimmed = label.trim();
  return RULES.find(([pattern]) => pattern.test(trimmed))?.[1] ?? USAGE_CATEGORY_OTHER;
}
