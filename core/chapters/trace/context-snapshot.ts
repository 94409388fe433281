/** Tells the author, section by section, what his model was told before it wrote a chapter, and why something is missing. */
import { characterDocument } from "../../ai/context/setting-cards.ts";
import { detectNoCp } from "../../craft/genre/genre-matching.ts";
import { sellingPointHeading } from "../../craft/genre/genre-terms.ts";
import { type Directives, parseDirectives } from "../../craft/premise-directives.ts";
import { resolveChapterProfile } from "../../craft/rules/chapter-profiles.ts";
import { composeChapterRules } from "../../craft/rules/compose-rules.ts";
import type { TipSection } from "../../craft/tips/tip-selection.ts";
import { MATERIAL_TIP_PREFIX } from "../../craft/tips/tip-source.ts";
import { hasFandomArchive, parseFandomArchive } from "../../project/bible/fandom-archive.ts";
import type { Premise } from "../../project/bible/premise.ts";
import { splitDocCards } from "../../project/bible/setting-cards.ts";
import { chapterPlanText, chapterPlanWords } from "../../project/outline/outline-excerpt.ts";
import { splitLines } from "../../text/lines.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import type { ChapterContext, ChapterContextInput } from "../context/chapter-context.ts";
import { REMAINDER_LABEL } from "../context/token-breakdown.ts";
import { isStateOfChapter } from "../latest-state.ts";
import { renderClicheSection } from "../prompts/chapter-system.ts";
import { chapterPacingSection } from "../prompts/chapter-user.ts";
import { renderChapterTaskCard } from "../prompts/task-card.ts";
import type { ContextSnapshot, SnapshotPart } from "./generation-traces.ts";

interface SnapshotMeta extends Pick<ContextSnapshot, "chapterKey" | "chapterIndex" | "chapterTitle" | "mode"> {
  startedAt?: number;
}

/** A section as it went in, with what there is to say of it. */
interface Row {
  key: string;
  label: string;
  text: string;
  note?: string | false | undefined;
  /** In the prompt whatever its text: it has none of its own. */
  always?: true;
}

export function buildContextSnapshot(
  input: ChapterContextInput,
  context: ChapterContext,
  meta: SnapshotMeta,
): ContextSnapshot {
  const tokensOf = new Map(
    [...context.fixedBreakdown, ...context.dynamicBreakdown].map(({ label, tokens }) => [label, tokens]),
  );
  const partOf =
    (layer: SnapshotPart["layer"]) =>
    ({ key, label, text, note, always }: Row): SnapshotPart => {
      const injected = always ?? text.trim() !== "";
      return {
        key,
        label,
        layer,
        tokens: tokensOf.get(label) ?? estimateTokens(text),
        injected,
        ...(note && { note }),
        text: injected ? text : "",
      };
    };
  return {
    ...meta,
    startedAt: meta.startedAt ?? Date.now(),
    status: "generating",
    estimatedTokens: context.estimatedTokens,
    includedRecentChapters: context.includedRecentChapters,
    parts: [
      ...fixedRows(input, context).map(partOf("fixed")),
      ...settingRows(input, context).map(partOf("fixed")),
      ...wishRows(input).map(partOf("fixed")),
      ...dynamicRows(input, context).map(partOf("dynamic")),
    ],
  };
}

const isBlank = (text = "") => text.trim() === "";

