/** Rescues what the author typed and never saved: the page hands it over as it goes, and gets it back when it starts. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { validateDraftPayload } from "../message-checks.ts";
import type { DraftText, StudioDrafts } from "../studio-protocol.ts";

/** Undefined when there are none. What is stored is looked at like any message. */
export function readDrafts(ctx: ProjectContext, key: string): StudioDrafts | undefined {
  const drafts = validateDraftPayload(ctx.adapter.kv.get(key));
  return drafts && !isEmpty(drafts) ? drafts : undefined;
}

/** What can't be read as drafts changes nothing; empty drafts clear the entry. */
export async function storeDrafts(ctx: ProjectContext, key: string, payload: unknown): Promise<void> {
  const { kv } = ctx.adapter;
  let drafts = validateDraftPayload(payload);
  if (!drafts) return;
  // Older drafts would pass for unsaved text that the author has long since saved.
  await kv.delete(key);
  while (!isEmpty(drafts)) {
    await kv.set(key, drafts);
    if (kv.get(key) !== undefined) return;
    // All books share a few megabytes: better to lose the copy of one long document than those of all.
    drafts = shortenLongest(drafts);
  }
}

function isEmpty({ docs, chapters, materials }: StudioDrafts): boolean {
  return Object.keys(docs).length === 0 && chapters.length === 0 && materials.length === 0;
}

/**
 * What the author typed comes before what he began with: without that, saving only asks him once more. A draft that has
 * given it up already goes.
 */
function shortenLongest({ docs, chapters, materials }: StudioDrafts): StudioDrafts {
  const all: DraftText[] = [...Object.values(docs), ...chapters, ...materials];
  const length = (draft: DraftText) => draft.current.length + draft.baseline.length;
  const longest = all.reduce((a, b) => (length(b) > length(a) ? b : a));
  const shorten = <Draft extends DraftText>(draft: Draft): Draft[] => {
    if (draft !== longest) return [draft];
    return draft.baseline ? [{ ...draft, baseline: "" }] : [];
  };
  return {
    docs: Object.fromEntries(
      Object.entries(docs).flatMap(([kind, draft]) => shorten(draft).map((shorter) => [kind, shorter])),
    ),
    chapters: chapters.flatMap(shorten),
    materials: materials.flatMap(shorten),
  };
}
