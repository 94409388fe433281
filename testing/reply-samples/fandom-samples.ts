/** Replies about the source work of a fan-fiction book. */

import { FACT_CHECK_ROLE, INDEPENDENT_ROSTER_ROLE } from "../../core/craft/prompts/fandom-checks.ts";
import {
  FANDOM_EVENTS_AUDIT_ROLE,
  FANDOM_RESEARCH_ROLE,
  FANDOM_REVIEW_ROLE,
  FANDOM_SETTINGS_ROLE,
} from "../../core/craft/prompts/fandom-roles.ts";
import { archivistReply } from "../../core/fandom/fandom-request.ts";
import { parseCanonAudit } from "../../core/fandom/replies/canon-audit.ts";
import {
  sanitizeListLines,
  sanitizeRosterLines,
  splitCanonDraftSections,
} from "../../core/fandom/replies/reply-cleaning.ts";
import {
  isResearchBriefUsable,
  researchBriefDoubtLines,
  splitBriefSections,
} from "../../core/fandom/research-brief.ts";
import { parseFactCheckReply } from "../../core/fandom/review/fact-check.ts";
import { parseIndependentRoster } from "../../core/fandom/review/independent-roster.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs replies about a source work with the records read from them: a research brief, a draft of
 * settings, two audits, a roster and a fact check. Each read function passes the reply through
 * archivistReply before its own parser or splitter sees it. The two audits share parseCanonAudit,
 * so REPORT_SECTIONS puts the same headings among the fixed words of both prompts.
 */
const REPORT_SECTIONS = ["\n## 总体判断\n", "\n## 遗漏人物\n", "\n## 错误修正\n", "\n## 误收条目\n", "全角的「｜」"];

/**
 * Fixed words with a line break on both sides ask for a heading that fills a line of its own in
 * the prompt; the same words inside a sentence wouldn't do.
 */
