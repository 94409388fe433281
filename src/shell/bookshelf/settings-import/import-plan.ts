/**
 * Sorts an author's notes into the documents of a new book by the words of their headings. What can't be sorted safely
 * is stashed as it was written, each piece with the reason.
 */
import { countWords } from "../../../../core/text/word-count.ts";
import { fileStem, type ImportTextFile } from "../picked-texts.ts";
import {
  isNamedRole,
  isPersonPoint,
  isPoint,
  sectionsBelow,
  withNamesBelowTitles,
  withPointsBelowNames,
} from "./person-points.ts";
import { CHAPTER_LABEL_RE, isHeadingOnlyBody, splitTxtSections, type TxtSection } from "./text-sections.ts";

/** In this order in the summary, and the first filled one is opened for editing. */
const TXT_IMPORT_DOCS = ["world", "characters", "synopsis"] as const;
type TxtImportDoc = (typeof TXT_IMPORT_DOCS)[number];

const TXT_IMPORT_DOC_LABELS: Record<TxtImportDoc, string> = {
  world: "世界观设定",
  characters: "人物设定",
  synopsis: "故事主线",
};

/** The first group with a word in the label wins. */
const TXT_DOC_KEYWORDS: readonly (readonly [TxtImportDoc, readonly string[]])[] = [
  ["characters", ["人物设定", "人物", "角色", "主角", "男主", "女主", "配角", "反派"]],
  [
    "synopsis",
    // biome-ignore format: one list
    ["故事主线", "主线", "故事梗概", "剧情梗概", "梗概", "剧情简介", "故事简介", "简介", "剧情走向", "故事线", "核心冲突"],
  ],
  [
    "world",
    // biome-ignore format: one list
    ["世界观", "世界设定", "背景设定", "力量体系", "修炼体系", "功法", "境界", "等级", "地图", "地理", "势力", "门派",
      "宗门", "组织", "种族", "历史背景", "背景故事", "金手指", "系统", "规则", "设定"],
  ],
];

const CHAPTER_REASON = "章节/卷内容不自动导入（大纲请在应用内生成或粘贴）";
const UNKNOWN_REASON = "未识别出与设定文档相关的关键词";

interface SectionSource {
  file: string;
  heading: string;
  chars: number;
}

export interface TxtStash extends SectionSource {
  reason: string;
  text: string;
}

export interface TxtImportPlan {
  suggestedTitle: string;
  /** Files that hold at least one section. */
  fileCount: number;
  docs: { doc: TxtImportDoc; text: string; sources: SectionSource[] }[];
  stashes: TxtStash[];
  /** Of the whole text of those files. */
  totalWords: number;
}

type SectionClass = { doc: TxtImportDoc } | { reason: string };

function classifySettingsSection(label: string): SectionClass {
  const text = label.trim();
  const has = (...words: readonly string[]) => words.some((word) => text.includes(word));
  if (has("创作要求", "写作要求")) return { reason: "创作要求是固定格式（premise.md），请在应用内按小节填写" };
  if (CHAPTER_LABEL_RE.test(text)) return { reason: CHAPTER_REASON };
  if (has("大纲", "细纲", "章纲")) return { reason: "大纲类内容不自动导入（outline.md 是结构化格式）" };
  const known = TXT_DOC_KEYWORDS.find(([, words]) => has(...words));
  if (known) return { doc: known[0] };
  if (has("剧情", "情节")) return { reason: "剧情类内容未识别出明确归类（世界观/人物/主线）" };
  return { reason: UNKNOWN_REASON };
}

/** "某某设定集" may hold anything. */
function docOfTitle(label: string): TxtImportDoc | undefined {
  const found = classifySettingsSection(label.replaceAll("设定", ""));
  return "doc" in found ? found.doc : undefined;
}

