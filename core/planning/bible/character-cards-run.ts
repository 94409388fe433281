/**
 * Writes a card for each person of the cast, one request after the other. That takes a quarter of an hour for forty
 * people: what is finished is kept beside the book until it stands in the document, and whatever the author saves in that
 * time stays.
 */
import {
  dropPendingArchive,
  leavePendingArchive,
  readUndecidedText,
  writePendingArchive,
} from "../../../src/platform/book/ai-output-files.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { reviewDocument } from "../../ai/generation/document-generation.ts";
import type { GenerationRequest, OneShotResult } from "../../ai/generation/generation-types.ts";
import { generateOnlyOneShot } from "../../ai/generation/one-shot.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { rejectToRawFile, reportGenerateOnlyFailure } from "../../ai/task-reports.ts";
import { buildCharacterCardPrompt } from "../../craft/prompts/story-bible.ts";
import {
  type CastEntry,
  castEntryNames,
  castOverviewBody,
  parseCastOverview,
} from "../../project/bible/cast-overview.ts";
import {
  cardsWithoutEntry,
  characterCardBlock,
  collectRelationLines,
  entriesWithoutCard,
  removeCharacterCards,
} from "../../project/bible/character-cards.ts";
import { fandomSettingsMentioning } from "../../project/bible/fandom-entries.ts";
import { fandomRosterBlock } from "../../project/bible/fandom-roster.ts";
import { afterFirstLine } from "../../text/markdown-sections.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { CARD_MAX_TOKENS, cardHeadingOf, putCard, strangersIn, takeCardBody } from "./card-writing.ts";
import { readWrittenStory } from "./written-story.ts";

/** Title of the comparison; names the copy of the cards that are not in the document yet. */
const LABEL = "人物设定";
/** Each card would get the relations of all others, people squared. */
const RELATIONS_MAX_TOKENS = 2000;

interface CardsOptions {
  mode: "full" | "fill";
  inspiration: string | undefined;
  devPackBible: string | undefined;
}

interface WrittenCards {
  /** By heading. */
  cards: Map<string, string>;
  failed: string[];
  /** "林青（阿猛）": whose relations name somebody under a name that the cast doesn't have. */
  strangers: string[];
  cancelled: boolean;
  /** Every further request would fail for the same reason. */
  stopped?: Extract<OneShotResult, { ok: false }>;
}

/** "regenerate" when the author wants all of them once more. */
export async function generateCharacterCards(
  ctx: ProjectContext,
  project: Project,
  options: CardsOptions,
): Promise<"regenerate" | undefined> {
  const { interaction, notify } = ctx.adapter;
  const current = await readTextForUpdate(project.fs, docPath(project, "characters"));
  const roster = parseCastOverview(current);
  if (roster.length === 0) {
    notify.warn("人物清单为空，无法生成人物卡（可先手动在「人物总览」小节列名单）。");
    return undefined;
  }
  const entries = options.mode === "full" ? roster : entriesWithoutCard(current, roster);
  if (entries.length === 0) {
    notify.info("所有人物卡都已生成，没有需要补齐的。");
    return undefined;
  }

  const undecided = options.mode === "fill" ? await undecidedCards(ctx, entries) : new Map<string, string>();
  if (undecided.size > 0) {
    notify.info(`上次写好的 ${undecided.size} 张人物卡还没写进人物设定，先用这几张；想重写就点「重新生成」。`);
  }
  const left = entries.filter(({ name }) => !undecided.has(name));
  const written = await writeCards(ctx, project, putCards(current, undecided), roster, left, options);
  const { failed, cancelled, stopped } = written;
  const cards = new Map([...undecided, ...written.cards]);
  const withCards = (text: string) => putCards(text, cards);
  const proposed = withCards(current);
  if (proposed === current) {
    if (stopped) reportGenerateOnlyFailure(ctx, stopped);
    else if (cancelled) notify.warn("已取消，人物设定未变。");
    else notify.warn(`人物卡全部生成失败（${failed.join("、")}），人物设定未变。`);
    await dropPendingArchive(ctx, LABEL);
    return undefined;
  }

  const keepAside = (why: string) =>
    rejectToRawFile(ctx, project, "characters-cards", proposed, (path) => `${why}${path}，人物设定未变。`, LABEL);
  const refused = cancelled
    ? "已取消且放弃写入；已生成的部分人物卡原样保存到 "
    : "已放弃写入；本次生成的人物卡原样保存到 ";
  const comparison = { label: LABEL, baseline: current, modified: proposed, holdArchiveOnAccept: true };
  const choice = await interaction.diffConfirm(comparison);
  if (choice === "regenerate") return "regenerate";
  const leftOver = choice === "accept" ? await askForLeftovers(ctx, proposed, roster) : undefined;
  if (!leftOver) {
    await keepAside(refused);
    return undefined;
  }

  const review = { kind: "characters", label: LABEL, original: current, isSeen: true, canRegenerate: false } as const;
  const answer = await reviewDocument(ctx, project, review, (text) => removeCharacterCards(withCards(text), leftOver));
  if (answer !== "accept") {
    await keepAside(refused);
    return undefined;
  }
  await dropPendingArchive(ctx, LABEL);
  notifyProjectChanged();
  report(ctx, { ...written, cards }, leftOver);
  return undefined;
}