export const FANDOM_SAMPLES: readonly ReplySample[] = [
  {
    name: "FANDOM_RESEARCH_ROLE",
    prompt: FANDOM_RESEARCH_ROLE,
    fixedWords: ["\n## 势力与阵营\n", "\n## 关键设定\n", "\n## 关键剧情节点\n", "\n## 检索存疑\n- 条目：存疑原因\n"],
    reply:
      "## 原著信息\n- 原作者：青衣客\n\n## 势力与阵营\n- 青灯观：陆守拙、沈青禾\n\n## 关键设定\n- 问灯术：一盏灯只答一问\n\n## 关键剧情节点\n- 灯会决裂：沈青禾离观出走（第二卷）\n\n## 检索存疑\n- 陆守拙的年纪：两处说法不一",
    // The titles come back in reply order, so a lost or moved section changes the result. Doubts
    // are only counted: the one line under 检索存疑 gives 1, whatever it says.
    read(reply) {
      const brief = archivistReply(reply);
      return {
        isUsable: isResearchBriefUsable(brief),
        titles: splitBriefSections(brief).map(({ title }) => title),
        doubts: researchBriefDoubtLines(brief).length,
      };
    },
    record: {
      isUsable: true,
      titles: ["原著信息", "势力与阵营", "关键设定", "关键剧情节点", "检索存疑"],
      doubts: 1,
    },
  },
  {
    name: "FANDOM_SETTINGS_ROLE",
    prompt: FANDOM_SETTINGS_ROLE,
    fixedWords: ["\n## 原作关键事件\n", "\n## 原作红线\n- 必须：…\n- 绝不：…\n"],
    reply:
      "- 问灯术：一盏灯只答一问\n\n## 原作关键事件\n- 灯会决裂：沈青禾离观出走\n\n## 原作红线\n- 绝不：问灯不付代价\n- 必须：灯灭即止",
    read(reply) {
      // The reply opens with an entry and no heading, so what stands ahead of 原作关键事件 has to come
      // back as settings. Red lines keep the order of the reply: 绝不 stays ahead of 必须, although
      // the prompt's form has them the other way round.
      const { settings, events, redline } = splitCanonDraftSections(archivistReply(reply));
      return [sanitizeRosterLines(settings), sanitizeRosterLines(events), sanitizeListLines(redline)];
    },
    record: [
      ["- 问灯术：一盏灯只答一问"],
      ["- 灯会决裂：沈青禾离观出走"],
      ["- 绝不：问灯不付代价", "- 必须：灯灭即止"],
    ],
  },
  {
    name: "FANDOM_REVIEW_ROLE",
    prompt: FANDOM_REVIEW_ROLE,
    fixedWords: [...REPORT_SECTIONS, "\n- 名单｜姓名：修正后的完整内容\n", "\n- 名单｜姓名\n", "「部分存疑：原因」"],
    reply:
      "## 总体判断\n部分存疑：后两卷资料少\n\n## 遗漏人物\n- 阿芜：药铺学徒，沈青禾的旧友\n\n## 错误修正\n- 名单｜陆守拙：青灯观主，沈青禾的师父\n- 设定｜问灯术：一盏灯只答一问\n\n## 误收条目\n- 事件｜渡口夜战",
    // The labels 名单, 设定 and 事件 turn into the kinds roster, settings and events. A fix is cut at
    // its colon, so 名单｜陆守拙：青灯观主，沈青禾的师父 gives the name 陆守拙 and the rest as its line. A missing
    // person keeps the whole line, dash included, and a removal has no line at all.
    read: (reply) => parseCanonAudit(archivistReply(reply)),
    record: {
      verdict: "部分存疑：后两卷资料少",
      missing: ["- 阿芜：药铺学徒，沈青禾的旧友"],
      fixes: [
        { kind: "roster", name: "陆守拙", line: "青灯观主，沈青禾的师父" },
        { kind: "settings", name: "问灯术", line: "一盏灯只答一问" },
      ],
      removals: [{ kind: "events", name: "渡口夜战" }],
    },
  },
  {
    name: "FANDOM_EVENTS_AUDIT_ROLE",
    prompt: FANDOM_EVENTS_AUDIT_ROLE,
    fixedWords: [...REPORT_SECTIONS, "\n- 事件｜事件名：修正后的完整内容\n", "\n- 事件｜事件名\n"],
    reply:
      "## 总体判断\n可靠\n\n## 遗漏人物\n无\n\n## 错误修正\n- 事件｜灯会决裂：沈青禾熄了师父的灯\n\n## 误收条目\n无",
    // 无 under a heading means an empty list, not an entry with that name.
    read: (reply) => parseCanonAudit(archivistReply(reply)),
    record: {
      verdict: "可靠",
      missing: [],
      fixes: [{ kind: "events", name: "灯会决裂", line: "沈青禾熄了师父的灯" }],
      removals: [],
    },
  },
  {
    name: "INDEPENDENT_ROSTER_ROLE",
    prompt: INDEPENDENT_ROSTER_ROLE,
    fixedWords: ["\n- 姓名：一句话身份\n", "「姓名（别名）：…」"],
    reply: "- 沈青禾（阿禾）：青灯观弟子\n- 陆守拙：青灯观主",
    // The name keeps the alias in its brackets, 沈青禾（阿禾）, and the line is kept whole with its dash.
    read: (reply) => parseIndependentRoster(archivistReply(reply)),
    record: [
      { name: "沈青禾（阿禾）", line: "- 沈青禾（阿禾）：青灯观弟子" },
      { name: "陆守拙", line: "- 陆守拙：青灯观主" },
    ],
  },
  {
    name: "FACT_CHECK_ROLE",
    prompt: FACT_CHECK_ROLE,
    fixedWords: [
      "\n- 矛盾｜名单｜姓名｜",
      "\n- 矛盾｜事件｜事件名｜",
      "\n- 相符｜名单｜姓名",
      "\n- 查不到｜名单｜姓名",
    ],
    reply: "- 矛盾｜名单｜陆守拙｜青灯观主\n- 相符｜事件｜灯会决裂\n- 查不到｜名单｜阿芜",
    // Cut at the full-width bars, 矛盾｜名单｜陆守拙｜青灯观主 gives verdict, kind, name and correction. The
    // other two verdicts have no fourth part, and their records have no correct field. The kind is
    // translated, while the verdict stays as the model wrote it.
    read: (reply) => parseFactCheckReply(archivistReply(reply)),
    record: [
      { entryKind: "roster", name: "陆守拙", verdict: "矛盾", correct: "青灯观主" },
      { entryKind: "events", name: "灯会决裂", verdict: "相符" },
      { entryKind: "roster", name: "阿芜", verdict: "查不到" },
    ],
  },
];
