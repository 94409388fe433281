/** Requests that write the story bible, each from the parts of it that are there already. */

import type { CastEntry } from "../../project/bible/cast-overview.ts";
import { fandomRosterNames } from "../../project/bible/fandom-roster.ts";
import { DEFAULT_WORLD_SECTIONS } from "../../project/bible/new-book-documents.ts";
import { DEFAULT_PLANNED_TOTAL, type Premise } from "../../project/bible/premise.ts";
import { characterCardNames } from "../../project/bible/setting-cards.ts";
import { SYNOPSIS_SECTIONS } from "../../project/bible/storyline.ts";
import { chapterProfileOf, isRealisticSetting } from "../genre/genre-matching.ts";
import type { Prompt } from "../prompt.ts";
import {
  CHARACTER_CARD_ROLE,
  CHARACTERS_ROSTER_ROLE,
  STORYLINE_SIZES,
  type StorylineSize,
  SYNOPSIS_ROLE,
} from "./bible-roles.ts";
import { buildSystem, type CanonSection } from "./system-prompt.ts";
import {
  developmentPackSection,
  inspirationSection,
  plotIntelSection,
  premiseFieldLines,
  section,
} from "./user-sections.ts";
import { buildWorldRole, WORLD_ROLE_LINES } from "./world-role.ts";

interface BibleRequest {
  title: string;
  premise: Premise;
  /** The source-work archive. */
  fandom?: string | undefined;
  /** What the chapters that are there say, under a heading of its own. */
  writtenStory?: string | undefined;
  inspiration?: string | undefined;
}

/** The first lines of every request. */
function opening(task: string, { title, premise }: BibleRequest): string[] {
  return [task, "", `书名：${title}`, ...premiseFieldLines(premise)];
}

function writtenSection({ writtenStory = "" }: BibleRequest): string[] {
  return writtenStory ? ["", writtenStory] : [];
}

function systemOf(
  role: string,
  { premise, fandom }: BibleRequest,
  documents: { characters?: string; world?: string } = {},
): string {
  const { characters = "", world = "" } = documents;
  // What the request is about to write isn't there yet: it needs no place in the message.
  const missing: ReadonlySet<CanonSection> = new Set([
    "synopsis",
    ...(documents.characters === undefined ? (["characters"] as const) : []),
    ...(documents.world === undefined ? (["world"] as const) : []),
  ]);
  return buildSystem(role, { premise, fandom, characters, world, style: "" }, missing);
}

// Story line

interface SynopsisPromptInput extends BibleRequest {
  characters: string;
  world: string;
  /** Cards that the story names, where the documents have only what always stays. */
  settingCards?: string | undefined;
  devPackStructure?: string | undefined;
  /** What the market says of such books. */
  plotIntel?: string | undefined;
}

export function synopsisSizeTier(plannedChapters: number): StorylineSize {
  const planned = plannedChapters > 0 ? plannedChapters : DEFAULT_PLANNED_TOTAL;
  // The last size holds for every longer book.
  return STORYLINE_SIZES.find(({ maxChapters }) => planned <= maxChapters) as StorylineSize;
}

export function buildSynopsisPrompt(input: SynopsisPromptInput): Prompt {
  const { premise, characters, world } = input;
  const { characters: length, turns } = synopsisSizeTier(premise.chapterCount);
  const lines = [
    ...opening("请为下面这部小说撰写故事主线。", input),
    `全书计划约 ${premise.chapterCount || DEFAULT_PLANNED_TOTAL} 章：主线梗概 ${length} 字、${turns} 个卷级转折。`,
    ...developmentPackSection(
      "结构处方",
      input.devPackStructure,
      "主线必须服从这里的卷级相位与黄金三章承诺：卷级转折表按它落位，不要另起一套结构。",
    ),
    ...plotIntelSection(input.plotIntel),
    ...section("相关设定", input.settingCards),
    ...writtenSection(input),
    "",
    "请严格按以下六个小节输出，不要输出小节之外的任何内容：",
    ...SYNOPSIS_SECTIONS.map((title) => `## ${title}`),
    ...inspirationSection(input.inspiration),
  ];
  return { system: systemOf(SYNOPSIS_ROLE, input, { characters, world }), user: lines.join("\n") };
}

// People

const PACK_PEOPLE = "人物内核（人物圣经）";

interface RosterPromptInput extends BibleRequest {
  world: string;
  devPackBible?: string | undefined;
}

export function buildCharacterRosterPrompt(input: RosterPromptInput): Prompt {
  const { world, fandom = "" } = input;
  const lines = [
    ...opening("请为下面这部小说列人物清单。", input),
    ...developmentPackSection(
      PACK_PEOPLE,
      input.devPackBible,
      "清单必须包含开发包里的主角、对手与全部配角，姓名与身份不得改；定位要体现主角欲望/需求的对立、对手的主题对立面与配角的功能。",
    ),
  ];
  const source = fandomRosterNames(fandom);
  if (source.length > 0) {
    lines.push(
      "",
      `原作人物硬约束：以下原作人物必须全部出现在清单中，一个都不能少：${source.join("、")}。档级按他们在本书里的分量定；不许拿原创人物顶替原作人物；原创人物要少，功能性的角色先从原作人物里挑。`,
    );
  }
  lines.push(...writtenSection(input), ...inspirationSection(input.inspiration));
  return { system: systemOf(CHARACTERS_ROSTER_ROLE, input, { world }), user: lines.join("\n") };
}