/** By name: those that are paid for, and that the page closed on before they stood in the document. */
async function undecidedCards(ctx: ProjectContext, entries: readonly CastEntry[]): Promise<Map<string, string>> {
  const text = await readUndecidedText(ctx, LABEL);
  const cards = entries.map(({ name }) => [name, afterFirstLine(characterCardBlock(text, name) ?? "")] as const);
  return new Map(cards.filter(([, body]) => body));
}

function putCards(text: string, cards: ReadonlyMap<string, string>): string {
  return [...cards].reduce((doc, [heading, body]) => putCard(doc, heading, body), text);
}

async function writeCards(
  ctx: ProjectContext,
  project: Project,
  current: string,
  roster: readonly CastEntry[],
  entries: readonly CastEntry[],
  { inspiration, devPackBible }: CardsOptions,
): Promise<WrittenCards> {
  const { premise, world, fandom, meta } = project;
  const rosterText = castOverviewBody(current);
  const written: WrittenCards = { cards: new Map(), failed: [], strangers: [], cancelled: false };
  const storyOf = await readWrittenStory(project);
  let working = current;

  const progress = { title: "生成人物卡", cancellable: true };
  await ctx.adapter.interaction.withProgress(progress, async (card, signal) => {
    for (const [at, entry] of entries.entries()) {
      if (signal.aborted) {
        written.cancelled = true;
        return;
      }
      const { name } = entry;
      card.report(`第 ${at + 1}/${entries.length} 人：${name}`);
      const heading = cardHeadingOf(working, entry, roster);
      const prompt = buildCharacterCardPrompt({
        title: meta.title,
        premise,
        world,
        fandom,
        devPackBible,
        rosterText,
        entry,
        relationLines: relationsFor(entry, collectRelationLines(working, heading)),
        fandomEntry: fandomRosterBlock(fandom, name) ?? undefined,
        fandomSettings: fandomSettingsMentioning(fandom, name),
        existingCard: characterCardBlock(working, heading) ?? undefined,
        writtenStory: storyOf(castEntryNames(entry)),
        instruction: inspiration,
      });
      const request: Omit<GenerationRequest, "baseline" | "merge"> = {
        ...prompt,
        label: `生成人物卡 · ${name}`,
        tier: "planning",
        temperature: getSettings(ctx).temperaturePlanning,
        maxTokens: CARD_MAX_TOKENS,
        autoContinue: true,
      };
      const first = await generateOnlyOneShot(ctx, request, signal, false);
      if (!first.ok && first.error.kind === "aborted") {
        written.cancelled = true;
        return;
      }
      if (!first.ok && first.error.kind === "auth") {
        written.stopped = first;
        written.failed.push(...entries.slice(at).map((left) => left.name));
        return;
      }
      let body = bodyOf(first, entry, roster);
      if (!body) {
        // One that broke off has left its copy already.
        if (first.ok) await leavePendingArchive(ctx, request.label, first.text);
        written.failed.push(name);
        continue;
      }
      let strangers = strangersIn(body, roster);
      if (strangers.length > 0) {
        const user = `${request.user}\n\n上次输出的关系行里有清单外或称呼不一致的人名：${strangers.join("、")}。「与其他人的关系」里的人名必须与全书人物清单逐字一致（用清单里的写法），请重写这张卡。`;
        const second = bodyOf(await generateOnlyOneShot(ctx, { ...request, user }, signal, false), entry, roster);
        if (second) {
          body = second;
          strangers = strangersIn(body, roster);
        }
      }
      if (strangers.length > 0) written.strangers.push(`${name}（${strangers.join("、")}）`);
      written.cards.set(heading, body);
      working = putCard(working, heading, body);
      // The phone ends the page whenever it likes, and each card is paid for.
      await writePendingArchive(ctx, LABEL, working);
    }
  });
  return written;
}

