/** What Bangumi says of a work and its people: which of its entries is the one, and the text that research makes of it. */
import { isRecord } from "../../text/json-record.ts";
import { splitLines } from "../../text/lines.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";
import { type SourceCharacter, sourceName, sourceText, withPeople } from "./source-finding.ts";

export interface BangumiSubject {
  id: number;
  /** In the work's own language. */
  name: string;
  /** The Chinese title; may be empty. */
  nameCn: string;
}

export interface SubjectCharacter {
  id: number;
  name: string;
  /** 主角, 配角 …; may be empty. */
  relation: string;
}

export interface CharacterDetail {
  summary: string;
  infobox: { key: string; value: string }[];
}

const MIN_SUBJECT_SCORE = 4;
const SUMMARY_MAX = 600;
const INTRO_MAX = 120;
const MATERIAL_MAX = 12_000;

/** Undefined for an entry without a number or a name. */
export function readSubject(value: unknown): BangumiSubject | undefined {
  if (!isRecord(value) || !isId(value.id)) return undefined;
  const [name, nameCn] = [sourceName(value.name), sourceName(value.name_cn)];
  return name || nameCn ? { id: value.id, name, nameCn } : undefined;
}

/** People who play a part: no extras, and none of the things that the site counts as characters. */
export function readSubjectCharacters(value: unknown): SubjectCharacter[] {
  return (Array.isArray(value) ? value : []).flatMap((character: unknown) => {
    if (!isRecord(character) || !isId(character.id) || (character.type ?? 1) !== 1) return [];
    const [name, relation] = [sourceName(character.name), sourceText(character.relation)];
    return name && !/闲角|客串/.test(relation) ? { id: character.id, name, relation } : [];
  });
}

export function readCharacterDetail(value: unknown): CharacterDetail | undefined {
  if (!isRecord(value)) return undefined;
  const infobox = (Array.isArray(value.infobox) ? value.infobox : []).flatMap((entry: unknown) => {
    const [key, text] = isRecord(entry) ? [sourceText(entry.key), infoboxText(entry.value)] : ["", ""];
    return key && text ? { key, value: text } : [];
  });
  return { summary: typeof value.summary === "string" ? value.summary : "", infobox };
}

function infoboxText(value: unknown): string {
  if (!Array.isArray(value)) return sourceText(value);
  return value.flatMap((item: unknown) => (isRecord(item) && sourceText(item.v)) || []).join("、");
}

function isId(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) > 0;
}

/** The entries that may be the work, the likeliest first. */
export function pickBangumiSubjects(title: string, hits: readonly BangumiSubject[]): BangumiSubject[] {
  return hits
    .map((hit, at) => ({ hit, score: subjectScore(title, hit) + Math.max(0, 10 - at) * 0.2 }))
    .filter(({ score }) => score >= MIN_SUBJECT_SCORE)
    .sort((a, b) => b.score - a.score)
    .map(({ hit }) => hit);
}

function subjectScore(title: string, { name, nameCn }: BangumiSubject): number {
  const names = [name, nameCn];
  const both = names.join(" ");
  let score = -6;
  if (names.includes(title)) score = 10;
  else if (names.some((other) => other.startsWith(title))) score = 6;
  else if (names.some((other) => other.includes(title))) score = 3;
  if (/漫画|漫畫|画集|畫集|設定集|设定集|前传|外传|外傳|公式书|公式書/.test(both)) score -= 5;
  if (/第[一二三四五六七八九十\d]+[部卷册冊]|[Ⅰ-Ⅹ]/.test(both)) score -= 3;
  if (/[\uac00-\ud7af]/.test(name)) score -= 4;
  return score;
}

export function bangumiCharacterIntro(detail: CharacterDetail | undefined, relation: string): string {
  const firstLine = splitLines(detail?.summary ?? "").find((line) => line.trim()) ?? "";
  const end = firstLine.search(/[。！？!?]/);
  const sentence = sourceText(end < 0 ? firstLine : firstLine.slice(0, end + 1));
  const noted = (label: string, key: RegExp) => {
    const entry = detail?.infobox.find((item) => key.test(item.key));
    return entry ? `${label}：${entry.value}` : "";
  };
  const notes = [relation, noted("性别", /性别|性別/), noted("别名", /别名|別名/)].filter(Boolean).join("；");
  return truncateWithEllipsis(sentence, INTRO_MAX) + (notes && `（${notes}）`);
}

/** The name that Chinese readers know; the site lists people under the original one. */
export function chineseName(character: SubjectCharacter, detail: CharacterDetail | undefined): string {
  const translated = detail?.infobox.find(({ key }) => key === "简体中文名");
  return (translated && sourceName(translated.value)) || character.name;
}

/** False for a name with kana in it, or without a Chinese character: no book in Chinese calls anybody so. */
export function isReadableName(name: string): boolean {
  return /[\u3400-\u9fff]/.test(name) && !/[\u3041-\u3096\u30a1-\u30fa\u30fc-\u30ff]/.test(name);
}

export function renderBangumiMaterial(title: string, summary: string, people: readonly SourceCharacter[]): string {
  const lines = [`### 权威源：Bangumi · ${title}`];
  if (summary) lines.push("（作品简介）", truncateWithEllipsis(summary, SUMMARY_MAX));
  if (people.length > 0) {
    lines.push("", `（原作角色表：Bangumi 条目收录的角色与关系，共 ${people.length} 条；关系为站内标注）`);
  }
  return withPeople(lines, people, MATERIAL_MAX);
}
