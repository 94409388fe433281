/** What a task needs of the book before it may start. Each check answers true, or tells the author what is missing. */
import type { Project } from "../../src/platform/book/project.ts";
import { readProjectDoc, takeOver } from "../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import { CHARACTERS_FILE, type DocKind, SYNOPSIS_FILE, WORLD_FILE } from "../../src/platform/project-layout.ts";
import { parseCastOverview } from "../project/bible/cast-overview.ts";
import { characterCardTitles } from "../project/bible/character-cards.ts";
import { parseFandomArchive } from "../project/bible/fandom-archive.ts";
import { hasRealContent } from "../project/bible/new-book-documents.ts";
import { isPremiseFilled } from "../project/bible/premise.ts";
import { hasSynopsisMainline, parseSynopsis } from "../project/bible/storyline.ts";
import { isPlaceholderOutline } from "../project/outline/outline-model.ts";
import { runEscapeHatch } from "./command-lock.ts";
import {
  candidatePanelFactory,
  openStudioDoc,
  type PrerequisiteGenerators,
  prerequisiteGenerators,
} from "./host-registry.ts";

interface Prerequisite {
  kind: Exclude<keyof PrerequisiteGenerators, "outline">;
  file: string;
  label: string;
  generateLabel: string;
  isMissing(project: Project): boolean;
}

/** In the order in which they build on each other. */
const PREREQUISITES: readonly Prerequisite[] = [
  {
    kind: "world",
    file: WORLD_FILE,
    label: "世界观设定（world.md）",
    generateLabel: "现在生成世界观",
    isMissing: ({ world }) => !hasRealContent(world),
  },
  {
    kind: "characters",
    file: CHARACTERS_FILE,
    label: "人物设定（characters.md）",
    generateLabel: "现在生成人物",
    // A list of names alone does not tell a model who these people are.
    isMissing: ({ characters }) =>
      parseCastOverview(characters).length > 0
        ? characterCardTitles(characters).length === 0
        : !hasRealContent(characters),
  },
  {
    kind: "synopsis",
    file: SYNOPSIS_FILE,
    label: "故事主线（synopsis.md）",
    generateLabel: "现在生成故事主线",
    isMissing: ({ synopsis }) => !hasMainline(synopsis),
  },
];

function hasMainline(synopsis: string): boolean {
  return hasSynopsisMainline(parseSynopsis(synopsis));
}

function describeMissing([first, ...others]: [Prerequisite, ...Prerequisite[]], action: string): string {
  if (others.length > 0) {
    const labels = [first, ...others].map(({ label }) => label).join("、");
    return `还差 ${others.length + 1} 项才能${action}：${labels}。先补第一项「${first.label}」（手写或生成均可），之后会接着提示下一项。`;
  }
  return first.kind === "synopsis"
    ? `请先生成${first.label}，再${action}。大纲的卷规划与章节排布都从故事主线取材。`
    : `请先准备好${first.label}（手写或生成均可），再${action}。`;
}

async function confirmPrerequisites(
  ctx: ProjectContext,
  project: Project,
  action: string,
  upTo: Prerequisite["kind"],
): Promise<boolean> {
  const needed = PREREQUISITES.slice(0, PREREQUISITES.findIndex(({ kind }) => kind === upTo) + 1);
  const [first, ...others] = needed.filter(({ isMissing }) => isMissing(project));
  if (!first) return true;
  const open = `打开 ${first.file}`;
  const message = describeMissing([first, ...others], action);
  const choices = [open, first.generateLabel];
  const answer = await ctx.adapter.interaction.confirm(message, choices, { level: "warn", modal: true });
  const generate = prerequisiteGenerators()?.[first.kind];
  if (answer === open) openStudioDoc(first.kind);
  else if (answer && generate) await runEscapeHatch(ctx, () => generate(ctx));
  return false;
}

export function requireWorld(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  return confirmPrerequisites(ctx, project, action, "world");
}

export function requireCharacters(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  return confirmPrerequisites(ctx, project, action, "characters");
}

export async function requireSynopsis(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  if (!hasMainline(project.synopsis)) {
    // The author may have written it elsewhere since the book was loaded.
    const stored = await readProjectDoc(project, "synopsis");
    if (hasMainline(stored)) takeOver(project, "synopsis", stored);
  }
  return confirmPrerequisites(ctx, project, action, "synopsis");
}

export async function requireRealOutline(ctx: ProjectContext, project: Project): Promise<boolean> {
  if (!isPlaceholderOutline(project.outline)) return true;
  const message = "当前大纲还是占位内容。请先生成大纲，否则 AI 会把占位提示语当成情节梗概来写。";
  const answer = await ctx.adapter.interaction.confirm(message, ["现在生成大纲"], { level: "warn", modal: true });
  const generate = prerequisiteGenerators()?.outline;
  const openCandidates = candidatePanelFactory();
  if (answer && generate && openCandidates) await runEscapeHatch(ctx, () => generate(ctx, openCandidates));
  return false;
}

/** Explains why the task can't start and offers the document in which the answer belongs. */
async function sendToDocument(ctx: ProjectContext, message: string, kind: DocKind, modal: boolean): Promise<false> {
  const answer = await ctx.adapter.interaction.confirm(message, [`打开 ${kind}.md`], { level: "warn", modal });
  if (answer) openStudioDoc(kind);
  return false;
}

export async function requireFandomSource(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  if (parseFandomArchive(project.fandom).source.trim()) return true;
  const message = `请先在工作台「原作档案」页填写原著名称（fandom.md），再${action}。AI 将依据原著名起草原作人物名单与关键设定，确认前可自由增删改。`;
  return sendToDocument(ctx, message, "fandom", true);
}

export async function requireFilledPremise(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  if (isPremiseFilled(project.premise)) return true;
  return sendToDocument(ctx, `请先在 premise.md 中填写创作要求，再${action}。`, "premise", false);
}
