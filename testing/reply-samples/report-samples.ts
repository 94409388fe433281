/** Replies that make up the reports on the opening, the outline, the story line and on other people's books. */

import { CONTRACT_REVIEW_ROLE } from "../../core/craft/prompts/contract-review.ts";
import { OUTLINE_REVIEW_ROLE } from "../../core/craft/prompts/outline-review.ts";
import { SYNOPSIS_REVIEW_ROLE } from "../../core/craft/prompts/storyline-review.ts";
import { TEARDOWN_PREVIEW_ROLE, TEARDOWN_REVIEW_ROLE } from "../../core/craft/prompts/teardown.ts";
import { parseContractReview, validateContractReview } from "../../core/project/review/contract-report.ts";
import {
  parseOutlineReview,
  parseSynopsisReview,
  validateOutlineReview,
  validateSynopsisReview,
} from "../../core/project/review/plan-reports.ts";
import { withPlainFields } from "../../core/project/review/report-reply.ts";
import { parseTeardownPreview, validateTeardownPreview } from "../../core/project/review/teardown-preview.ts";
import { parseTeardownReport, validateTeardownReport } from "../../core/project/review/teardown-report.ts";
import { generatedDocument } from "../../core/text/generated-document.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs replies that are reports, on an opening, an outline, a story line and other people's
 * books, with the records read from them. readWith makes the read function of each sample out of a
 * validator and a parser. The reply is cleaned as a document, its fields are made plain, and the
 * resulting text goes to both, so an empty list of problems and the parsed report are about the
 * same text. The replies are exported constants beside the samples that use them.
 */
function readWith<Report>(validate: (reply: string) => string[], parse: (reply: string) => Report) {
  return (reply: string) => {
    // The document is cleaned before its fields. The raw reply isn't used after this line, so a
    // flaw that the cleaning mends is no longer there for the validator to report.
    const text = withPlainFields(generatedDocument(reply));
    return { problems: validate(text), report: parse(text) };
  };
}

/**
 * A third-level heading gives the name of the veto or dimension below it, and the labelled lines
 * give its fields: 命中：疑似 becomes hit and 依据 becomes basis. Scores stay text, as in 5/10, and a
 * priority loses its number.
 */
export const CONTRACT_REPLY = `## 编辑判定
- 判定：打磨后再提交
- 总评：钩子够快，第二章塌了。

## 否决项自查
### 空洞水文
- 命中：疑似
- 依据：第2章前半段连写三遍雨

## 分维度评估
### 主线清晰度
- 评分：5/10
- 引文：雨还在下
- 问题：读完两章不知道他要什么
- 建议：第1章末尾让他说出要找的人

## 修改优先级
1. 第2章砍掉回忆，直接进祠堂`;

/**
 * The two dimensions follow each other without a blank line, so the next heading alone has to end
 * the one before. No dimension here has a 引文 line, and the record then has no quote field, not an
 * empty one. Under 逐卷意见 the name is the volume's full title, 第三卷 旧账.
 */
export const OUTLINE_REVIEW_REPLY = `## 编辑判定
- 判定：建议修订
- 总评：前两卷立得住，第三卷重复。

## 分维度评估
### 主线贯穿度
- 评分：8/10
- 问题：主线每卷都有推进
- 建议：保持
### 爽点密度
- 评分：5/10
- 问题：第三卷八章没有兑现
- 建议：第24章补一次当众翻案

## 逐卷意见
### 第三卷 旧账
- 问题：换张地图又查一遍案
- 建议：把对手换成三叔

## 修改优先级
1. 第三卷换对手`;

/**
 * The priorities hold nothing but 1. 无, which has to be read as an empty list. The section is
 * there all the same, and the validator is expected to find no problem with it.
 */
export const SYNOPSIS_REVIEW_REPLY = `## 编辑判定
- 判定：主线成立
- 总评：一句话就能卖。

## 分维度评估
### 一句话钩子
- 评分：9/10
- 问题：三秒立得住
- 建议：保持

## 修改优先级
1. 无`;

/**
 * A blank 引文 line gives an empty quote, where a missing line in the outline review gives none. A
 * plot point such as 1. 〔铺垫〕主角接下没人敢修的灯 is taken apart into the number 1, the tag 铺垫 and the text.
 * A structure stays one string with its bars. There is no section on what not to imitate, so
 * dontImitate is an empty list, and the report still has to pass validation.
 */
export const TEARDOWN_REPLY = `## 总体结论
- 判定：可借鉴（局部可取）
- 总评：开篇值得学，中段注水。

## 分维度分析
### 节奏曲线
- 评分：7/10
- 分析：第1章三次反转
- 引文：
- 借鉴点：每千字换一次局面

## 逐章节奏速记
### 第1章 修灯人
- 基调：压抑
- 1. 〔铺垫〕主角接下没人敢修的灯
- 2. 〔揭示〕灯芯里有人名
- 钩子：门外有人喊他小名

## 可借鉴结构
1. 当场验货：第1章到第3章｜想看他凭什么｜当着对手修好｜换掉灯和行规

## 还不确定的地方
1. 没拆到的章：第二卷的结尾`;

/**
 * Scores are out of five here and out of ten in the other reports; both are kept as text. The
 * conclusion has a second colon of its own, and only the label ahead of the first is cut off: the
 * verdict is 值得拆完：后面还有两次换地图.
 */
export const TEARDOWN_PREVIEW_REPLY = `## 五维评分
### 开篇钩子
- 评分：4/5
- 为什么：第一句就有死人
### 主角塑造
- 评分：3/5
- 为什么：只见本事不见软肋
### 爽点设计
- 评分：4/5
- 为什么：第2章当众验货
### 世界观铺设
- 评分：3/5
- 为什么：行规写在吵架里
### 章尾悬念
- 评分：5/5
- 为什么：三章都停在门响

## 早期可借鉴点
1. 让行规从对手嘴里说出来

## 值不值得拆完
- 结论：值得拆完：后面还有两次换地图`;