function fixedRows(input: ChapterContextInput, context: ChapterContext): Row[] {
  const { persona, chapter, mode, canonTrigger } = input;
  const { premise } = persona;
  const { pacing } = parseDirectives(premise.directives);
  const taskCard = renderChapterTaskCard({
    chapter,
    mode,
    foreshadowPlannedText: context.foreshadowPlannedText,
    genre: premise.genre,
  });
  const documentNote = (text: string | undefined, cards: readonly unknown[], what: string) => {
    if (isBlank(text)) return "文档为空";
    return canonTrigger !== undefined && cards.length > 0 && `常驻骨架（按需注入已开启，${what}原文见下行）`;
  };
  const tailNote = () => {
    if (context.previousChapterInFull) return "上一章已整章进入前文节选";
    return isBlank(input.previousTail) && "无上一章正文";
  };
  return [
    { key: "premise", label: REMAINDER_LABEL, text: "", always: true, note: describePremisePart(premise) },
    { key: "writingDirectives", label: "写作口径（按需）", always: true, ...renderWritingDirectivesPart(premise) },
    {
      key: "characters",
      label: "人物设定",
      text: context.injected.charactersText,
      note: documentNote(persona.characters, characterDocument(persona.characters).cards, "人物卡"),
    },
    {
      key: "world",
      label: "世界观设定",
      text: context.injected.worldText,
      note: documentNote(persona.world, splitDocCards(persona.world).cards, "世界观小节"),
    },
    {
      key: "synopsis",
      label: "故事主线",
      text: persona.synopsis ?? "",
      note: isBlank(persona.synopsis) && "文档为空",
    },
    { key: "style", label: "文风样例", text: persona.style, note: isBlank(persona.style) && "文档为空" },
    {
      key: "outline",
      label: "本卷章节列表",
      text: context.outlineExcerpt,
      note: isBlank(context.outlineExcerpt) && "未找到本章所属卷",
    },
    {
      key: "chapterSummary",
      label: "本章梗概与节拍",
      // Its aim and hook stand above the summary.
      text: [chapterPlanText({ ...chapter, summary: "" }), chapter.summary].filter(Boolean).join("\n"),
      note: isBlank(chapterPlanWords(chapter)) && "大纲中本章无梗概",
    },
    {
      key: "pacingSection",
      label: "平台节奏（按需）",
      text: mode === "write" ? chapterPacingSection(premise, chapter.index).join("\n").trim() : "",
      note: !pacing && "未设置平台（番茄/起点）",
    },
    {
      key: "chapterTaskCard",
      label: "本章任务提醒（贴底）",
      text: taskCard.join("\n").trim(),
      note: taskCard.length === 0 ? "本章无梗概，整节省略" : "梗概与节拍的近因复述（写正文前最后对照）",
    },
    {
      key: "volumeNote",
      label: "本卷手记",
      text: context.volumeNoteText,
      note: isBlank(context.volumeNoteText) && "未设置",
    },
    { key: "previousTail", label: "上一章结尾", text: context.previousTail, note: tailNote() },
    {
      key: "foreshadowPlanned",
      label: "本章伏笔安排",
      text: context.foreshadowPlannedText,
      note:
        isBlank(context.foreshadowPlannedText) &&
        missing(context.foreshadowPlannedText, input.foreshadowEntries, "伏笔台账为空", "本章无安排"),
    },
    {
      key: "timeline",
      label: "故事时间锚点",
      text: context.timelineText,
      note: missing(context.timelineText, input.timelineEvents, "时间线为空", "当前章之前无事件"),
    },
    {
      key: "state",
      label: "人物当前状态",
      text: context.stateText,
      note: isStateOfChapter(input.writtenChapters ?? new Set(), chapter.index)
        ? missing(context.stateText, input.stateEntries, "state.md 无条目", "无匹配条目")
        : "下一章已有正文，最新状态不是本章开始时的样子",
    },
    {
      key: "knowledge",
      label: "本章知情边界（按需）",
      text: context.knowledgeText,
      note: missing(
        context.knowledgeText,
        input.knowledge?.records ?? [],
        "知情台账为空（记账还没输出过【知情边界】）",
        "本章没提到已登记的人，整节省略",
      ),
    },
    {
      key: "retired",
      label: "已退场人物（负向）",
      text: context.retiredText,
      note: input.retiredCharacters.length === 0 && "实体词表无「已死亡且死亡章早于本章」的人物",
    },
  ];
}

/** Nothing to say of a text that is there; else whether there was nothing to choose from, or nothing that fits. */
function missing(text: string, source: readonly unknown[], empty: string, unfit: string): string | undefined {
  if (source.length === 0) return empty;
  return isBlank(text) ? unfit : undefined;
}

