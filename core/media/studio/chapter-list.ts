/** The chapters of the outline in one row, looked up by id or number. Made once for each outline that arrives. */
import type { ChapterState, VolumeState } from "../../studio/studio-protocol.ts";

export interface ListedChapter extends ChapterState {
  /** The place of its volume, from 0. */
  volumeIndex: number;
}

export interface ChapterList {
  readonly all: readonly ListedChapter[];
  /** By a valid id alone where there is one, else by number. */
  find(chapter: { id?: string | undefined; index?: number | undefined }): ListedChapter | undefined;
  atIndex(index: number): ListedChapter | undefined;
  /** From 0; -1 for a chapter that isn't in the outline. */
  position(chapter: { id?: string | undefined; index?: number | undefined }): number;
}

const lists = new WeakMap<readonly VolumeState[], ChapterList>();
const NO_VOLUMES: readonly VolumeState[] = [];

export function chapterList(volumes: readonly VolumeState[] = NO_VOLUMES): ChapterList {
  let list = lists.get(volumes);
  if (!list) {
    list = makeList(volumes);
    lists.set(volumes, list);
  }
  return list;
}

function makeList(volumes: readonly VolumeState[]): ChapterList {
  const all = volumes.flatMap(({ chapters }, volumeIndex) => chapters.map((chapter) => ({ ...chapter, volumeIndex })));
  const byId = new Map<string, number>();
  const byIndex = new Map<number, number>();
  for (const [at, { id, index }] of all.entries()) {
    if (id && !byId.has(id)) byId.set(id, at);
    if (!byIndex.has(index)) byIndex.set(index, at);
  }
  const position: ChapterList["position"] = ({ id, index }) => (id ? byId.get(id) : byIndex.get(index ?? 0)) ?? -1;
  return {
    all,
    position,
    find: (chapter) => all[position(chapter)],
    atIndex: (index) => all[byIndex.get(index) ?? -1],
  };
}

export function firstUnwritten({ all }: ChapterList): ListedChapter | undefined {
  return all.find(({ written }) => !written);
}
