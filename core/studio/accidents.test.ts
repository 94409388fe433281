import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { listChapters } from "../../src/platform/book/chapter-store.ts";
import type { Project } from "../../src/platform/book/project.ts";
import { loadProjectCached } from "../../src/platform/book/project-loader.ts";
import { NativeFileStore } from "../../src/platform/native/native-file-store.ts";
import { BIBLE } from "../../testing/book-at-work.ts";
import { randomFrom } from "../../testing/random.ts";
import type { Question } from "../../testing/scripted-author.ts";
import { type ScriptedProvider, startScriptedProvider } from "../../testing/scripted-provider.ts";
import { SimulatedPhone } from "../../testing/simulated-device.ts";
import { createTestContext, memoryPageStorage, type TestContext } from "../../testing/test-context.ts";
import { BOOK, bookFiles, ROOT } from "../../testing/written-book.ts";
import { BatchController } from "../ai/batch/batch-controller.ts";
import { releaseTaskLock } from "../ai/task-lock.ts";
import { COST_NOTICE_KV_KEY } from "../ai/usage/cost-notice.ts";
import { batchGenerate } from "../chapters/batch/batch-commands.ts";
import { runBatch } from "../chapters/batch/run-batch.ts";
import { continueChapter } from "../chapters/continue-chapter.ts";
import { fixNameDriftAll } from "../checks/names/replace-name.ts";
import { type OutlineChapter, outlineChapters } from "../project/outline/outline-model.ts";
import type { StructureOp } from "../project/outline/structure-ops.ts";
import { applyStructureOp } from "../project/restructure/structure-commands.ts";
import type { BookDesk } from "./studio-desk.ts";
import type { StudioMessage } from "./studio-protocol.ts";
import { saveText } from "./writing/save-text.ts";

/** Every text that the author wrote or accepted carries a mark of its own. */
const marksIn = (text: string): string[] => text.match(/〔\d+〕/g) ?? [];
const NOTES = "【前情提要】\n他走了。\n【人物状态】\n无\n【知情边界】\n无";

let provider: ScriptedProvider;
let written = 0;
beforeAll(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  provider = await startScriptedProvider(({ body }) => {
    const isNotes = body.messages[1].content.includes("请依次输出【前情提要】");
    return isNotes ? NOTES : `他走到河边，停下来看水。〔${++written}〕\n【——正文结束，以下为章后记账——】\n${NOTES}`;
  });
});
afterAll(() => provider.dispose());

interface Visit extends TestContext {
  project: Project;
  chapter: OutlineChapter;
  /** Marks of what is the author's from now on. */
  keep(text: string): void;
}

const restructure =
  (op: (id: string) => StructureOp) =>
  ({ context, project, chapter }: Visit) =>
    applyStructureOp(context, project, op(chapter.id ?? ""));

const WORK: ((visit: Visit) => Promise<unknown>)[] = [
  async ({ context, project, chapter, keep }) => {
    const text = `他在灯下写了很久。〔${++written}〕`;
    const post = (message: StudioMessage) => message.type === "saved" && message.ok && keep(text);
    const edit = { kind: "chapter", id: chapter.id, index: chapter.index, text, baseline: "", force: true };
    await saveText({ ctx: context, project, post } as unknown as BookDesk, edit);
  },
  ({ context, chapter: { id } }) => continueChapter(context, { chapterId: id }),
  ({ context }) => batchGenerate(context, new BatchController(context, runBatch)),
  ({ context }) => fixNameDriftAll(context, { replaceFrom: "他", replaceTo: "林舟" }),
  restructure((beforeId) => ({ kind: "insert", volumeIndex: 0, beforeId, title: "夜" })),
  restructure((id) => ({ kind: "move", id, volumeIndex: 0, beforeId: "aaaaaaaa" })),
  restructure((id) => ({ kind: "rename", id, title: "夜" })),
  restructure((id) => ({ kind: "remove", id })),
];

const FILES = bookFiles({
  ...BIBLE,
  "outline.md": `${BOOK["outline.md"]}\n### 第4章 过河 <!-- cid:dddddddd -->\n\n水涨了。\n`,
  "chapters/001-开端.md": "<!-- cid:aaaaaaaa -->\n他进了城。〔901〕\n",
  "chapters/002-追兵.md": "<!-- cid:bbbbbbbb -->\n他听见马蹄声。〔902〕\n",
  "chapters/003-翻墙.md": "<!-- cid:cccccccc -->\n他翻过了墙。〔903〕\n",
});

test.each([1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12])(
  "a phone that ends the program again and again costs the author no text, and no chapter gets another's: life %i",
  async (seed) => {
    const random = randomFrom(seed * 7919);
    const phone = Object.assign(new SimulatedPhone(), { access: "all files" });
    for (const [path, text] of Object.entries(FILES)) phone.copyIn(`quillery/${path}`, text);
    const storage = memoryPageStorage();
    /** From each mark to its chapter; "" for a model's text, which may be for any. */
    const owners = new Map([
      ["〔901〕", "aaaaaaaa"],
      ["〔902〕", "bbbbbbbb"],
      ["〔903〕", "cccccccc"],
    ]);
    let isDead = false;

    const start = async () => {
      isDead = false;
      phone.beforeCall = undefined;
      releaseTaskLock();
      const answer = ({ kind, choices, diff }: Question) => {
        if (isDead) return undefined;
        if (diff) for (const mark of marksIn(diff.modified)) owners.set(mark, owners.get(mark) ?? "");
        if (choices?.includes("仍然存入")) return "仍然存入";
        return kind === "diff" ? "accept" : choices?.[0];
      };
      const device = await createTestContext({
        projectRoot: ROOT,
        storage,
        answers: Array(40).fill(answer),
        settings: { baseUrl: provider.baseUrl, beatsRollingGenerate: false, wordCountTolerance: 0 },
        secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
        fetch,
      });
      Object.assign(device.context.adapter, { fs: new NativeFileStore(phone.launch()) });
      await device.context.adapter.kv.set(COST_NOTICE_KV_KEY, true);
      const project = await loadProjectCached(device.context);
      if (!project) throw new Error("The book is gone.");
      return { ...device, project };
    };

    for (let day = 1; day <= 6; day++) {
      const device = await start();
      const chapters = outlineChapters(device.project.outline);
      const chapter = chapters[random(chapters.length)];
      if (!chapter) break;
      let callsLeft = random(120);
      phone.beforeCall = () => {
        isDead ||= callsLeft-- === 0;
        if (isDead) throw new Error("（程序已退出）");
      };
      const keep = (text: string) => {
        if (!isDead) for (const mark of marksIn(text)) owners.set(mark, chapter.id ?? "");
      };
      await WORK[random(WORK.length)]?.({ ...device, chapter, keep }).catch(() => {});

      const { project } = await start();
      const files = Object.entries(phone.snapshot()).filter(([path]) => !/structure-backup|~tmp/.test(path));
      const all = files.map(([, text]) => text).join("");
      expect([...owners.keys()].filter((mark) => !all.includes(mark))).toEqual([]);
      for (const { id, content } of await listChapters(project, { strict: true })) {
        for (const mark of marksIn(content)) expect(owners.get(mark) || id).toBe(id);
      }
    }
  },
);