function settingRows({ persona, canonTrigger }: ChapterContextInput, context: ChapterContext): Row[] {
  const { roster } = parseFandomArchive(persona.fandom ?? "");
  const triggerNote = (text: string, isSplit: boolean, notes: { off: string; unsplit: string; none: string }) => {
    if (!canonTrigger) return notes.off;
    return isSplit ? isBlank(text) && notes.none : notes.unsplit;
  };
  const sectionNote = (text: string, title: string) =>
    !hasFandomArchive(persona.fandom ?? "") ? "非同人项目或档案为空" : isBlank(text) && `档案无「${title}」小节`;
  return [
    {
      key: "canon",
      label: "本章登场人物设定（按需）",
      text: context.canonTriggeredText,
      note: triggerNote(context.canonTriggeredText, characterDocument(persona.characters).cards.length > 0, {
        off: "按需注入开关关闭，人物设定全量在 system",
        unsplit: "characters.md 未按 ## 分卡，按需注入降级关闭",
        none: "本章未触发人物卡",
      }),
    },
    {
      key: "worldTrigger",
      label: "本章相关世界观设定（按需）",
      text: context.worldTriggeredText,
      note: triggerNote(context.worldTriggeredText, splitDocCards(persona.world).cards.length > 0, {
        off: "按需注入开关关闭，世界观设定全量在 system",
        unsplit: "world.md 未按 ## 分节，按需注入降级关闭",
        none: "本章未触发世界观小节",
      }),
    },
    {
      key: "fandomRoster",
      label: "本章登场原作人物（迷你卡）",
      text: context.fandomRosterText,
      note: isBlank(roster)
        ? "非同人项目或名单为空"
        : triggerNote(context.fandomRosterText, true, {
            off: "按需注入开关关闭，名单全量在 system",
            unsplit: "",
            none: "本章未点名原作人物",
          }),
    },
    {
      key: "fandomRedline",
      label: "原作红线（贴底）",
      text: context.fandomRedlineText,
      note: sectionNote(context.fandomRedlineText, "原作红线"),
    },
    {
      key: "fandomDeviation",
      label: "改编说明（贴底）",
      text: context.fandomDeviationText,
      note: sectionNote(context.fandomDeviationText, "改编说明"),
    },
  ];
}

function wishRows({ mode, continuationTail = "", inspiration = "", cliches }: ChapterContextInput): Row[] {
  const isContinued = mode === "continue";
  return [
    {
      key: "continuationTail",
      label: "本章已有正文结尾",
      text: isContinued ? continuationTail : "",
      note: isContinued ? isBlank(continuationTail) && "无已有正文" : "非续写模式",
    },
    {
      key: "inspiration",
      label: "作者灵感",
      text: isContinued ? "" : inspiration,
      note: isContinued ? "续写模式不注入灵感" : isBlank(inspiration) && "本次未填写",
    },
    {
      key: "cliches",
      label: "禁用词表",
      text: renderClicheSection(cliches),
      note: cliches.length === 0 && "未配置",
    },
  ];
}

/** Whether a chapter before this one is told neither whole nor with its volume. */
function lacksRecaps({ chapter, outline, recentChapters, recapEntries }: ChapterContextInput, context: ChapterContext) {
  const whole = recentChapters.slice(0, context.includedRecentChapters).map(({ index }) => index);
  const summarized = context.volumeSummaryVolumes.flatMap((number) => outline.volumes[number - 1]?.chapters ?? []);
  const told = new Set([...whole, ...summarized.map(({ index }) => index)]);
  return recapEntries.some(({ index }) => index < chapter.index && !told.has(index));
}

