/** Rescues what the author typed and never saved: the page hands it over as it goes, and gets it back when it starts. */
import type { KeyValueStore, ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { validateDraftPayload } from "../message-checks.ts";
import type { DraftText, StudioDrafts } from "../studio-protocol.ts";

/** By what they are drafts of. */
type DraftMap = Map<string, DraftText>;

/**
 * The book may be open in another window, too, which has its own drafts in the same place. By store and key: the drafts as
 * this window's page knows them.
 */
const known = new WeakMap<KeyValueStore, Map<string, DraftMap>>();

function knownIn(kv: KeyValueStore): Map<string, DraftMap> {
  const maps = known.get(kv) ?? new Map<string, DraftMap>();
  known.set(kv, maps);
  return maps;
}

function readMap(kv: KeyValueStore, key: string): DraftMap {
  const stored = validateDraftPayload(kv.get(key));
  return stored ? toMap(stored) : new Map();
}

/** Undefined when there are none. What is stored is looked at like any message. */
export function readDrafts({ adapter: { kv } }: ProjectContext, key: string): StudioDrafts | undefined {
  const drafts = readMap(kv, key);
  knownIn(kv).set(key, drafts);
  return drafts.size > 0 ? fromMap(drafts) : undefined;
}

/** What can't be read as drafts changes nothing; empty drafts clear the entry. */
export async function storeDrafts(ctx: ProjectContext, key: string, payload: unknown): Promise<void> {
  const { kv } = ctx.adapter;
  const sent = validateDraftPayload(payload);
  if (!sent) return;
  const own = toMap(sent);
  const drafts = withOthers(own, knownIn(kv).get(key) ?? new Map(), readMap(kv, key));
  const wanted = [...drafts.keys()];
  // Older drafts would pass for unsaved text that the author has long since saved.
  await kv.delete(key);
  while (drafts.size > 0) {
    await kv.set(key, fromMap(drafts));
    if (kv.get(key) !== undefined) break;
    // All books share a few megabytes: better to lose the copy of one long document than those of all.
    shortenLongest(drafts);
  }
  // What found no room is new the next time.
  for (const name of wanted) if (!drafts.has(name)) own.delete(name);
  knownIn(kv).set(key, own);
}

/** A text that a task hands over. False when the author has unsaved text of that chapter, or there is no room. */
export async function addChapterDraft(
  { adapter: { kv } }: ProjectContext,
  key: string,
  draft: StudioDrafts["chapters"][number],
): Promise<boolean> {
  const drafts = readMap(kv, key);
  const name = nameOfChapter(draft);
  if (drafts.has(name)) return false;
  await kv.set(key, fromMap(drafts.set(name, draft)));
  return readMap(kv, key).get(name)?.current === draft.current;
}

/** A draft that this page hasn't touched since it last spoke stays as it is stored: another window may have gone on. */
function withOthers(own: DraftMap, before: DraftMap, stored: DraftMap): DraftMap {
  const names = new Set([...own.keys(), ...stored.keys()]);
  return new Map(
    [...names].flatMap((name) => {
      const isUntouched = own.get(name)?.current === before.get(name)?.current;
      const draft = (isUntouched ? stored : own).get(name);
      return draft ? [[name, draft]] : [];
    }),
  );
}

/**
 * What the author typed comes before what he began with: without that, saving only asks him once more. A draft that has
 * given it up already goes.
 */
function shortenLongest(drafts: DraftMap): void {
  const length = ({ current, baseline }: DraftText) => current.length + baseline.length;
  const [name = "", longest] = [...drafts].reduce((a, b) => (length(b[1]) > length(a[1]) ? b : a));
  if (longest?.baseline) drafts.set(name, { ...longest, baseline: "" });
  else drafts.delete(name);
}

const [DOC, CHAPTER, MATERIAL] = ["doc ", "chapter ", "material "];

const nameOfChapter = ({ id, index }: StudioDrafts["chapters"][number]) => CHAPTER + (id || index);

function toMap({ docs, chapters, materials }: StudioDrafts): DraftMap {
  return new Map([
    ...Object.entries(docs).map(([kind, draft]): [string, DraftText] => [DOC + kind, draft]),
    ...chapters.map((draft): [string, DraftText] => [nameOfChapter(draft), draft]),
    ...materials.map((draft): [string, DraftText] => [`${MATERIAL}${draft.scope ?? ""}/${draft.name}`, draft]),
  ]);
}

function fromMap(drafts: DraftMap): StudioDrafts {
  const of = (group: string) => [...drafts].filter(([name]) => name.startsWith(group));
  return {
    docs: Object.fromEntries(of(DOC).map(([name, draft]) => [name.slice(DOC.length), draft])),
    // They went in with their addresses.
    chapters: of(CHAPTER).map(([, draft]) => draft as StudioDrafts["chapters"][number]),
    materials: of(MATERIAL).map(([, draft]) => draft as StudioDrafts["materials"][number]),
  };
}
