/** What a new state of the book means for the texts that are open: chapters move, vanish and get ids; materials, too. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import type { ChapterList } from "../chapter-list.ts";
import { type ChapterSession, chapterKey, type MaterialSession, materialKey } from "./edit-session.ts";

interface Matched<Session> {
  /** By their keys of today. */
  sessions: Map<string, Session>;
  /** Those whose text has no place in the book any more. */
  gone: Session[];
}

/**
 * Finds each session's chapter in the new outline and gives it that chapter's number and id. An id that the outline no
 * longer knows is given up when the chapter at the session's number has none: its marker was deleted, not the chapter.
 */
export function matchChapters(sessions: Iterable<ChapterSession>, chapters: ChapterList): Matched<ChapterSession> {
  const matched: Matched<ChapterSession> = { sessions: new Map(), gone: [] };
  for (const session of sessions) {
    const byId = session.id ? chapters.find(session) : undefined;
    const byIndex = chapters.atIndex(session.index);
    const chapter = byId ?? (session.id && byIndex?.id ? undefined : byIndex);
    if (!chapter) {
      matched.gone.push(session);
      continue;
    }
    session.id = chapter.id;
    session.index = chapter.index;
    const key = chapterKey(session);
    const other = matched.sessions.get(key);
    // Two that turn out to be one chapter: the one without unsaved edits goes.
    const [kept, dropped] = other?.dirty ? [other, session] : [session, other];
    matched.sessions.set(key, kept);
    if (dropped) matched.gone.push(dropped);
  }
  return matched;
}

export type ListedMaterials = StudioState["materials"];

/**
 * Only what some state has listed can vanish: a material that is being created isn't in a state that was under way. One
 * whose name has just appeared among the materials for all books, or in this book, was moved there.
 */
export function matchMaterials(
  sessions: Iterable<MaterialSession>,
  materials: ListedMaterials,
  before: ListedMaterials = [],
): Matched<MaterialSession> {
  const now = new Set(materials.map(materialKey));
  const earlier = new Set(before.map(materialKey));
  const matched: Matched<MaterialSession> = { sessions: new Map(), gone: [] };
  for (const session of sessions) {
    if (!now.has(materialKey(session)) && session.listed) {
      const moved = materialKey({ name: session.name, scope: session.scope ? "" : "global" });
      if (session.benchmark || !now.has(moved) || earlier.has(moved)) {
        matched.gone.push(session);
        continue;
      }
      session.scope = session.scope ? "" : "global";
    }
    const key = materialKey(session);
    session.listed ||= now.has(key);
    matched.sessions.set(key, session);
  }
  return matched;
}

/** How many chapters stay at hand beside the open one and those with unsaved edits. */
const CACHED_CHAPTERS = 20;

/** Without the chapters that were opened longest ago. The map's order is that of their last opening. */
export function pruneChapters(sessions: Map<string, ChapterSession>, open: ChapterSession | undefined): void {
  const idle = [...sessions].filter(([, session]) => !session.dirty && session !== open);
  for (const [key] of idle.slice(0, -CACHED_CHAPTERS)) sessions.delete(key);
}
