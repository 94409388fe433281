/** What touches many files: a book that comes or goes, a change of its structure. */
import { unzipSync, zipSync } from "fflate";
import { replaceChapterSummary } from "../../core/project/outline/chapter-header.ts";
import {
  chapterIndexList,
  locateChapterBlock,
  parseOutlineBlocks,
  serializeOutlineBlocks,
} from "../../core/project/outline/outline-blocks.ts";
import { applyOutlineOp, type StructureOp } from "../../core/project/outline/structure-ops.ts";
import { prepareSaveOutline } from "../../core/project/restructure/outline-commit.ts";
import { planRestructure } from "../../core/project/restructure/restructure-plan.ts";
import { applyStructureOp } from "../../core/project/restructure/structure-commands.ts";
import { readStructureSnapshot } from "../../core/project/restructure/structure-snapshot.ts";
import { listChapters } from "../../src/platform/book/chapter-store.ts";
import { streamProjectBackup } from "../../src/platform/zip/project-backup.ts";
import { importProjectZip } from "../../src/platform/zip/project-import.ts";
import { crc32 } from "../../src/platform/zip/zip-format.ts";
import { zipFile } from "../../src/platform/zip/zip-source.ts";
import { type Bytes, createZipWriter } from "../../src/platform/zip/zip-writer.ts";
import { longBookChapterId, longBookFiles } from "../../testing/long-book.ts";
import { unpackZip } from "../../testing/zip-files.ts";
import { bookFiles, type Device, openDevice, openLongBook, ROOT, storeFiles, VERSIONS } from "../book.ts";
import { peakMemory } from "../memory.ts";
import type { Row, Work } from "../row.ts";

/**
 * Shared by the row that carries the change out and the row that plans it, so that both speak of
 * the same change.
 */
const insertFirst: StructureOp = {
  kind: "insert",
  volumeIndex: 0,
  beforeId: longBookChapterId(1),
  title: "楔子",
};

/** As a download takes it in. */
async function zipOf(run: (sink: (chunks: readonly Bytes[]) => void) => Promise<void>): Promise<Blob> {
  const parts: Blob[] = [];
  // Each batch is copied into a Blob as it arrives, so the arrays may be let go or filled anew
  // once the sink returns. The parts keep the order of arrival, which a zip needs because its
  // directory holds offsets.
  await run((chunks) => void parts.push(new Blob([...chunks])));
  return new Blob(parts, { type: "application/zip" });
}

interface StoredBook extends Pick<Row, "id" | "title" | "bound"> {
  versions: number;
  begin(device: Device): Work | Promise<Work>;
}

/** Work on a device that holds the book with so many versions of each chapter. */
function withVersions({ versions, begin, ...facts }: StoredBook): Row {
  // What is left of the fields is id, title and bound; versions and begin are used in prepare and
  // don't reach the row.
  return {
    ...facts,
    growth: "linear",
    async prepare(chapters) {
      const device = openDevice();
      await storeFiles(device.fs, bookFiles(ROOT, { chapters, versions }));
      return begin(device);
    },
  };
}

function backUp(device: Device): Work {
  let zip = new Blob();
  const run = async () => {
    zip = await zipOf((sink) => streamProjectBackup(device.fs, ROOT, sink));
  };
  // The size is read when findings is called, so a run has to have made the zip by then; until one
  // has, the size is 0.
  return { run, findings: async () => [await peakMemory(device, zip.size, run)] };
}

async function importZip(device: Device): Promise<Work> {
  const { fs } = device;
  // The zip is made from the stored book, which is then deleted, so that the first import meets no
  // files of that book. The reset deletes what an import wrote for the same reason.
  const zip = await zipOf((sink) => streamProjectBackup(fs, ROOT, sink));
  await fs.delete(ROOT);
  const run = async () => importProjectZip(fs, zipFile(zip), ROOT);
  const reset = () => fs.delete(ROOT);
  return { run, reset, findings: async () => [await peakMemory(device, zip.size, run)] };
}

/**
 * The title says "the same", so a row with these facts has to follow directly after the one with
 * full histories.
 */
const ONE_VERSION = { title: "the same with one version of each chapter", bound: 2000, versions: 1 };

const backups = [
  // 34,000 files of 300 MB. The browser's database alone takes two seconds to hand them out, and five to take them in.
  withVersions({ id: "back-up", title: "back up to a zip", bound: 8000, versions: VERSIONS, begin: backUp }),
  withVersions({ id: "back-up-one", ...ONE_VERSION, begin: backUp }),
  withVersions({ id: "import-zip", title: "import that zip", bound: 8000, versions: VERSIONS, begin: importZip }),
  withVersions({ id: "import-zip-one", ...ONE_VERSION, begin: importZip }),
];

/** However long the book is. */
const MOST_CALLS = 100;

