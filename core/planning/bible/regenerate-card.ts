/** A new version of one character card, chosen among several. */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { showAsSaved } from "../../ai/candidates/changed-panel.ts";
import { runCandidates } from "../../ai/candidates/run-candidates.ts";
import { normalizeInspiration, withProject } from "../../ai/command-kit.ts";
import { reviewChanges } from "../../ai/generation/review-changes.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { keepUnusedReply, rejectToRawFile } from "../../ai/task-reports.ts";
import { buildCharacterCardPrompt } from "../../craft/prompts/story-bible.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import { castEntryNames, castOverviewBody, parseCastOverview } from "../../project/bible/cast-overview.ts";
import { characterCardBlock, characterCardTitles } from "../../project/bible/character-cards.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import { type Keeps, keepNone } from "../../project/canon/rest-question.ts";
import { afterFirstLine } from "../../text/markdown-sections.ts";
import { CARD_MAX_TOKENS, castEntryOf, putCard, strangersIn, takeCardBody } from "./card-writing.ts";
import type { BibleArgs } from "./generate-characters.ts";
import { readWrittenStory } from "./written-story.ts";

export async function regenerateCharacterCard(
  ctx: ProjectContext,
  openCandidates: CandidatePanelFactory,
  { inspiration }: BibleArgs = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    const { interaction, notify } = ctx.adapter;
    const current = await readTextForUpdate(project.fs, docPath(project, "characters"));
    const names = characterCardTitles(current);
    if (names.length === 0) {
      notify.warn("还没有人物卡，请先「生成人物设定」。");
      return;
    }
    const name = names.length > 1 ? await interaction.pick(names, "选择要重生成的人物卡") : names[0];
    if (name === undefined) return;
    const wish = await interaction.input(
      `重生成「${name}」的要求（可留空，直接重 roll 一版）`,
      "",
      "例如：把他的动机改成复仇，与女主改成旧识",
    );
    if (wish === undefined) return;
    const instruction = wish.trim() || normalizeInspiration(inspiration);
    await rewriteCard(ctx, project, openCandidates, { current, name, instruction });
  });
}

async function rewriteCard(
  ctx: ProjectContext,
  project: Project,
  openCandidates: CandidatePanelFactory,
  { current, name, instruction }: { current: string; name: string; instruction: string | undefined },
): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const { premise, world, fandom, meta } = project;
  const entry = castEntryOf(current, name);
  const roster = parseCastOverview(current);
  const existingCard = characterCardBlock(current, name) ?? "";
  const pack = await usableDevPack(ctx, project);
  const label = `重生成人物卡 · ${name}`;
  const bodyOf = (reply: string, card = existingCard, keepsRest?: Keeps<ShorterText>) =>
    takeCardBody(reply, { ...entry, name }, { roster, current: card, keepsRest });
  /** By what the panel shows of them: they may say that the rest of the card stays. */
  const replies = new Map<string, string>();
  const asSaved = (reply: string) => {
    const body = bodyOf(reply);
    const shown = body ? `## ${name}\n\n${body}` : reply;
    replies.set(shown, reply);
    return shown;
  };
  await runCandidates(ctx, showAsSaved(openCandidates, asSaved), {
    ...buildCharacterCardPrompt({
      title: meta.title,
      premise,
      world,
      fandom,
      devPackBible: pack?.bible,
      rosterText: castOverviewBody(current),
      entry: { ...entry, name },
      existingCard,
      writtenStory: (await readWrittenStory(project))(castEntryNames({ ...entry, name })),
      instruction,
    }),
    label,
    original: existingCard,
    maxTokens: CARD_MAX_TOKENS,
    save: async ({ text, truncated }) => {
      const keepAside = async (messageFor: (path: string) => string) => {
        await rejectToRawFile(ctx, project, "characters-cards", text, messageFor, label);
        return "aside" as const;
      };
      const reply = replies.get(text) ?? text;
      const chosenBody = bodyOf(reply);
      if (!chosenBody) {
        return keepAside(
          (path) => `采用的候选稿里没有「## ${name}」人物卡（模型可能写错了名字），未写入；原样保存到 ${path}。`,
        );
      }
      if (truncated) {
        const choices = ["仍要采用", "放弃"] as const;
        const question = "输出达到单次上限被截断，这张人物卡可能不完整。";
        const answer = await interaction.confirm(question, choices, { level: "warn", modal: true });
        if (answer !== "仍要采用") {
          return keepAside((path) => `已放弃写入；截断的人物卡原样保存到 ${path}，人物设定未变。`);
        }
      }
      const merge = (document: string, keepsRest: Keeps<ShorterText>) => {
        const card = characterCardBlock(document, name) ?? "";
        const body = bodyOf(reply, card, keepsRest) ?? chosenBody;
        return body === afterFirstLine(card).trim() ? document : putCard(document, name, body);
      };
      // Without a wish he wants another card, whatever it holds.
      const keepsRest = instruction ? undefined : keepNone;
      const chosen = { original: current, isChosen: true, reply: { text, copy: label }, keepsRest } as const;
      const review = { kind: "characters", label, canRegenerate: false, ...chosen } as const;
      const answer = await reviewChanges(ctx, project, review, merge);
      if (answer === "unused") {
        await keepUnusedReply(ctx, project, "characters-cards", reply, `人物卡「${name}」`);
        return "aside";
      }
      if (answer !== "accept") {
        return keepAside((path) => `已放弃写入；本次生成的人物卡原样保存到 ${path}，人物设定未变。`);
      }
      notifyProjectChanged();
      const strangers =
        roster.length > 0 ? strangersIn(characterCardBlock(project.rawDocs.characters, name) ?? "", roster) : [];
      if (strangers.length === 0) notify.info(`人物卡「${name}」已更新。`);
      else {
        notify.warn(
          `人物卡「${name}」已更新；注意关系行里有与清单不一致的称呼：${strangers.join("、")}——关系图谱会出现额外节点，可用「AI 修改」统一称呼。`,
        );
      }
      return true;
    },
  });
}