function dynamicRows(input: ChapterContextInput, context: ChapterContext): Row[] {
  const { recapChapters, volumeSummaryVolumes: volumes, includedRecentChapters: chapters } = context;
  const volumeNote = () => {
    if (!input.volumeSummaries || !input.writtenChapters) return "未启用";
    return volumes.length > 0 ? `第 ${volumes.join("、")} 卷` : "无可用摘要（未生成或已过期）";
  };
  const recapNote = () => {
    const [first, last] = [recapChapters[0], recapChapters.at(-1)];
    if (first === undefined) {
      if (input.recapEntries.length === 0) return "未生成";
      return lacksRecaps(input, context) ? "预算不足，本次未注入" : "没有需要另作提要的前文";
    }
    return `覆盖第 ${first === last ? first : `${first}–${last}`} 章，共 ${recapChapters.length} 条`;
  };
  const expectationNote = () => {
    if (input.expectationEntries.length === 0) return "期待线开关关闭或台账为空";
    const lines = splitLines(context.expectationText).filter((line) => line.startsWith("- ")).length;
    return lines > 0 ? `${lines} 条` : "无开放期待或预算不足";
  };
  const recentNote = () => {
    if (chapters > 0) return `最近 ${chapters} 章`;
    return input.recentChapters.length === 0 ? "尚无已写前文章节" : "预算不足，未纳入";
  };
  return [
    { key: "volumeSummary", label: "卷摘要", text: context.volumeSummaryText, note: volumeNote() },
    { key: "recap", label: "前情提要", text: context.recapText, note: recapNote() },
    {
      key: "foreshadowOpen",
      label: "未回收伏笔提醒",
      text: context.foreshadowOpenText,
      note: missing(context.foreshadowOpenText, input.foreshadowEntries, "伏笔台账为空", "无未回收项或预算不足"),
    },
    { key: "expectations", label: "本章可以还的账", text: context.expectationText, note: expectationNote() },
    { key: "recent", label: "前文节选", text: context.injected.recentText, note: recentNote() },
  ];
}

function describePremisePart({ genre, directives }: Premise): string {
  const parsed = parseDirectives(directives);
  const profile = resolveChapterProfile(genre, parsed.relationship ?? detectNoCp(genre));
  const rules = splitLines(composeChapterRules(genre, { directives: parsed })).filter((line) => line.startsWith("- "));
  return `无单独原文｜透镜 ${profile.label}（${profile.id}）｜卖点 ${sellingPointHeading(genre)}｜章级规则 ${rules.length} 条`;
}

const DIRECTIVE_WORDS: { [Field in keyof Directives]-?: { label: string; values: Record<string, string> } } = {
  pacing: { label: "平台节奏", values: { fanqie: "番茄", qidian: "起点" } },
  relationship: { label: "关系线", values: { "no-cp": "无CP", cp: "有CP" } },
  tone: { label: "明暗", values: { dark: "偏暗", bright: "偏亮" } },
};

function renderWritingDirectivesPart({ directives }: Premise): { text: string; note: string } {
  const raw = directives.trim();
  const parsed = parseDirectives(raw);
  const lines = Object.entries(DIRECTIVE_WORDS).flatMap(([field, { label, values }]) => {
    const value = parsed[field as keyof Directives];
    return value ? [`${label}：${values[value]}`] : [];
  });
  if (lines.length > 0) return { text: lines.join("\n"), note: "来自 premise.md 的 ## 写作口径" };
  return { text: "", note: raw ? `原文未解析出可识别口径：${raw}` : "未设置（平台/关系线/明暗都为空）" };
}

/** Adds the tips that followed the request. */
export function traceCraftTips(snapshot: ContextSnapshot, { section, picked }: TipSection): ContextSnapshot {
  const hasMaterials = picked.some(({ id }) => id.startsWith(MATERIAL_TIP_PREFIX));
  const part: SnapshotPart = {
    key: "craftTips",
    label: hasMaterials ? "写作技巧与素材" : "写作技巧",
    layer: "dynamic",
    tokens: estimateTokens(section),
    injected: section !== "",
    note:
      picked.length > 0
        ? `${picked.length} 条：${picked.map(({ title }) => title).join("、")}`
        : "未命中触发词，或已在技巧库面板关闭",
    text: section,
  };
  return { ...snapshot, parts: [...snapshot.parts, part] };
}
