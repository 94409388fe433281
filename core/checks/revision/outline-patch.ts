/**
 * The outline is too long to be written anew: a revision returns whole volumes. Here they are read and put into the outline
 * as it stands, so that every written text stays with its chapter.
 */
import { withOmittedPlan } from "../../planning/outline/planned-chapter.ts";
import { hasSameSigns, inheritIds, pairChapters, type Stretch } from "../../project/outline/chapter-identity.ts";
import type { ChapterList, ListRevision } from "../../project/outline/listed-chapters.ts";
import { chapterNumbersIn } from "../../project/outline/omitted-chapters.ts";
import { chapterRevisions, withOmittedNotes } from "../../project/outline/omitted-lines.ts";
import type { ChapterListEntry } from "../../project/outline/outline-blocks.ts";
import { parseOutline, serializeOutline } from "../../project/outline/outline-document.ts";
import { readHeading } from "../../project/outline/outline-headings.ts";
import { mergeVolumesIntoOutline, type OutlineMerge, volumeKey } from "../../project/outline/outline-merge.ts";
import {
  type Outline,
  type OutlineChapter,
  type OutlineVolume,
  outlineChapters,
} from "../../project/outline/outline-model.ts";
import { outlineReplyLines, VOLUME_NUMBER_RE } from "../../project/outline/outline-reply.ts";
import { revisedChapters } from "../../project/outline/revised-chapters.ts";
import { isEmptyVolumeNote } from "../../project/outline/volume-note.ts";
import { parseChineseNumber } from "../../text/chinese-number.ts";
import { splitLines } from "../../text/lines.ts";
import { withKnownTitles } from "../../text/reply-headings.ts";

/**
 * The volumes of a reply; nothing when it isn't made of volumes with chapters. Volume headings alone would be read as
 * chapters, and chapters outside any volume would become one of their own and come into the book a second time. With
 * `mayLackChapters` there may be none at all: `withUnlistedChapters` knows what the reply says of them.
 */
export function parseOutlinePatch(
  reply: string,
  currentText: string,
  { keepsNumbers = false, mayLackChapters = false } = {},
): Outline | undefined {
  // A title in another form would be another volume's, with chapters of its own.
  const titles = parseOutline(currentText).volumes.map(({ title }) => title);
  const known = withWholeTitles(withKnownTitles(outlineReplyLines(reply).join("\n"), titles), titles);
  const patch = belowVolumes(known, titles);
  const { firstVolume, firstChapter } = headingLevels(patch);
  if (firstChapter < 0) return mayLackChapters ? parseOutline(patch, { isLeveled: true }) : undefined;
  const isInVolumes = firstVolume >= 0 && firstVolume < firstChapter;
  const current = headingLevels(currentText);
  const hasVolumes = current.firstChapter >= 0 && current.firstVolume >= 0;
  const revised = parseOutline(patch, { keepsNumbers });
  if (isInVolumes || !hasVolumes) return revised;
  return firstVolume < 0 ? inTheirVolume(revised, parseOutline(currentText)) : undefined;
}

/** Chapters without any volume are of the one that has them, or of the only one. */
function inTheirVolume(patch: Outline, current: Outline): Outline | undefined {
  const chapters = outlineChapters(patch);
  const found = new Set(pairChapters([{ old: outlineChapters(current), now: chapters }]).values());
  const theirs = current.volumes.filter((volume) => volume.chapters.some((chapter) => found.has(chapter)));
  const [home, another] = current.volumes.length === 1 ? current.volumes : theirs;
  return home && !another ? { ...patch, volumes: [{ title: home.title, chapters }] } : undefined;
}

/** "## 第二卷" is 第二卷 承, where no other volume has that number. */
function withWholeTitles(text: string, titles: readonly string[]): string {
  return text.replace(BARE_VOLUME_RE, (heading, title: string) => {
    const [known, another] = titles.filter((other) => volumeNumber(other) === volumeNumber(title));
    return known && !another ? `## ${known}` : heading;
  });
}

/** Some models set chapters on the level of their volume. */
function belowVolumes(text: string, titles: readonly string[]): string {
  const lines = splitLines(text);
  const isVolume = (title: string) => titles.includes(title) || VOLUME_NUMBER_RE.test(title);
  const isFlat = !lines.some((line) => line.startsWith("### ")) && lines.some((line) => isVolume(line.slice(3)));
  return isFlat
    ? lines.map((line) => (line.startsWith("## ") && !isVolume(line.slice(3)) ? `#${line}` : line)).join("\n")
    : text;
}

function headingLevels(text: string): { firstVolume: number; firstChapter: number } {
  const levels = splitLines(text).flatMap((line) => readHeading(line)?.level ?? []);
  return { firstVolume: levels.indexOf(2), firstChapter: levels.indexOf(3) };
}

/**
 * Of a volume the reply may say no more than its new 卷走向, （已删除「断桥」一章，其余章节保持不变）, or （章节不变） below its new
 * name. The chapters that stay are then those of the outline.
 */