const insert: Row = {
  id: "insert-chapter",
  title: "insert a chapter at the front",
  bound: 2000,
  growth: "linear",
  async prepare(chapters) {
    const { context, project, calls } = await openLongBook({ chapters });
    return {
      run: () => applyStructureOp(context, project, insertFirst),
      async reset() {
        // The studio shows every chapter, after each change anew.
        await listChapters(project);
        // The listing makes calls of its own, so the list is emptied after it and not before.
        calls.length = 0;
      },
      findings: () => {
        const { length } = calls;
        // With one call for each chapter, the limit would be reached at a hundred chapters. The
        // files have to go through the store in batches.
        return [{ text: `${length} store calls`, holds: length < MOST_CALLS }];
      },
    };
  },
};

const plan: Row = {
  id: "plan-insert",
  title: "plan that change",
  bound: 500,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { project } = await openLongBook({ chapters });
    const snapshot = await readStructureSnapshot(project);
    const blocks = parseOutlineBlocks(snapshot.outlineRaw);
    // Taken before the change, because applyOutlineOp alters these same blocks. In the other order
    // the new chapter would be on both sides of the plan.
    const before = chapterIndexList(blocks);
    applyOutlineOp(blocks, insertFirst);
    const afterOutlineRaw = serializeOutlineBlocks(blocks);
    return { run: () => planRestructure({ ...snapshot, before, afterOutlineRaw, meta: project.meta }) };
  },
};

const beats: Row = {
  id: "accept-beats",
  title: "accept new scene beats for one chapter",
  bound: 1000,
  growth: "linear",
  async prepare(chapters) {
    const { context, project, calls } = await openLongBook({ chapters });
    const id = longBookChapterId(chapters / 2);
    let drafts = 0;
    const accept = async () => {
      const blocks = parseOutlineBlocks(project.rawDocs.outline);
      const { block } = locateChapterBlock(blocks, id);
      // The block belongs to blocks, so changing it here is enough for the save below to see it.
      // The counter makes each draft a new text; the same one twice would be no change to accept.
      block.body = replaceChapterSummary(block.body, `- 节拍：第${++drafts}稿 ｜ 目标：出城 ｜ 约800字`);
      const prepared = await prepareSaveOutline(context, project, blocks);
      await prepared.commit();
    };
    // The studio has looked at every chapter long before the author accepts anything.
    await accept();
    // From here on the list holds the calls of the runs, without those of the first acceptance.
    calls.length = 0;
    return {
      run: accept,
      findings: () => {
        // Counts paths and not calls: one batch with three chapter files gives 3. The pattern
        // takes files directly under chapters whose names begin with a digit.
        const { length } = calls.flatMap(({ paths }) => paths.filter((path) => /\/chapters\/\d/.test(path)));
        return [{ text: `${length || "no"} chapter files touched`, holds: length === 0 }];
      },
    };
  },
};

/** The book's texts, with no store in between. */
function entries(chapters: number): { name: string; data: Bytes }[] {
  return [...longBookFiles({ chapters })].map(({ path, text }) => ({
    name: path,
    data: new TextEncoder().encode(text),
  }));
}

const writeZip: Row = {
  id: "write-zip",
  title: "write the zip alone",
  growth: "linear",
  prepare(chapters) {
    const files = entries(chapters);
    const byName = Object.fromEntries(files.map(({ name, data }) => [name, data]));
    const write = () => {
      // A new writer for each zip. The list is filled from left to right, so finish is called
      // after the last add; a zip has its directory at the end, and that lists the entries before
      // it.
      const writer = createZipWriter();
      return new Blob([...files.flatMap((file) => writer.add(file)), ...writer.finish()]);
    };
    // Level 0 makes the package store the texts uncompressed. Its result goes into a Blob because
    // ours ends in one too.
    const theirs = () => new Blob([zipSync(byName, { level: 0 })]);
    return { run: write, rivals: [{ name: "fflate", what: "the same", ours: write, theirs }] };
  },
};

const readZipRow: Row = {
  id: "read-zip",
  title: "read the zip alone",
  growth: "linear",
  prepare(chapters) {
    const byName = Object.fromEntries(entries(chapters).map(({ name, data }) => [name, data]));
    // Made once, outside the time, and by the package: both sides read the same bytes.
    const zip = zipSync(byName, { level: 0 });
    const read = async () => unpackZip(zip);
    // The package doesn't look whether an entry is intact, so that is added: a backup must not come back damaged.
    const theirs = () => Object.values(unzipSync(zip)).map((data) => crc32(data));
    return { run: read, rivals: [{ name: "fflate", what: "the same", ours: read, theirs }] };
  },
};

export const MOVE_ROWS = [...backups, writeZip, readZipRow, insert, plan, beats];