interface CardPromptInput extends Omit<BibleRequest, "inspiration"> {
  world: string;
  devPackBible?: string | undefined;
  /** The whole cast, a line each. */
  rosterText: string;
  entry: CastEntry;
  /** What other cards say of how people stand to each other. */
  relationLines?: readonly string[];
  /** What the source-work archive says of the person, and of what he has to do with. */
  fandomEntry?: string | undefined;
  fandomSettings?: readonly string[];
  existingCard?: string | undefined;
  instruction?: string | undefined;
}

export function buildCharacterCardPrompt(input: CardPromptInput): Prompt {
  const { world, entry, relationLines = [], fandomSettings = [] } = input;
  const { name, tier, blurb } = entry;
  const lines = [
    ...opening(`请为目标人物写人物卡：${name}${tier && `（${tier}）`}${blurb && `：${blurb}`}`, input),
    ...developmentPackSection(
      PACK_PEOPLE,
      input.devPackBible,
      "开发包里写到这个人的，身份、欲望与需求、创伤、谎言、弧光、声音都要落进卡里；主角、对手的目标和弱点跟开发包一致。",
    ),
    ...section("全书人物清单（关系只能写清单里的人物）", input.rosterText),
    ...section("已确立的人物关系（你的卡里须呼应，不得矛盾；可从目标人物的视角换写法）", relationLines.join("\n")),
    ...section(
      "原作档案中的目标人物（身份/性格/说话风格/关系/绝不 须一致，可补充本书特有的目标与弧光）",
      input.fandomEntry,
    ),
    ...section("原作档案中的相关设定（与目标人物相关，能力/组织/规则不得与其矛盾）", fandomSettings.join("\n")),
    ...section("现有人物卡（在其基础上按作者要求重写，保留仍成立的设定）", input.existingCard),
    ...peopleOfGroupCard(name, input.existingCard),
    ...writtenSection(input),
    ...inspirationSection(input.instruction),
    "",
    `请直接输出 \`## ${name}\` 人物卡，不要输出其他内容。`,
  ];
  return { system: systemOf(CHARACTER_CARD_ROLE, input, { world }), user: lines.join("\n") };
}

/** In the form of a new book a card is headed by a part in the story, and may hold several people. */
function peopleOfGroupCard(title: string, section = ""): string[] {
  const names = characterCardNames({ title: "", section }).filter(Boolean);
  if (names.length === 0 || names.includes(title)) return [];
  return [
    "",
    `「${title}」是这张卡的标题，不是人名。卡里已有的人（${names.join("、")}）一个都不能少，各人的「姓名」行照抄。`,
  ];
}

// World

interface WorldPromptInput extends BibleRequest {
  devPackWorld?: string | undefined;
  /** The titles of the document's sections now. */
  sections?: readonly string[] | null;
}

/** For books without a system of powers. */
const WORLD_SECTIONS_RULES: readonly string[] = ["时代背景", "规则与禁忌", "主要势力", "主要场景"];
const WORLD_SECTIONS_REALISTIC: readonly string[] = [...WORLD_ROLE_LINES.realisticSections.keys()];

export function buildWorldPrompt(input: WorldPromptInput): Prompt {
  const { genre } = input.premise;
  const lines = [
    ...opening("请为下面这部小说撰写世界观设定。", input),
    ...developmentPackSection(
      "世界规则",
      input.devPackWorld,
      "每条规则都写全四样：规则、代价或压力、社会后果、钩子。力量、规则一类写代价，要能反噬主角；时代、社会、风俗一类写它怎么捆住主角、压着主角。后果落到具体的势力或日常上。细节可以补，不许跟这些规则打架。",
    ),
    ...writtenSection(input),
    ...inspirationSection(input.inspiration),
  ];
  const role = buildWorldRole(worldSectionsFor(input.sections ?? [], genre), genre);
  return { system: systemOf(role, input), user: lines.join("\n") };
}

/** Sections that a new book got by default give way to those of its genre; the author's own stay. */
function worldSectionsFor(current: readonly string[], genre: string): readonly string[] | undefined {
  const isList = (list: readonly string[]) => current.join("\n") === list.join("\n");
  if (current.length === 0) return undefined;
  const isPower = isList(DEFAULT_WORLD_SECTIONS);
  if (!isPower && !isList(WORLD_SECTIONS_RULES)) return current;
  if (isRealisticSetting(genre)) return WORLD_SECTIONS_REALISTIC;
  return isPower && chapterProfileOf(genre) === "power" ? undefined : WORLD_SECTIONS_RULES;
}
