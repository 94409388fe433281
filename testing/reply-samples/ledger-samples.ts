/** Replies that make up the ledgers, their first drafts, extraction and fan fiction. */

import { CANON_SYNC_ROLE } from "../../core/craft/prompts/canon-sync-role.ts";
import { ENTITIES_EXTRACT_ROLE, TIMELINE_EXTRACT_ROLE } from "../../core/craft/prompts/extraction.ts";
import { FANDOM_ROSTER_ROLE, FANDOM_SETTINGS_ROLE } from "../../core/craft/prompts/fandom-roles.ts";
import {
  CHAPTER_LEDGER_ROLE,
  FORESHADOW_SCAN_ROLE,
  RECAP_ROLE,
  STATE_PATCH_ROLE,
} from "../../core/craft/prompts/ledger-roles.ts";
import { EXPECTATION_SEED_ROLE, FORESHADOW_SEED_ROLE } from "../../core/craft/prompts/ledger-seeds.ts";
import { archivistReply } from "../../core/fandom/fandom-request.ts";
import { sanitizeRosterLines } from "../../core/fandom/replies/reply-cleaning.ts";
import {
  generatedEntities,
  generatedForeshadowing,
  generatedTimeline,
} from "../../core/planning/bible/generated-ledgers.ts";
import { expectationLedgerOf } from "../../core/planning/expectation-generation.ts";
import { relationLineNames } from "../../core/project/bible/character-cards.ts";
import { parseEntities, validateEntities } from "../../core/project/bible/entities.ts";
import { parseFandomArchive } from "../../core/project/bible/fandom-archive.ts";
import { fandomEventEntries, fandomSettingEntries } from "../../core/project/bible/fandom-entries.ts";
import { splitRosterBlocks } from "../../core/project/bible/fandom-roster.ts";
import { parseKnowledgeNote } from "../../core/project/knowledge/ledger.ts";
import { isDeath, isReturn, parseStateChanges } from "../../core/project/ledgers/character-state.ts";
import { parseExpectations } from "../../core/project/ledgers/expectations.ts";
import { parseForeshadowUpdates } from "../../core/project/ledgers/foreshadow-edits.ts";
import { parseForeshadowLedger, validateForeshadowLedger } from "../../core/project/ledgers/foreshadow-ledger.ts";
import { parseRecapReply } from "../../core/project/ledgers/recap.ts";
import { parseTimeline, validateTimeline } from "../../core/project/ledgers/timeline.ts";
import { replyLines } from "../../core/text/generated-document.ts";
import type { ReplySample } from "./reply-sample.ts";

/**
 * Pairs the replies that fill a book's ledgers, from recaps and character states to the timeline
 * and the fan-fiction roster, with the records read from them. Short replies go straight to a
 * parser. Foreshadowing seeds, entities and the timeline are whole documents: they are cleaned
 * first, and the cleaned text is both validated and parsed, so that the list of problems and the
 * entries speak of the same text. RECAP stands in a reply and its record alike, which shows that
 * the summary comes through word for word.
 */
const RECAP = "林舟翻进祠堂找族谱，发现自己那一页被撕了；三叔替他锁门瞒过二伯，答应清明前说出父亲认罪的缘由。";
/**
 * What follows the bar is kept twice: 族谱、撕页 stays whole as the fact, and is cut at the enumeration
 * comma into the keywords 族谱 and 撕页. Only the name ahead of the bar is the person, so 林舟 in the
 * second line is a keyword of what 二伯 doesn't know.
 */
const KNOWLEDGE_LINES = ["- 已知：林舟｜族谱、撕页", "- 未知：二伯｜祠堂、林舟"];
/**
 * The indented line belongs to the card above it and must end up in the same block. The record
 * trims both lines, so the indentation is expected to be gone after reading.
 */
const LEAD_CARD_LINES = ["- 沈青禾（阿禾）：青灯观弟子，外冷内热", "  - 说话：句子短，叫师父「老头」"];

/**
 * Where a record holds an empty string, an empty list, null or no field at all for something left
 * blank, the difference is part of what the sample fixes; the ledgers don't agree on one form.
 */