export function withUnlistedChapters(patch: Outline, outline: Outline, revision: ListRevision): Outline {
  const keyOf = ({ title }: OutlineVolume) => volumeKey(title);
  const listed = new Set(patch.volumes.map(keyOf));
  const renamed = revision.kept.length > 0 ? outline.volumes.filter((volume) => !listed.has(keyOf(volume))) : [];
  const withChapters = (volume: OutlineVolume): OutlineVolume => {
    if (volume.chapters.length > 0) return volume;
    const same = outline.volumes.find((old) => keyOf(old) === keyOf(volume));
    const number = volumeNumber(volume.title);
    const [numbered, another] = renamed.filter(({ title }) => number > 0 && volumeNumber(title) === number);
    const old = same ?? (another ? undefined : numbered);
    if (!old) return volume;
    const [chapters = []] = revisedChapters([{ old: old.chapters, now: [] }], revision, { keepsOpen: true });
    const isSame = old === same && chapters.length === old.chapters.length;
    return isSame && (!volume.note || isEmptyVolumeNote(volume.note)) ? volume : { ...volume, chapters };
  };
  if (patch.volumes.length > 0) return { ...patch, volumes: patch.volumes.map(withChapters) };
  const volumes = outline.volumes.map(({ title }) => withChapters({ title, chapters: [] }));
  return { ...patch, volumes: volumes.filter(({ chapters }) => chapters.length > 0) };
}

interface OutlinePatch extends OutlineMerge {
  /** Gives the chapters the ids that their texts are found by. `old` is the present list, every chapter with its id. */
  settleIds(old: readonly ChapterListEntry[]): void;
}

/** `wish` is what the author asked for, `lists` what the reply has of each volume. */
export function mergeOutlinePatch(
  current: Outline,
  patch: Outline,
  { wish = "", lists = [] }: { wish?: string; lists?: readonly ChapterList[] } = {},
): OutlinePatch {
  const [old, now] = [lists.flatMap((list) => list.old), lists.flatMap((list) => list.now)];
  const revisionOf = chapterRevisions(old, now, wish);
  const revised = { ...patch, volumes: withOmittedBriefs(patch.volumes, current, wish) };
  const merge = mergeVolumesIntoOutline(withoutMovedChapters(current, patch), revised);
  placeNewVolumes(merge);
  return { ...merge, settleIds: (entries) => settleIds(merge.outline, current, entries, revisionOf) };
}

/** Where a volume goes was not taken out of it by a reply that only gives its rhythm, nor were the author's notes on that. */
function withOmittedBriefs(patch: readonly OutlineVolume[], current: Outline, wish: string): OutlineVolume[] {
  return patch.map((volume) => {
    const { note } = volume;
    const old = current.volumes.find(({ title }) => volumeKey(title) === volumeKey(volume.title))?.note;
    if (!note || !old?.brief) return volume;
    const brief = note.brief.trim() ? withOmittedNotes(note.brief, old.brief, wish) : old.brief;
    return { ...volume, note: { ...note, brief } };
  });
}

/** A volume that the reply has under another title is known by its chapters: they would come into the book a second time. */
export function withNewTitles(outline: Outline, patch: Outline): Outline {
  const keyOf = ({ title }: OutlineVolume) => volumeKey(title);
  const [old, revised] = [new Set(outline.volumes.map(keyOf)), new Set(patch.volumes.map(keyOf))];
  const added = patch.volumes.filter((volume) => !old.has(keyOf(volume)));
  const volumes = outline.volumes.map((volume) => {
    if (revised.has(keyOf(volume))) return volume;
    const isSame = ({ chapters }: OutlineVolume) =>
      pairChapters([{ old: volume.chapters, now: chapters }]).size > volume.chapters.length / 2;
    const at = added.findIndex(isSame);
    const [renamed] = at < 0 ? [] : added.splice(at, 1);
    return renamed ? { ...volume, title: renamed.title } : volume;
  });
  return { ...outline, volumes };
}

/** What the reply has in another volume is no longer in its own, and a volume that has lost all its chapters is gone. */
function withoutMovedChapters(current: Outline, patch: Outline): Outline {
  const revised = new Set(patch.volumes.map(({ title }) => volumeKey(title)));
  const pairs = pairChapters([{ old: outlineChapters(current), now: outlineChapters(patch) }]);
  const found = new Map(Array.from(pairs, ([chapter, before]) => [before, chapter]));
  const volumes = current.volumes.flatMap((volume) => {
    // A new chapter may have the title of one far away, but not those of a whole volume.
    const isMerged = volume.chapters.filter((before) => found.has(before)).length > volume.chapters.length / 2;
    const hasMoved = (before: OutlineChapter) => {
      const chapter = found.get(before);
      return chapter !== undefined && (isMerged || hasSameSigns(chapter, before));
    };
    const chapters = volume.chapters.filter((before) => !hasMoved(before));
    if (revised.has(volumeKey(volume.title)) || chapters.length === volume.chapters.length) return [volume];
    return chapters.length > 0 ? [{ ...volume, chapters }] : [];
  });
  return { ...current, volumes };
}

