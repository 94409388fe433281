/** Replies that make up the reviews and teardown reports. */

import {
  FANDOM_CHAPTER_REVIEW_ADDENDUM,
  FULL_REVIEW_ROLE,
  PACING_REVIEW_ROLE,
} from "../../core/craft/prompts/chapter-review.ts";
import { partitionByQuote } from "../../core/project/review/quote-search.ts";
import { parseIssueBlocks } from "../../core/project/review/review-document.ts";
import {
  CONSISTENCY_DIMENSIONS,
  FANDOM_DIMENSIONS,
  NO_ISSUE_RE,
  PACING_DIMENSIONS,
  validateReviewIssues,
} from "../../core/project/review/review-issues.ts";
import type { ReplySample } from "./reply-sample.ts";

const REVIEWED_CHAPTER = "林舟推开祠堂的门。\n三叔提着灯站在供桌前，像等了他一夜。\n「你爹没死。」三叔说。";

/** What gets through to the author: the remarks, if the reply has the right form and quotes the chapter truly. */
function readReview(dimensions: readonly string[]) {
  return (reply: string) => {
    const issues = parseIssueBlocks(reply);
    const { kept, dropped } = partitionByQuote(issues, REVIEWED_CHAPTER);
    return { problems: validateReviewIssues(issues, dimensions), kept, dropped };
  };
}

const ISSUE_WORDS = [
  "\n### 小标题\n- 类型：",
  "\n- 维度：",
  "\n- 严重度：<高 / 中 / 低>\n- 引文：\n- 问题：",
  "\n- 建议：",
  "「无问题」",
  PACING_DIMENSIONS.join("、"),
];

const PACING_REPLY = `### 三叔一开口就把底牌掀了
- 类型：章节体检
- 维度：章末悬念
- 严重度：高
- 引文：「你爹没死。」三叔说。
- 问题：最大的谜底当章给完，读者没有理由翻下一章。
- 建议：停在三叔举灯照他的脸，把这句话留到下一章第一行。`;

const PACING_ISSUE = {
  title: "三叔一开口就把底牌掀了",
  kind: "pacing",
  dimension: "章末悬念",
  severity: "高",
  quote: "「你爹没死。」三叔说。",
  problem: "最大的谜底当章给完，读者没有理由翻下一章。",
  advice: "停在三叔举灯照他的脸，把这句话留到下一章第一行。",
  extra: [],
};

export const REVIEW_SAMPLES: readonly ReplySample[] = [
  {
    name: "PACING_REVIEW_ROLE",
    prompt: PACING_REVIEW_ROLE,
    fixedWords: ISSUE_WORDS,
    reply: PACING_REPLY,
    read: readReview(PACING_DIMENSIONS),
    record: { problems: [], kept: [PACING_ISSUE], dropped: [] },
  },
  {
    name: "FULL_REVIEW_ROLE in fan fiction",
    prompt: `${FULL_REVIEW_ROLE}\n${FANDOM_CHAPTER_REVIEW_ADDENDUM}`,
    fixedWords: [...ISSUE_WORDS, "<章节体检 / 一致性体检>", CONSISTENCY_DIMENSIONS.join("、"), "维度「原作契合」"],
    reply: `${PACING_REPLY}\n\n### 三叔的口吻不像原作
- 类型：一致性体检
- 维度：原作契合
- 严重度：中
- 引文：
- 问题：倒数第一段他说得太直，原作里他从不正面答话。
- 建议：改成反问一句「你见过他的坟吗」。`,
    read: readReview([...PACING_DIMENSIONS, ...CONSISTENCY_DIMENSIONS, ...FANDOM_DIMENSIONS]),
    record: {
      problems: [],
      kept: [
        PACING_ISSUE,
        {
          title: "三叔的口吻不像原作",
          kind: "consistency",
          dimension: "原作契合",
          severity: "中",
          quote: "",
          problem: "倒数第一段他说得太直，原作里他从不正面答话。",
          advice: "改成反问一句「你见过他的坟吗」。",
          extra: [],
        },
      ],
      dropped: [],
    },
  },
  {
    name: "PACING_REVIEW_ROLE, nothing to find fault with",
    prompt: PACING_REVIEW_ROLE,
    fixedWords: ["只输出「无问题」"],
    reply: "无问题",
    read: (reply) => NO_ISSUE_RE.test(reply),
    record: true,
  },
];