/**
 * The validator and the parser handed to readWith must be for the same kind of report. The
 * compiler can't tell, since the validators all take a string and return a list of strings, so a
 * mixed pair would show only when the sample is read.
 */
export const REPORT_SAMPLES: readonly ReplySample[] = [
  {
    name: "CONTRACT_REVIEW_ROLE",
    prompt: CONTRACT_REVIEW_ROLE,
    fixedWords: ["## 编辑判定", "## 否决项自查", "- 命中：", "## 分维度评估", "- 引文：", "## 修改优先级"],
    reply: CONTRACT_REPLY,
    read: readWith(validateContractReview, parseContractReview),
    record: {
      problems: [],
      report: {
        verdict: "打磨后再提交",
        summary: "钩子够快，第二章塌了。",
        verdictExtra: [],
        vetoes: [{ name: "空洞水文", hit: "疑似", basis: "第2章前半段连写三遍雨", extra: [] }],
        dimensions: [
          {
            name: "主线清晰度",
            score: "5/10",
            quote: "雨还在下",
            problem: "读完两章不知道他要什么",
            advice: "第1章末尾让他说出要找的人",
            extra: [],
          },
        ],
        priorities: ["第2章砍掉回忆，直接进祠堂"],
      },
    },
  },
  {
    name: "OUTLINE_REVIEW_ROLE",
    prompt: OUTLINE_REVIEW_ROLE,
    fixedWords: ["## 编辑判定", "## 分维度评估", "## 逐卷意见", "## 修改优先级"],
    reply: OUTLINE_REVIEW_REPLY,
    read: readWith(validateOutlineReview, parseOutlineReview),
    record: {
      problems: [],
      report: {
        verdict: "建议修订",
        summary: "前两卷立得住，第三卷重复。",
        verdictExtra: [],
        dimensions: [
          { name: "主线贯穿度", score: "8/10", problem: "主线每卷都有推进", advice: "保持", extra: [] },
          {
            name: "爽点密度",
            score: "5/10",
            problem: "第三卷八章没有兑现",
            advice: "第24章补一次当众翻案",
            extra: [],
          },
        ],
        volumeNotes: [{ name: "第三卷 旧账", problem: "换张地图又查一遍案", advice: "把对手换成三叔", extra: [] }],
        priorities: ["第三卷换对手"],
      },
    },
  },
  {
    name: "SYNOPSIS_REVIEW_ROLE",
    prompt: SYNOPSIS_REVIEW_ROLE,
    fixedWords: ["## 编辑判定", "## 分维度评估", "## 修改优先级"],
    reply: SYNOPSIS_REVIEW_REPLY,
    read: readWith(validateSynopsisReview, parseSynopsisReview),
    record: {
      problems: [],
      report: {
        verdict: "主线成立",
        summary: "一句话就能卖。",
        verdictExtra: [],
        dimensions: [{ name: "一句话钩子", score: "9/10", problem: "三秒立得住", advice: "保持", extra: [] }],
        priorities: [],
      },
    },
  },
  {
    name: "TEARDOWN_REVIEW_ROLE",
    prompt: TEARDOWN_REVIEW_ROLE,
    fixedWords: ["## 总体结论", "- 借鉴点：", "- 基调：", "- 1. 〔", "- 钩子：", "## 可借鉴结构", "## 还不确定的地方"],
    reply: TEARDOWN_REPLY,
    read: readWith(validateTeardownReport, parseTeardownReport),
    record: {
      problems: [],
      report: {
        verdict: "可借鉴（局部可取）",
        summary: "开篇值得学，中段注水。",
        verdictExtra: [],
        dimensions: [
          {
            name: "节奏曲线",
            score: "7/10",
            analysis: "第1章三次反转",
            quote: "",
            borrow: "每千字换一次局面",
            extra: [],
          },
        ],
        chapterNotes: [
          {
            title: "第1章 修灯人",
            plot: "",
            hook: "门外有人喊他小名",
            tone: "压抑",
            points: [
              { no: 1, tag: "铺垫", text: "主角接下没人敢修的灯" },
              { no: 2, tag: "揭示", text: "灯芯里有人名" },
            ],
            extra: [],
          },
        ],
        structures: ["当场验货：第1章到第3章｜想看他凭什么｜当着对手修好｜换掉灯和行规"],
        dontImitate: [],
        uncertain: ["没拆到的章：第二卷的结尾"],
      },
    },
  },
  {
    name: "TEARDOWN_PREVIEW_ROLE",
    prompt: TEARDOWN_PREVIEW_ROLE,
    fixedWords: ["## 五维评分", "- 为什么：", "## 早期可借鉴点", "## 值不值得拆完", "- 结论："],
    reply: TEARDOWN_PREVIEW_REPLY,
    read: readWith(validateTeardownPreview, parseTeardownPreview),
    record: {
      problems: [],
      report: {
        dimensions: [
          { name: "开篇钩子", score: "4/5", why: "第一句就有死人", extra: [] },
          { name: "主角塑造", score: "3/5", why: "只见本事不见软肋", extra: [] },
          { name: "爽点设计", score: "4/5", why: "第2章当众验货", extra: [] },
          { name: "世界观铺设", score: "3/5", why: "行规写在吵架里", extra: [] },
          { name: "章尾悬念", score: "5/5", why: "三章都停在门响", extra: [] },
        ],
        borrowables: ["让行规从对手嘴里说出来"],
        verdict: "值得拆完：后面还有两次换地图",
      },
    },
  },
];