/** Nothing of a card that is cut off or not there. */
function bodyOf(reply: OneShotResult, entry: CastEntry, roster: readonly CastEntry[]): string | undefined {
  return reply.ok && !reply.truncated ? takeCardBody(reply.text, entry, { roster }) : undefined;
}

/** Those that name the person first. */
function relationsFor(entry: CastEntry, lines: readonly string[]): string[] {
  const names = castEntryNames(entry);
  const isHis = (line: string) => names.some((name) => line.includes(name));
  const ordered = [...lines.filter(isHis), ...lines.filter((line) => !isHis(line))];
  return takeWithinBudget(ordered, RELATIONS_MAX_TOKENS, estimateTokens);
}

/** Headings of the cards that go, those of an older cast; nothing when the author calls the writing off. */
async function askForLeftovers(
  ctx: ProjectContext,
  text: string,
  roster: readonly CastEntry[],
): Promise<string[] | undefined> {
  const leftOver = cardsWithoutEntry(text, roster);
  if (leftOver.length === 0) return [];
  const answer = await ctx.adapter.interaction.confirm(
    `检测到 ${leftOver.length} 张人物卡不在人物清单里（可能是旧名单的残留）：${leftOver.join("、")}。写入时如何处理？`,
    ["移除后写入", "保留全部写入", "取消"],
    { modal: true },
  );
  if (answer === "移除后写入") return leftOver;
  return answer === "保留全部写入" ? [] : undefined;
}

function report(ctx: ProjectContext, written: WrittenCards, removed: readonly string[]): void {
  const { notify } = ctx.adapter;
  const { cards, failed, strangers, cancelled, stopped } = written;
  if (removed.length > 0) notify.info(`已移除不在人物清单里的残留卡：${removed.join("、")}。`);
  if (strangers.length > 0) {
    notify.warn(
      `以下人物的关系行有与清单不一致的称呼：${strangers.join("；")}——关系图谱会出现额外节点，可用「AI 修改」统一称呼。`,
    );
  }
  if (stopped) reportGenerateOnlyFailure(ctx, stopped);
  if (failed.length > 0) {
    notify.warn(
      `已写入 ${cards.size} 张人物卡；${failed.join("、")} 生成失败——再次执行「生成人物设定」选「补齐缺失的人物卡」可只补这些。`,
    );
  } else if (cancelled) notify.info(`已取消，先生成的 ${cards.size} 张人物卡已写入。`);
  else notify.info(`人物设定已更新（${cards.size} 张人物卡）。`);
}
