/** On the phone each call of the device takes its time, and a change of structure moves every file behind it. */
import { expect, test } from "vitest";
import { loadProject } from "../../../src/platform/book/project-loader.ts";
import { NativeFileStore } from "../../../src/platform/native/native-file-store.ts";
import { chapterFileName } from "../../../src/platform/store-paths.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { bookFiles, ROOT } from "../../../testing/written-book.ts";
import type { StructureOp } from "../outline/structure-ops.ts";
import { settleInterruptedRestructure } from "./interrupted-restructure.ts";
import { applyStructureOp } from "./structure-commands.ts";

/**
 * The book's paths go below `quillery/` on the phone, which is why the expectations on its
 * snapshot use that prefix, too.
 */
function phoneWith(files: Readonly<Record<string, string>>): SimulatedPhone {
  const phone = Object.assign(new SimulatedPhone(), { access: "all files" });
  for (const [path, text] of Object.entries(files)) phone.copyIn(`quillery/${path}`, text);
  return phone;
}

/**
 * Launches the phone anew and loads the book from it, so nothing in memory survives from an
 * earlier change. The answer given takes the first choice of the question.
 */
async function change(phone: SimulatedPhone, op: StructureOp): Promise<void> {
  const { context } = await createTestContext({ projectRoot: ROOT, answers: [({ choices }) => choices?.[0]] });
  context.adapter.fs = new NativeFileStore(phone.launch());
  const project = await loadProject(context.adapter.fs, ROOT);
  // Loading has made calls of its own; from here on only the change is counted.
  phone.calls.length = 0;
  await applyStructureOp(context, project, op);
}

/** Chapters and documents without what a cut-off write left, and with one name for the id that was drawn. */
function bookOn(phone: SimulatedPhone): Record<string, string> {
  const files = Object.entries(phone.snapshot()).filter(([path]) => !/\/\.novel\/|~tmp$/.test(path));
  // Ids of eight equal characters come from the fixtures and stay, such as `cid:aaaaaaaa`. Others,
  // say `cid:k3x9q2mf`, become `cid:new`, because the inserted chapter draws a different id in
  // each run and the books could not be compared.
  return JSON.parse(JSON.stringify(Object.fromEntries(files)).replace(/cid:(?!(.)\1{7})\w{8}/g, "cid:new"));
}

const FRONT: StructureOp = { kind: "insert", volumeIndex: 0, beforeId: "aaaaaaaa", title: "楔子" };

test("a chapter in front costs a copy and a rename of each file behind it", async () => {
  const chapters = Array.from({ length: 100 }, (_, at) => {
    const id = at ? `b${String(at).padStart(7, "0")}` : "aaaaaaaa";
    return { title: `夜${at}`, id, path: `${ROOT}/chapters/${chapterFileName(at + 1, `夜${at}`)}` };
  });
  const cards = chapters.map(({ title, id }, at) => `### 第${at + 1}章 ${title} <!-- cid:${id} -->\n`);
  const phone = phoneWith({
    [`${ROOT}/novel.json`]: "{}",
    [`${ROOT}/outline.md`]: `## 第1卷 长夜\n\n${cards.join("\n")}`,
    ...Object.fromEntries(chapters.map(({ title, id, path }) => [path, `<!-- cid:${id} -->\n${title}的正文\n`])),
  });
  // The new chapter takes number 1, so all 100 files move up by one and 夜99 goes from 100 to 101.
  await change(phone, FRONT);
  expect(phone.snapshot()[`quillery/${ROOT}/chapters/101-夜99.md`]).toContain("夜99的正文");
  // A copy and a rename for each of 100 files make 200 calls. The limit of 300 leaves less than
  // one further call per chapter for backup, record and documents.
  expect(phone.calls.length).toBeLessThan(chapters.length * 3);
});

test("wherever the phone gives up, the book is changed as a whole or not at all", async () => {
  const files = bookFiles();
  const untouched = phoneWith(files);
  const before = bookOn(untouched);
  await change(untouched, FRONT);
  const after = bookOn(untouched);
  expect(after).not.toEqual(before);
  // Each round lets one more write through than the last. The loop ends with the first round in
  // which the change runs to its end without a failure.
  for (let lived = 0, died = true; died; lived++) {
    const phone = phoneWith(files);
    died = false;
    let calls = 0;
    // With `lived` at 2, the third writing call fails. From then on every call fails, reads
    // included, so the change can't undo itself either and has to leave that to the next start.
    phone.beforeCall = ({ name }) => {
      if (/^files\.(writeFile|rename|deleteFile)$/.test(name)) calls++;
      died ||= calls > lived;
      if (died) throw new Error("EIO: I/O error");
    };
    // The change is expected to fail here; what counts is the state that it leaves.
    await change(phone, FRONT).catch(() => {});
    phone.beforeCall = undefined;
    // Stands for the next start of the program: the phone works again, and the unfinished change
    // is settled from what is on the disk.
    await settleInterruptedRestructure({ fs: new NativeFileStore(phone.launch()), root: ROOT });
    // The number of writes in the message tells at which point a half-changed book was left.
    expect([before, after], `after ${lived} writes`).toContainEqual(bookOn(phone));
  }
});
