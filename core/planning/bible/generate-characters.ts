/** Writes the cast of a book: first the list of its people, then a card for each of them. */
import type { Project } from "../../../src/platform/book/project.ts";
import { docPath } from "../../../src/platform/book/project-docs.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { normalizeInspiration, requireFilledPremise, requireWorld, withProject } from "../../ai/command-kit.ts";
import { runExtractionFlow } from "../../ai/generation/document-generation.ts";
import { buildCharacterRosterPrompt } from "../../craft/prompts/story-bible.ts";
import { usableDevPack } from "../../market/development-pack.ts";
import { CAST_FOLDING } from "../../project/bible/cast-lines.ts";
import {
  CAST_OVERVIEW_HEADING,
  type CastEntry,
  formatCastEntry,
  headingMatchesCastEntry,
  parseCastEntry,
  parseCastOverview,
  replaceCastOverview,
} from "../../project/bible/cast-overview.ts";
import { withoutEmptyForm } from "../../project/bible/new-book-documents.ts";
import { withFieldsBelowNames } from "../../project/bible/person-lines.ts";
import { withoutAliasLabel } from "../../project/bible/person-names.ts";
import { LIST_MARKER_RE } from "../../text/field-lines.ts";
import { replyLines } from "../../text/generated-document.ts";
import { withPlainMarks } from "../../text/list-marks.ts";
import { headingLevel, titleOf } from "../../text/reply-headings.ts";
import { type TableCell, withoutTables } from "../../text/reply-tables.ts";
import { generateCharacterCards } from "./character-cards-run.ts";
import { readWrittenStory } from "./written-story.ts";

const ROSTER_MAX_TOKENS = 4096;

export interface BibleArgs {
  /** What the author wants of this one request. */
  inspiration?: string | undefined;
}

/** "full" writes the list and every card anew, "fill" only the cards that are missing. */
type CastMode = "full" | "fill";

export async function generateCharacters(ctx: ProjectContext, { inspiration }: BibleArgs = {}): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await mayWriteCast(ctx, project, "生成人物设定"))) return;
    const mode = parseCastOverview(project.characters).length > 0 ? await askMode(ctx) : "full";
    if (mode) await writeCast(ctx, project, mode, normalizeInspiration(inspiration));
  });
}

export async function generateMissingCharacterCards(
  ctx: ProjectContext,
  { inspiration }: BibleArgs = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    if (!(await mayWriteCast(ctx, project, "生成人物卡"))) return;
    await writeCast(ctx, project, "fill", normalizeInspiration(inspiration));
  });
}

async function mayWriteCast(ctx: ProjectContext, project: Project, action: string): Promise<boolean> {
  return (await requireFilledPremise(ctx, project, action)) && (await requireWorld(ctx, project, action));
}

async function askMode(ctx: ProjectContext): Promise<CastMode | undefined> {
  const answer = await ctx.adapter.interaction.confirm(
    "人物清单已存在。可以只为还没有人物卡的人物补卡（清单与你手改的定位都保留），也可以连清单带卡全部重新生成（会覆盖你在「管理总览」里手改的清单，已有人物卡按清单重写）。",
    ["补齐缺失的人物卡", "全部重新生成", "取消"],
    { modal: true },
  );
  if (answer === "补齐缺失的人物卡") return "fill";
  return answer === "全部重新生成" ? "full" : undefined;
}

async function writeCast(
  ctx: ProjectContext,
  project: Project,
  mode: CastMode,
  inspiration: string | undefined,
): Promise<void> {
  let answer: "regenerate" | undefined;
  do {
    const pack = await usableDevPack(ctx, project);
    if (mode === "full" && !(await writeRoster(ctx, project, pack?.bible, inspiration))) return;
    answer = await generateCharacterCards(ctx, project, { mode, inspiration, devPackBible: pack?.bible });
  } while (answer === "regenerate");
}

async function writeRoster(
  ctx: ProjectContext,
  project: Project,
  devPackBible: string | undefined,
  inspiration: string | undefined,
): Promise<boolean> {
  const current = await readTextForUpdate(project.fs, docPath(project, "characters"));
  const { premise, world, fandom, meta } = project;
  const writtenStory = (await readWrittenStory(project))();
  return runExtractionFlow(ctx, project, {
    kind: "characters",
    label: "生成人物清单",
    rawName: "characters-roster",
    current,
    buildPrompt: () =>
      buildCharacterRosterPrompt({
        title: meta.title,
        premise,
        world,
        fandom,
        devPackBible,
        writtenStory,
        inspiration,
      }),
    normalize: (reply, now) => replaceCastOverview(withoutEmptyForm(now), rosterLines(reply)),
    maxTokens: ROSTER_MAX_TOKENS,
    gate: {
      validate: () => [],
      isEmpty: (text) => parseCastOverview(text).length === 0,
      emptyReason: "没有解析出任何人物",
      message: (reason, path) => `生成的人物清单不合规（${reason}），原始输出已存为 ${path}，人物设定未更新。`,
      rawOriginal: true,
    },
    successMessage: "人物清单已生成，开始逐个人物生成设定卡。",
  });
}

/** "| 林舟 | 守祠人的儿子 | 主角 |": the weight stands at the end. */
function castLine([name, ...cells]: readonly TableCell[]): string[] {
  const tier = cells.find(
    ({ label, value }) => /定位|戏份|重要|层级|类型/.test(label) || /^(?:主角|.{0,4}配角|反派)$/.test(value),
  );
  const blurb = cells.flatMap((cell) => (cell === tier ? [] : cell.value)).join("；");
  return name ? [`- ${name.value}：${blurb}${tier ? `（${tier.value}）` : ""}`] : [];
}

/** The people alone, a line each, whatever the model said around them and however it marked the list. */
export function rosterLines(reply: string): string {
  const lines = replyLines(withFieldsBelowNames(withoutTables(withPlainMarks(reply), castLine)), CAST_FOLDING).map(
    (line) => line.trim(),
  );
  const listed = listedPeople(lines);
  return (listed.length > 0 ? listed : lines.flatMap(personIn)).map(formatCastEntry).join("\n");
}

/** Those of the overview, behind which the model may have gone on with their cards. */
function listedPeople(lines: readonly string[]): CastEntry[] {
  const start = lines.findIndex((line) => headingLevel(line) > 0 && titleOf(line).startsWith(CAST_OVERVIEW_HEADING));
  const level = headingLevel(lines[start] ?? "");
  const people: CastEntry[] = [];
  for (const line of lines.slice(start + 1)) {
    const own = headingLevel(line);
    const isCard = own > 0 && people.some((person) => headingMatchesCastEntry(titleOf(line), person));
    if (isCard || (own > 0 && own <= level)) break;
    people.push(...personIn(line));
  }
  return people;
}

function personIn(line: string): CastEntry[] {
  const marker = LIST_MARKER_RE.exec(line)?.[0];
  const person = marker && parseCastEntry(`- ${line.slice(marker.length)}`);
  if (!person) return [];
  // A card is looked for under the alias alone: 林青（化名：阿青） is 林青（阿青）.
  const name = person.name.replace(/(?<=[（(])[^（()）]+(?=[）)])/g, withoutAliasLabel);
  // "林舟（主角）：守夜人的徒弟": nobody is called so.
  const [, bare = name, tier = ""] = /^(.+?)\s?[（(](主角|重要配角|配角)[）)]$/.exec(name) ?? [];
  return [{ ...person, name: bare, tier: person.tier || tier }];
}