/** A heading that others may stand below, or the name of the file. */
interface Title {
  depth: number;
  /** Of its "#" in the new document. */
  level: number;
  doc: TxtImportDoc | undefined;
  /** A person's name, or one of the points below it: all that follows is about him. */
  isPerson?: boolean;
  /** Of somebody or some place. */
  isName?: boolean;
  /** Its line, while it has no text: it comes with the first section below it. */
  line?: string | undefined;
}

interface SortedSection {
  heading: string;
  body: string;
  found: SectionClass;
  /** What is written of it. */
  text: string;
}

/** 地理 without a text is a form to fill in; 男主沈青 is somebody. */
const isBareKeyword = (heading: string) => TXT_DOC_KEYWORDS.some(([, words]) => words.includes(heading));

const isUnknown = (found: SectionClass) => "reason" in found && found.reason === UNKNOWN_REASON;
const isOfPeople = (found: SectionClass) => "doc" in found && found.doc === "characters";

/** Tells a person's name from the title of a group. `isInDoc` when the titles above say where it goes. */
function personFinder(sections: readonly TxtSection[]): (at: number, isInDoc: boolean) => boolean {
  const keyOf = ({ depth, heading }: TxtSection) => `${depth} ${heading}`;
  const counts = new Map<string, number>();
  for (const section of sections) counts.set(keyOf(section), (counts.get(keyOf(section)) ?? 0) + 1);
  return (at, isInDoc) => {
    const heading = sections[at]?.heading ?? "";
    const found = classifySettingsSection(heading);
    if (!heading || isPoint(heading) || !(isUnknown(found) || isOfPeople(found))) return false;
    const below = sectionsBelow(sections, at);
    if (below.some((section) => isPersonPoint(section.heading))) return true;
    const isRepeated = (section: TxtSection) => (counts.get(keyOf(section)) ?? 0) > 1;
    const points = below.filter((section) => isPoint(section.heading));
    const others = below.filter((section) => !isPoint(section.heading));
    if (isOfPeople(found)) {
      const isToldOf = points.length > 0 || others.some(isRepeated);
      return isToldOf && (isNamedRole(heading) || others.every(isRepeated));
    }
    // A book has its 简介, too, and its cast beside it.
    if (others.some((section) => isOfPeople(classifySettingsSection(section.heading)))) return false;
    return isInDoc ? points.length > 0 || others.some(isRepeated) : points.some(isRepeated);
  };
}

/** A sect has its 简介 and 功法 as a person has. Right below the title of a book they are the book's. */
function isOfTitle(found: SectionClass, { depth, level, doc, isName }: Title): boolean {
  if (!("doc" in found) || found.doc === "characters" || depth <= 1 || level <= 1) return false;
  return isName === true || found.doc === doc;
}

/** A heading that tells nothing itself, as a person's name, goes where the title above it goes. */
function sortSections(written: readonly TxtSection[], fileLabel: string): SortedSection[] {
  const isName = (heading: string) => heading !== "" && isUnknown(classifySettingsSection(heading));
  const isPersonName = (heading: string) => isName(heading) || isOfPeople(classifySettingsSection(heading));
  const isCastTitle = (heading: string) => isBareKeyword(heading) && isOfPeople(classifySettingsSection(heading));
  const sections = withPointsBelowNames(withNamesBelowTitles(written, isCastTitle, isName), isPersonName);
  const isPersonAt = personFinder(sections);
  let above: Title[] = [{ depth: -1, level: 1, doc: docOfTitle(fileLabel) }];
  return sections.flatMap(({ heading, body, depth, chapter }, at) => {
    const own = classifySettingsSection(heading || fileLabel);
    above = above.filter((title) => title.depth < depth);
    const last = above.at(-1);
    const title = last?.doc && (isUnknown(own) || last.isPerson || isOfTitle(own, last)) ? last : undefined;
    // What goes nowhere is stashed below its title.
    const group = title ?? (isUnknown(own) ? last : undefined);
    const isPerson = title?.isPerson || isPersonAt(at, title !== undefined);
    const level = group ? Math.min(group.level + 1, 6) : 2;
    const text = [group?.line, heading && `${"#".repeat(level)} ${heading}`, body].filter(Boolean).join("\n\n");

    const isLeaf = (sections[at + 1]?.depth ?? 0) <= depth;
    const isForm = isBareKeyword(heading) && !title?.isPerson && !title?.isName;
    // Somebody, or a place, of whom the author has noted no more than the name. With others below, it is their group.
    const isNameOnly = !body && !isForm && depth > 1 && isLeaf;
    const doc = title?.doc ?? (isPerson ? "characters" : docOfTitle(heading));
    // Among people, "人物" would pass for one of them; and the new document has a title of its own.
    const isLine = !body && (isPerson || (doc !== "characters" && depth > 1));
    const line = isLine ? text : undefined;
    if (heading) above.push({ depth, level: body || isLine ? level : 1, doc, isPerson, isName: isName(heading), line });
    // The title of a chapter is the author's work even without a text.
    const isKept = body !== "" || chapter === true || isNameOnly;
    if (group && (isKept || (isLine && !isLeaf))) group.line = undefined;
    if (!isKept) return [];
    return [{ heading, body, found: doc && (title || isPerson) ? { doc } : own, text }];
  });
}