export const LEDGER_SAMPLES: readonly ReplySample[] = [
  {
    name: "RECAP_ROLE",
    prompt: RECAP_ROLE,
    fixedWords: ["「重要性：N」"],
    reply: `${RECAP}\n重要性：3`,
    read: parseRecapReply,
    record: { summary: RECAP, weight: 3 },
  },
  {
    name: "STATE_PATCH_ROLE",
    needsHeadingLevel: true,
    prompt: STATE_PATCH_ROLE,
    fixedWords: [
      "「## 更新：姓名」",
      "「## 新增：姓名」",
      "「## 移除：姓名」",
      "「- 状态：死亡」",
      "「- 状态：存活」",
      "「- 标签：值」",
      "「无」",
    ],
    reply:
      "## 更新：林舟\n- 位置：祠堂\n- 伤势：\n\n## 新增：守夜人\n- 持有：族谱\n\n## 移除：林远山\n- 状态：死亡\n\n## 新增：韩七\n- 状态：存活",
    // Both flags are worked out from the parsed change and laid beside its fields. Removing 林远山
    // with 状态：死亡 counts as a death, and adding 韩七 with 状态：存活 counts as a return, although its op
    // is add like that of 守夜人, who has no status and is neither. The blank 伤势 must survive as a
    // field with an empty value and not be dropped.
    read: (reply) =>
      parseStateChanges(reply).map((change) => ({ ...change, isDeath: isDeath(change), isReturn: isReturn(change) })),
    record: [
      {
        op: "update",
        name: "林舟",
        fields: [
          { label: "位置", value: "祠堂" },
          { label: "伤势", value: "" },
        ],
        isDeath: false,
        isReturn: false,
      },
      { op: "add", name: "守夜人", fields: [{ label: "持有", value: "族谱" }], isDeath: false, isReturn: false },
      { op: "remove", name: "林远山", fields: [{ label: "状态", value: "死亡" }], isDeath: true, isReturn: false },
      { op: "add", name: "韩七", fields: [{ label: "状态", value: "存活" }], isDeath: false, isReturn: true },
    ],
  },
  {
    name: "CHAPTER_LEDGER_ROLE, who knows what",
    prompt: CHAPTER_LEDGER_ROLE,
    fixedWords: ["\n【知情边界】\n", "- 已知：姓名｜关键词1、关键词2", "- 未知：姓名｜关键词1、关键词2"],
    reply: `【知情边界】\n${KNOWLEDGE_LINES.join("\n")}`,
    read: parseKnowledgeNote,
    record: {
      known: [{ person: "林舟", fact: "族谱、撕页", keywords: ["族谱", "撕页"] }],
      unknown: [{ person: "二伯", fact: "祠堂、林舟", keywords: ["祠堂", "林舟"] }],
    },
  },
  {
    name: "FORESHADOW_SCAN_ROLE",
    prompt: FORESHADOW_SCAN_ROLE,
    fixedWords: ["\n- 提及：标题\n", "\n- 铺垫：标题\n", "\n- 回收：标题\n", "\n- 废弃：标题\n", "「无」"],
    reply: "- 提及：缺角灵牌\n- 回收：半张地契",
    read: parseForeshadowUpdates,
    record: [
      { title: "缺角灵牌", mentioned: true, status: null },
      { title: "半张地契", mentioned: true, status: "回收" },
    ],
  },
  {
    name: "CANON_SYNC_ROLE, relations and ledger",
    prompt: CANON_SYNC_ROLE,
    fixedWords: [
      "这一节要写全",
      "「- 甲 → 乙：关系」",
      "「提及」",
      "「铺垫」",
      "「回收」",
      "「废弃」",
      "「- 章：1」",
      "「无」",
    ],
    reply:
      "===人物设定===\n## 更新：林舟\n- 身份：守祠人的儿子\n- 林舟 → 林远山：替他守着一句谎话\n\n===世界观设定===\n无\n\n===伏笔台账===\n- 铺垫：缺角灵牌",
    // Two readers go over the same reply, and each has to pass over what is meant for the other.
    // The relation 林舟 → 林远山 gives two names, while the 身份 line gives none. The foreshadowing
    // reader gets the raw reply with all its === parts and must find only the 铺垫 line, whose label
    // becomes the status.
    read: (reply) => ({
      relations: relationLineNames(replyLines(reply).join("\n")),
      updates: parseForeshadowUpdates(reply),
    }),
    record: {
      relations: ["林舟", "林远山"],
      updates: [{ title: "缺角灵牌", mentioned: true, status: "铺垫" }],
    },
  },
  {
    name: "FORESHADOW_SEED_ROLE",
    prompt: FORESHADOW_SEED_ROLE,
    fixedWords: [
      "# 伏笔与悬念台账\n\n## 伏笔：标题\n- 状态：埋设\n- 埋设章：\n- 最近提及：\n- 回收章：\n- 关联人物：\n- 内容：",
      "「## 悬念：标题」",
      "只写数字",
    ],
    reply:
      "# 伏笔与悬念台账\n\n## 悬念：父亲认罪的缘由\n- 状态：埋设\n- 埋设章：3\n- 最近提及：\n- 回收章：40\n- 关联人物：林舟、林远山\n- 内容：父亲认了没犯的罪，卷末由三叔说破",
    // Chapter fields become numbers, here 3 and 40, and a blank one becomes null, as 最近提及 does.
    // The people in 关联人物 stay one string and aren't split into names.
    read: (reply) => {
      // Validator and parser both need this cleaned text; given the raw reply, one of them could
      // judge something that the other never read.
      const text = generatedForeshadowing(reply);
      return { problems: validateForeshadowLedger(text), entries: parseForeshadowLedger(text) };
    },
    record: {
      problems: [],
      entries: [
        {
          kind: "悬念",
          title: "父亲认罪的缘由",
          status: "埋设",
          plantedAt: 3,
          lastMentionAt: null,
          resolvedAt: 40,
          related: "林舟、林远山",
          content: "父亲认了没犯的罪，卷末由三叔说破",
          extra: [],
        },
      ],
    },
  },
  {
    name: "EXPECTATION_SEED_ROLE",
    prompt: EXPECTATION_SEED_ROLE,
    fixedWords: ["# 期待线台账", "| # | 期待 | 类型 | 开于 | 承诺 | 强度 | 最迟还 | 状态 | 还于 |", "写「开」"],
    reply:
      "# 期待线台账\n\n| # | 期待 | 类型 | 开于 | 承诺 | 强度 | 最迟还 | 状态 | 还于 |\n|---|---|---|---|---|---|---|---|---|\n| 1 | 族谱上那一页是谁撕的 | 身份 | 1 | 真相 | 3 | 40 | 开 | |",
    // Only the entries are kept, so the sample says nothing about what else parseExpectations
    // returns. The cells for number, opening chapter, strength and latest chapter become the
    // numbers 1, 1, 3 and 40, and the blank last cell becomes null.
    read: (reply) => parseExpectations(expectationLedgerOf(reply)).entries,
    record: [
      {
        no: 1,
        title: "族谱上那一页是谁撕的",
        kind: "身份",
        openedAt: 1,
        promise: "真相",
        strength: 3,
        dueAt: 40,
        status: "开",
        resolvedAt: null,
      },
    ],
  },
  {
    name: "ENTITIES_EXTRACT_ROLE",
    prompt: ENTITIES_EXTRACT_ROLE,
    fixedWords: [
      "# 实体词表\n\n## 实体名\n- 类型：\n- 别名：\n- 状态：\n- 首现章：\n- 死亡章：",
      "「存活」",
      "「死亡」",
      "只写数字",
    ],
    reply:
      "# 实体词表\n\n## 林远山\n- 类型：人物\n- 别名：老账房、二伯\n- 状态：死亡\n- 首现章：1\n- 死亡章：12\n\n## 林家祠堂\n- 类型：地点\n- 别名：\n- 状态：\n- 首现章：1\n- 死亡章：",
    // Aliases are split at the enumeration comma, so 老账房、二伯 gives two, and a blank field gives an
    // empty list. A blank status stays an empty string, but a blank 死亡章 leaves deathChapter out of
    // the record, where the foreshadowing ledger would have null.
    read: (reply) => {
      const text = generatedEntities(reply);
      return { problems: validateEntities(text), entries: parseEntities(text) };
    },
    record: {
      problems: [],
      entries: [
        {
          title: "林远山",
          type: "人物",
          aliases: ["老账房", "二伯"],
          status: "死亡",
          firstChapter: 1,
          deathChapter: 12,
          extra: [],
          notes: [],
        },
        { title: "林家祠堂", type: "地点", aliases: [], status: "", firstChapter: 1, extra: [], notes: [] },
      ],
    },
  },
  {
    name: "TIMELINE_EXTRACT_ROLE",
    prompt: TIMELINE_EXTRACT_ROLE,
    fixedWords: [
      "# 故事内时间线\n\n## 事件标题\n- 章：\n- 时间：\n- 间隔：\n- 季节：\n- 地点：\n- 人物：\n- 事件：",
      "「- 章：1」",
      "「故事日 N」",
    ],
    reply:
      "# 故事内时间线\n\n## 夜翻祠堂\n- 章：1\n- 时间：故事日 2\n- 间隔：次日\n- 季节：清明前\n- 地点：林家祠堂\n- 人物：林舟、三叔\n- 事件：林舟找到族谱，自己那一页没了",
    // Time and interval are each held twice, as written and as a number: 故事日 2 also gives day 2,
    // and 次日 also gives gapDays 1. The people stay one string, unlike the aliases of an entity.
    read: (reply) => {
      const text = generatedTimeline(reply);
      return { problems: validateTimeline(text), events: parseTimeline(text) };
    },
    record: {
      problems: [],
      events: [
        {
          title: "夜翻祠堂",
          chapter: 1,
          timeText: "故事日 2",
          day: 2,
          gapText: "次日",
          gapDays: 1,
          season: "清明前",
          place: "林家祠堂",
          people: "林舟、三叔",
          content: "林舟找到族谱，自己那一页没了",
          extra: [],
        },
      ],
    },
  },
  {
    name: "FANDOM_ROSTER_ROLE",
    prompt: FANDOM_ROSTER_ROLE,
    fixedWords: [
      "\n- 姓名：身份与一句话性格/核心关系\n",
      "\n  - 说话：",
      "\n  - 关系：",
      "\n  - 绝不：",
      "「（存疑）」",
      "连括号最多 12 个字",
      "别写「无」",
      "\n【注意】我对这部作品了解有限，名单可能不全或有误，请人工核对",
    ],
    reply: `${LEAD_CARD_LINES.join("\n")}\n- 陆守拙：青灯观主，沈青禾的师父（存疑）\n【注意】我对这部作品了解有限，名单可能不全或有误，请人工核对`,
    // keepNotes goes with the 【注意】 line, which has to outlive the cleaning: it comes back as a
    // last block with an empty name. Cleaning gives separate lines, so they are joined again
    // before the split into blocks. An alias in brackets belongs to the name, while the mark （存疑）
    // stays in the block only.
    read: (reply) => splitRosterBlocks(sanitizeRosterLines(archivistReply(reply), { keepNotes: true }).join("\n")),
    record: [
      { name: "沈青禾（阿禾）", block: LEAD_CARD_LINES.map((line) => line.trim()).join("\n") },
      { name: "陆守拙", block: "- 陆守拙：青灯观主，沈青禾的师父（存疑）" },
      { name: "", block: "【注意】我对这部作品了解有限，名单可能不全或有误，请人工核对" },
    ],
  },
  {
    name: "FANDOM_SETTINGS_ROLE, as the archive holds it",
    prompt: FANDOM_SETTINGS_ROLE,
    fixedWords: [
      "\n- 设定名：内容\n",
      "\n## 原作关键事件\n- 事件名：一句话剧情\n",
      "\n## 原作红线\n- 必须：…\n- 绝不：…\n",
    ],
    reply:
      "- 问灯术：一盏灯只答一问，答完折一年寿\n\n## 原作关键事件\n- 灯会决裂：沈青禾当众熄了师父的灯，离观出走（第二卷）\n\n## 原作红线\n- 绝不：问灯不付代价",
    read: (reply) => {
      // The reply starts with its settings and no heading of their own, so the archive's heading
      // is put in front. Without it 问灯术 would stand outside any section when the archive is
      // parsed.
      const { settings, events, redline } = parseFandomArchive(`## 原作关键设定\n${archivistReply(reply)}`);
      // Settings come ahead of events in the one list of titles, which gives 问灯术 and then 灯会决裂.
      // The text after the colon is not part of a title.
      const titles = [...fandomSettingEntries(settings), ...fandomEventEntries(events)].map(({ title }) => title);
      // The red lines are returned here as the archive's text, dash included, and not as a list.
      return { titles, redline };
    },
    record: { titles: ["问灯术", "灯会决裂"], redline: "- 绝不：问灯不付代价" },
  },
];
