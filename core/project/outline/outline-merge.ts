/** Brings a revised or new outline together with the one the author has. */
import { parseChineseNumber } from "../../text/chinese-number.ts";
import { type Outline, type OutlineVolume, outlineChapters, type VolumeNote } from "./outline-model.ts";
import { emptyVolumeNote, isEmptyVolumeNote, mergeVolumeNote } from "./volume-note.ts";

export interface OutlineMerge {
  outline: Outline;
  /** Titles of volumes, in the order of the revision. */
  replaced: string[];
  inserted: string[];
  skippedEmpty: string[];
}

/** Volumes that the revision names take its chapters; all others stay as they were. */
export function mergeVolumesIntoOutline(current: Outline, revised: Outline): OutlineMerge {
  const volumes = current.volumes.map((volume) => ({
    ...volume,
    chapters: volume.chapters.map((chapter) => ({ ...chapter })),
  }));
  const result: OutlineMerge = {
    outline: { title: current.title, volumes },
    replaced: [],
    inserted: [],
    skippedEmpty: [],
  };
  let touched = -1;
  for (const revision of revised.volumes) {
    if (!revision.chapters.length) {
      result.skippedEmpty.push(revision.title);
      continue;
    }
    const title = volumeKey(revision.title);
    const found = volumes.findIndex((volume) => volumeKey(volume.title) === title);
    const old = volumes[found];
    const note = mergedNote(revision.note, old?.note);
    const merged: OutlineVolume = {
      title: old?.title ?? revision.title,
      ...(note && { note }),
      chapters: revision.chapters.map((chapter) => ({ ...chapter })),
    };
    if (old) {
      volumes[found] = merged;
      touched = found;
      result.replaced.push(merged.title);
    } else {
      touched += 1;
      volumes.splice(touched, 0, merged);
      result.inserted.push(merged.title);
    }
  }
  let count = 0;
  for (const chapter of outlineChapters(result.outline)) chapter.index = ++count;
  return result;
}

function mergedNote(revised: VolumeNote | undefined, old: VolumeNote | undefined): VolumeNote | undefined {
  const note = revised && !isEmptyVolumeNote(revised) ? revised : (old ?? revised);
  return (
    note &&
    mergeVolumeNote(note, {
      phase: note.phase?.trim() ? note.phase : old?.phase,
      canonProgress: note.canonProgress?.trim() ? note.canonProgress : old?.canonProgress,
    })
  );
}

/** The same for 第一卷 起 and 第1卷起: a model writes the number as it likes. */
export function volumeKey(title: string): string {
  return withoutBlanks(title).replace(
    /^第([^第卷]{1,9})卷/,
    (as, number) => parseChineseNumber(number)?.toString() ?? as,
  );
}

function withoutBlanks(text: string): string {
  return text.replace(/\s+/g, "");
}

/** What is left of a volume title without its number, blanks and punctuation. */
function volumeTitleKey(title: string): string {
  const name = title.replace(
    /^(?:第[0-9０-９一二三四五六七八九十百千]+卷|卷[0-9０-９一二三四五六七八九十百千]+)\s*/,
    "",
  );
  return withoutBlanks(name).replace(/[：:、，,。.·—–\-_()（）【】[\]「」『』“”‘’"']/g, "");
}

/**
 * Sets the author's volume inspirations on the volumes of a new outline: by title, then as near as possible to where they
 * stood. A volume that was there before has its own or none, never another's: what he wrote for one would rule the other.
 * Those in `dropped` go. Gives back the titles of old volumes whose inspiration found no place.
 */
export function carryVolumeInspirations(
  volumes: readonly OutlineVolume[],
  old: readonly Pick<OutlineVolume, "title" | "note">[],
  dropped: ReadonlySet<string> = new Set(),
): { unmatched: string[] } {
  // A volume may have no name but its number.
  const nameOf = ({ title }: { title: string }) => volumeTitleKey(title) || withoutBlanks(title);
  const inspirationOf = ({ note }: { note?: VolumeNote }) => (note?.inspiration.trim() ? note.inspiration : undefined);
  const oldNames = new Set(old.map(nameOf));
  const settled = new Set([...volumes.map(inspirationOf), ...dropped]);
  const open = old.flatMap((volume, place) => {
    const inspiration = inspirationOf(volume);
    return inspiration && !settled.has(inspiration) ? [{ ...volume, inspiration, place }] : [];
  });
  const room = new Set(volumes.filter((volume) => !inspirationOf(volume)));
  const unmatched: string[] = [];
  const give = (volume: OutlineVolume, inspiration: string) => {
    volume.note = mergeVolumeNote(volume.note ?? emptyVolumeNote(), { inspiration });
    room.delete(volume);
  };
  const strangers = open.filter((candidate) => {
    const name = nameOf(candidate);
    const namesake = name && [...room].find((volume) => nameOf(volume) === name);
    if (namesake) give(namesake, candidate.inspiration);
    return !namesake;
  });
  for (const { title, inspiration, place } of strangers) {
    const free = volumes.filter((volume) => room.has(volume) && !oldNames.has(nameOf(volume)));
    const next = free.find((volume) => volumes.indexOf(volume) >= place) ?? free[0];
    if (next) give(next, inspiration);
    else unmatched.push(title);
  }
  return { unmatched };
}