export function planTxtSettingsImport(files: readonly ImportTextFile[]): TxtImportPlan {
  const plan: TxtImportPlan = { suggestedTitle: "", fileCount: 0, docs: [], stashes: [], totalWords: 0 };
  const sorted = new Map<TxtImportDoc, { texts: string[]; sources: SectionSource[] }>();
  for (const { name, text } of files) {
    const sections = splitTxtSections(text, (heading) => "doc" in classifySettingsSection(heading)).filter(
      ({ heading, body }) => heading || !isHeadingOnlyBody(body),
    );
    if (!sections.length) continue;
    const stem = fileStem(name);
    plan.fileCount++;
    plan.totalWords += countWords(text);
    plan.suggestedTitle ||= stem;
    for (const { heading, body, found, text } of sortSections(sections, stem || name)) {
      const source = { file: name, heading, chars: countWords(body) };
      if ("doc" in found) {
        const doc = sorted.get(found.doc) ?? { texts: [], sources: [] };
        doc.texts.push(text);
        doc.sources.push(source);
        sorted.set(found.doc, doc);
      } else plan.stashes.push({ ...source, reason: found.reason, text });
    }
  }
  for (const doc of TXT_IMPORT_DOCS) {
    const content = sorted.get(doc);
    if (content) plan.docs.push({ doc, text: renderImportedDoc(doc, content.texts), sources: content.sources });
  }
  plan.suggestedTitle ||= "未命名";
  return plan;
}

function renderImportedDoc(doc: TxtImportDoc, texts: readonly string[]): string {
  return tidy([`# ${TXT_IMPORT_DOC_LABELS[doc]}`, ...texts].join("\n\n"));
}

/** No gaps, and one line break at the end. */
export function tidy(text: string): string {
  return `${text.replace(/\n{3,}/g, "\n\n").trimEnd()}\n`;
}

export function renderTxtImportSummary(plan: TxtImportPlan): string {
  const lines = [plan.docs.length ? "将导入到新项目的设定文档：" : "未识别出可直接导入设定文档的内容。"];
  for (const { doc, sources } of plan.docs) {
    const chars = sources.reduce((sum, source) => sum + source.chars, 0);
    const names = [...new Set(sources.map((source) => source.file))].join("、");
    lines.push(`· ${TXT_IMPORT_DOC_LABELS[doc]}：${sources.length} 处 / ${chars} 字（来源：${names}）`);
  }
  if (plan.stashes.length) {
    lines.push(`· 未归类 ${plan.stashes.length} 处 → 原样存入素材箱「设定原稿」，可后续手动整理`);
  }
  lines.push("", `共 ${plan.fileCount} 个文件 / ${plan.totalWords} 字。确认后输入书名即可创建项目。`);
  return lines.join("\n");
}
