/**
 * What a book remembers of the databases that know its source work: which address answered, which ones failed a moment
 * ago, and under which number the work is kept there. It is a memory, no truth: a damaged one counts as empty.
 */
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { readTextOrEmpty } from "../../../src/platform/file-store.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { FANDOM_SOURCE_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { sourceWorkTitle } from "../../project/bible/fandom-archive.ts";
import { isRecord, parseJsonRecord } from "../../text/json-record.ts";

export interface FandomSourceRecord {
  version: 1;
  /** The Bangumi address that answered last. */
  bangumi?: string;
  /** The address that answered last, for each encyclopedia. */
  wiki?: Record<string, string>;
  /** When an address failed last, in milliseconds since the epoch. */
  failed?: Record<string, number>;
  /** Source work → its number at Bangumi. */
  subjects?: Record<string, number>;
}

const SOURCE_FAILURE_COOLDOWN_MS = 600_000;

export async function readFandomSourceRecord(ctx: ProjectContext): Promise<FandomSourceRecord> {
  return ctx.projectRoot
    ? parseRecord(await readTextOrEmpty(ctx.adapter.fs, recordPath(ctx.projectRoot)))
    : { version: 1 };
}

/** Adds to the record; `failed` replaces what stands there unless it is to be merged. False when nothing was written. */
export async function writeFandomSourceRecord(
  ctx: ProjectContext,
  patch: Partial<FandomSourceRecord>,
  options: { mergeFailed?: boolean } = {},
): Promise<boolean> {
  const { projectRoot } = ctx;
  if (!projectRoot) return false;
  try {
    await updateTextFile(ctx.adapter.fs, recordPath(projectRoot), (text) => {
      const current = parseRecord(text);
      const added = cleanRecord({ ...patch });
      return JSON.stringify({
        version: 1,
        bangumi: added.bangumi ?? current.bangumi,
        wiki: merge(current.wiki, added.wiki),
        failed: patch.failed && !options.mergeFailed ? added.failed : merge(current.failed, added.failed),
        subjects: merge(current.subjects, added.subjects),
      } satisfies FandomSourceRecord);
    });
    return true;
  } catch {
    return false;
  }
}

/** The number that a source work has at Bangumi. */
export function recordedSubject(record: FandomSourceRecord, sourceWork: string): number | undefined {
  const name = workName(sourceWork);
  return record.subjects && Object.hasOwn(record.subjects, name) ? record.subjects[name] : undefined;
}

export async function recordSourceFailure(ctx: ProjectContext, address: string): Promise<void> {
  await writeFandomSourceRecord(ctx, { failed: { [address]: Date.now() } }, { mergeFailed: true });
}

/** A time that is still to come was written by a clock that ran ahead, and says nothing. */
export function failedRecently(failed: FandomSourceRecord["failed"], address: string, now = Date.now()): boolean {
  const time = failed && Object.hasOwn(failed, address) ? failed[address] : undefined;
  return time !== undefined && time <= now && now - time < SOURCE_FAILURE_COOLDOWN_MS;
}

const recordPath = (root: string) => joinPath(root, FANDOM_SOURCE_FILE);

/** Authors write the same work with its 《》 or without, and notes below it. */
const workName = (source: string) => sourceWorkTitle({ source });

const parseRecord = (text: string) => cleanRecord(parseJsonRecord(text) ?? {});

function cleanRecord(stored: Record<string, unknown>): FandomSourceRecord {
  const isTime = (value: unknown): value is number => Number.isFinite(value);
  const subjects = members(stored.subjects, (value): value is number => isTime(value) && value > 0);
  return {
    version: 1,
    bangumi: typeof stored.bangumi === "string" ? stored.bangumi : undefined,
    wiki: members(stored.wiki, (value) => typeof value === "string"),
    failed: members(stored.failed, isTime),
    subjects: subjects && Object.fromEntries(Object.entries(subjects).map(([name, id]) => [workName(name), id])),
  };
}

function members<Value>(
  stored: unknown,
  isValue: (value: unknown) => value is Value,
): Record<string, Value> | undefined {
  const kept = Object.entries(isRecord(stored) ? stored : {}).filter((entry): entry is [string, Value] =>
    isValue(entry[1]),
  );
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}

function merge<Value>(
  current?: Record<string, Value>,
  added?: Record<string, Value>,
): Record<string, Value> | undefined {
  return current && added ? { ...current, ...added } : (added ?? current);
}