/**
 * A new volume goes where its number says. One without a number stays behind the volume that it came after, and goes to the
 * end when there is none.
 */
function placeNewVolumes({ outline, inserted, replaced }: OutlineMerge): void {
  const { volumes } = outline;
  for (const volume of volumes.filter(({ title }) => inserted.includes(title))) {
    const number = volumeNumber(volume.title);
    if (!number && replaced.length > 0) continue;
    volumes.splice(volumes.indexOf(volume), 1);
    const next = volumes.findIndex((other, at) => number && (volumeNumber(other.title) || at + 1) >= number);
    volumes.splice(next < 0 ? volumes.length : next, 0, volume);
  }
  for (const [at, chapter] of outlineChapters(outline).entries()) chapter.index = at + 1;
}

/** 0 for a title without one. */
function volumeNumber(title: string): number {
  const [, number = ""] = [...title.matchAll(VOLUME_RE)][0] ?? [];
  return parseChineseNumber(number) ?? 0;
}

/** Models leave out the lines that say how far a chapter is planned, what it is for and how it ends, and often its scenes. */
function settleIds(
  outline: Outline,
  current: Outline,
  old: readonly ChapterListEntry[],
  revisionOf: ReturnType<typeof chapterRevisions>,
): void {
  // The outline may have had other ids than the files, or none.
  const ids = new Map(outlineChapters(current).map(({ id, index }) => [id, old[index - 1]?.id]));
  for (const chapter of outlineChapters(outline)) if (chapter.id) chapter.id = ids.get(chapter.id) ?? chapter.id;
  const pairs = inheritIds(pairVolumes(outline.volumes, current, old), { byPlace: true });
  for (const volume of outline.volumes) {
    volume.chapters = volume.chapters.map((chapter) => {
      const before = pairs.get(chapter);
      if (!before) return chapter;
      const revised = withOmittedPlan(chapter, before, revisionOf(before));
      return { ...revised, index: chapter.index, id: chapter.id };
    });
  }
}

/** Each volume with the chapters that it had, and behind them those of the volumes that are gone. */
function pairVolumes(
  volumes: readonly OutlineVolume[],
  current: Outline,
  old: readonly ChapterListEntry[],
): Stretch<OutlineChapter, OutlineChapter>[] {
  const open = [...current.volumes];
  const chaptersOf = (before: readonly OutlineVolume[]) =>
    outlineChapters({ volumes: before }).flatMap((chapter) => {
      const entry = old[chapter.index - 1];
      return entry ? [{ ...chapter, ...entry }] : [];
    });
  const stretches = volumes.map(({ title, chapters: now }) => {
    const at = open.findIndex((before) => before.title === title);
    return { old: at < 0 ? [] : chaptersOf(open.splice(at, 1)), now };
  });
  return [...stretches, { old: chaptersOf(open), now: [] }];
}

const NUMBER = "[0-9〇零一二两三四五六七八九十百千]{1,9}";
const VOLUME_RE = new RegExp(`第\\s?(${NUMBER})\\s?卷`, "g");
const BARE_VOLUME_RE = new RegExp(`^## (第\\s?${NUMBER}\\s?卷) *$`, "gm");

/**
 * The volumes that an instruction names, whole, and of the others the headings: for a model that can't read all of a long
 * outline. Nothing when the instruction names none.
 */
export function outlineNamedIn(instruction: string, outline: Outline): string | undefined {
  const named = new Set<OutlineVolume>();
  for (const volume of outline.volumes) if (instruction.includes(volume.title)) named.add(volume);
  for (const [, number = ""] of instruction.matchAll(VOLUME_RE)) {
    const volume = outline.volumes[(parseChineseNumber(number) ?? 0) - 1];
    if (volume) named.add(volume);
  }
  const numbers = chapterNumbersIn(instruction);
  for (const volume of outline.volumes) {
    if (volume.chapters.some(({ index }) => numbers.has(index))) named.add(volume);
  }
  return named.size > 0 ? outlineShowing(named, outline) : undefined;
}

/** These volumes whole, and of the others the headings. */
export function outlineShowing(shown: ReadonlySet<OutlineVolume>, { volumes }: Outline): string {
  return volumes
    .map((volume) => {
      if (shown.has(volume)) return serializeOutline({ title: "", volumes: [volume] }).trim();
      const [first, last] = [volume.chapters[0], volume.chapters.at(-1)];
      return first && last ? `## ${volume.title}\n（第${first.index}~${last.index}章，略）` : `## ${volume.title}`;
    })
    .join("\n\n");
}

/** Takes the volumes out of a reply of which the request showed the heading alone: their chapters would be made up. */
export function takeUnreadVolumes(patch: Outline, sent: string): string[] {
  const omitted = new Set(
    Array.from(sent.matchAll(/^## (.+)\n（第.+章，略）$/gm), ([, title = ""]) => volumeKey(title)),
  );
  const unread = patch.volumes.filter(({ title }) => omitted.has(volumeKey(title)));
  patch.volumes = patch.volumes.filter((volume) => !unread.includes(volume));
  return unread.map(({ title }) => title);
}
