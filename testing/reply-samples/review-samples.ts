/** Replies that make up the reviews and teardown reports. */

import { parseDeviationReport, validateDeviationReport } from "../../core/checks/reports/deviation-report.ts";
import { DRIFT_FOLDING, parseDriftLines } from "../../core/checks/reports/drift-report.ts";
import {
  FANDOM_CHAPTER_REVIEW_ADDENDUM,
  FULL_REVIEW_ROLE,
  PACING_REVIEW_ROLE,
} from "../../core/craft/prompts/chapter-review.ts";
import { DEVIATION_CHECK_ROLE } from "../../core/craft/prompts/deviation-check.ts";
import { OUTLINE_DRIFT_ROLE } from "../../core/craft/prompts/outline-drift.ts";
import { partitionByQuote } from "../../core/project/review/quote-search.ts";
import { findsNoFault, reviewFindings, withPlainFields } from "../../core/project/review/report-reply.ts";
import {
  CONSISTENCY_DIMENSIONS,
  FANDOM_DIMENSIONS,
  PACING_DIMENSIONS,
  validateReviewIssues,
} from "../../core/project/review/review-issues.ts";
import { generatedDocument, replyLines } from "../../core/text/generated-document.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * The chapter that the quotes are looked up in. A finding's quote has to stand here for it to be
 * kept: PACING_REPLY quotes the whole third line, so a change to that line must be made in the
 * reply and in PACING_ISSUE too.
 */
const REVIEWED_CHAPTER = "林舟推开祠堂的门。\n三叔提着灯站在供桌前，像等了他一夜。\n「你爹没死。」三叔说。";

/** What gets through to the author: the remarks, if the reply has the right form and quotes the chapter truly. */
function readReview(dimensions: readonly string[]) {
  // A sample's `read` takes only the reply, so the dimensions that a prompt allows are bound
  // beforehand.
  return (reply: string) => {
    const issues = reviewFindings(reply);
    const { kept, dropped } = partitionByQuote(issues, REVIEWED_CHAPTER);
    // The form is checked on all findings, not just the kept ones, so a finding with a false quote
    // can still add to `problems`. Returning `dropped` as well makes a quote that was not found
    // show up in the comparison instead of vanishing.
    return { problems: validateReviewIssues(issues, dimensions), kept, dropped };
  };
}

/**
 * Shared by the pacing review and the full review. The labels come in the order in which
 * PACING_REPLY fills them in, and the leading line breaks tie each to the start of its line. The
 * last entry is joined from the very list that the validation receives, so the two can't drift
 * apart.
 */
const ISSUE_WORDS = [
  "\n### 小标题\n- 类型：",
  "\n- 维度：",
  "\n- 严重度：<高 / 中 / 低>\n- 引文：\n- 问题：",
  "\n- 建议：",
  "「无问题」",
  PACING_DIMENSIONS.join("、"),
];

/**
 * Also the first finding of the fan fiction sample, so an edit here changes the input of two
 * samples.
 */
const PACING_REPLY = `### 三叔一开口就把底牌掀了
- 类型：章节体检
- 维度：章末悬念
- 严重度：高
- 引文：「你爹没死。」三叔说。
- 问题：最大的谜底当章给完，读者没有理由翻下一章。
- 建议：停在三叔举灯照他的脸，把这句话留到下一章第一行。`;

/**
 * The heading becomes the title and 章节体检 becomes the kind "pacing"; the other fields keep their
 * text as written. `extra` is empty because the reply has no line beyond its six fields.
 */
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

/**
 * The advice holds a second full-width colon (第6章补一场：…) and has to come through whole, whereas
 * under 已确认正常 the colon parts the event from its note. Chapter ranges such as 第7~9章 stay text.
 */
export const DEVIATION_REPLY = `# 主线偏差体检

## 体检结论
- 结论：两处没有交代，其余都改得有因果。
- 已核对：第1~12章，台账 3 条

## 待处理
### 学院祭
- 判定：疑似缺失
- 依据：第5章写到祭典前夜，第7章已是三天后
- 建议：第6章补一场：主角提前撤走舞台，祭典改期。
- 涉及章节：第5章、第7~9章

## 已确认正常
- 自由一日：合理偏移（主角抢先开枪，胜负反转）
- 三峡之战：按原作发生（未到时点）`;

/**
 * In each entry `record` is what `read` must make of `reply`. The fan fiction entry joins three
 * lists of dimensions, so that a pacing finding and one on 原作契合 pass in the same reply; the latter
 * has an empty quote and is still expected among the kept.
 */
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
    read: findsNoFault,
    record: true,
  },
  {
    name: "DEVIATION_CHECK_ROLE",
    prompt: DEVIATION_CHECK_ROLE,
    fixedWords: [
      "\n## 体检结论\n- 结论：",
      "\n- 已核对：",
      "\n## 待处理\n### ",
      "\n- 判定：<疑似缺失 / 无理由矛盾>\n- 依据：",
      "\n- 建议：",
      "\n- 涉及章节：",
      "\n## 已确认正常\n- ",
      "合理偏移 / 按原作发生 / 疑似缺失 / 无理由矛盾",
    ],
    reply: DEVIATION_REPLY,
    read(reply) {
      // From the inside out: the document is taken from the raw reply, its fields are made plain,
      // and only then is it parsed.
      const report = parseDeviationReport(withPlainFields(generatedDocument(reply)));
      return { problems: validateDeviationReport(report), report };
    },
    record: {
      problems: [],
      report: {
        summary: "两处没有交代，其余都改得有因果。",
        scopeText: "第1~12章，台账 3 条",
        issues: [
          {
            event: "学院祭",
            verdict: "疑似缺失",
            evidence: "第5章写到祭典前夜，第7章已是三天后",
            advice: "第6章补一场：主角提前撤走舞台，祭典改期。",
            chaptersText: "第5章、第7~9章",
            extra: [],
          },
        ],
        normal: [
          { event: "自由一日", note: "合理偏移（主角抢先开枪，胜负反转）" },
          { event: "三峡之战", note: "按原作发生（未到时点）" },
        ],
      },
    },
  },
  {
    name: "OUTLINE_DRIFT_ROLE",
    prompt: OUTLINE_DRIFT_ROLE,
    fixedWords: ["第<章号>章｜<失效 / 冲突 / 微调>｜<说明>｜<建议>", "只输出三个字：无漂移"],
    reply:
      "第12章｜冲突｜第9章沈清已得知密信，梗概仍写她被蒙在鼓里｜改成沈清追查写信人\n第11章｜微调｜渡口已改名｜「落霞渡」换成「旧渡」",
    // The reply names chapter 12 before chapter 11, but the record has 11 first: the reading must
    // sort by chapter as well as split each line at ｜ and turn 第12章 into the number 12.
    read: (reply) => parseDriftLines(replyLines(reply, DRIFT_FOLDING).join("\n")),
    record: [
      { chapterIndex: 11, kind: "微调", detail: "渡口已改名", suggestion: "「落霞渡」换成「旧渡」" },
      {
        chapterIndex: 12,
        kind: "冲突",
        detail: "第9章沈清已得知密信，梗概仍写她被蒙在鼓里",
        suggestion: "改成沈清追查写信人",
      },
    ],
  },
];
