/** What the shelf's flows must not do without the author's word. */
import { afterEach, expect, test, vi } from "vitest";
import { createTestContext, type TestContextOptions } from "../../../testing/test-context.ts";
import { buildZip } from "../../../testing/zip-builder.ts";
import type { ToastStack } from "../feedback/toast-stack.ts";
import { nudgeBackupOnce } from "./backup-notice.ts";
import type { HomeDeps } from "./home-deps.ts";
import { importZipBackup } from "./import-backup.ts";
import { syncFromSeriesTemplate } from "./series-flows.ts";

afterEach(() => void vi.unstubAllGlobals());

/**
 * A shelf on a test device whose toasts of all three levels land in one list, `said`. Tests can
 * therefore check the wording and the order of messages, but not their level.
 */
async function openShelf(options: TestContextOptions) {
  const device = await createTestContext(options);
  const said: string[] = [];
  const say = (text: string) => void said.push(text);
  const toasts = { info: say, warn: say, error: say } as unknown as ToastStack;
  const deps: HomeDeps = {
    ctx: device.context,
    interaction: device.author,
    toasts,
    onOpenProject: async () => true,
    onProjectRemoved: async () => {},
  };
  return { ...device, deps, said };
}

const SERIES = {
  "书/novel.json": "{}",
  "书/world.md": "旧世界\n",
  "书/characters.md": "旧人物\n",
  "global-materials/系列·天城.md": "<!-- 系列档案:world -->\n天城\n<!-- 系列档案:characters -->\n林青",
};
/**
 * The counts come from `SERIES`: 旧世界 has three characters, 天城 in the series file two.
 */
const WORLD = "世界观设定：书里 3 字 ｜ 系列 2 字";

test.each([
  ["declined, nothing is written", undefined, "旧世界\n", []],
  ["agreed, only what he ticked", "继续同步", "天城\n", ["已同步 1 份设定：世界观设定。"]],
])("settings of a series take the place of the book's own: %s", async (_, answer, world, notices) => {
  // Ticks the world and leaves the characters, which is why 旧人物 must survive even when the author
  // agrees.
  const pickWorld = ({ choices = [] }: { choices?: readonly string[] }) =>
    choices.filter((item) => item.startsWith("世界观"));
  // The answers follow the order of the questions: which series, which settings, and whether to go
  // on. An undefined last answer is the author backing out.
  const { deps, store, said, author } = await openShelf({ files: SERIES, answers: ["天城", pickWorld, answer] });
  await syncFromSeriesTemplate(deps, { root: "书", title: "书" });
  expect(author.questions[1]?.choices).toContain(WORLD);
  expect([store.text("书/world.md"), store.text("书/characters.md")]).toEqual([world, "旧人物\n"]);
  expect(said).toEqual(notices);
});

test("an import that would not fit begins nothing", async () => {
  // Leaves 10,000 bytes free, while the chapter's 10,000 characters take 30,000 bytes in UTF-8.
  // Both amounts are so small that the message shows them as 0MB.
  vi.stubGlobal("navigator", { storage: { estimate: async () => ({ usage: 990_000, quota: 1_000_000 }) } });
  const { deps, store, said } = await openShelf({});
  const zip = buildZip([
    { name: "novel.json", data: "{}" },
    { name: "a.md", data: "雨".repeat(10_000) },
  ]);
  expect(await importZipBackup(deps, new File([zip], "雨夜.zip"))).toBeUndefined();
  expect(said).toEqual([expect.stringMatching(/^存储空间不足：剩余约 0MB，导入「雨夜.zip」预计还需约 0MB。/)]);
  expect(store.snapshot()).toEqual({});
});

test("a device that can't store a whole book doesn't call the file damaged", async () => {
  const { deps, store, said } = await openShelf({});
  // Fails on the one file by its path, so the archive itself is sound and the fault lies with the
  // device.
  store.beforeCall = ({ path }) => {
    if (path.includes("a.md")) throw new Error("Maximum IPC message size exceeded.");
  };
  const zip = buildZip([
    { name: "novel.json", data: "{}" },
    { name: "a.md", data: "雨" },
  ]);
  expect(await importZipBackup(deps, new File([zip], "雨夜.zip"))).toBeUndefined();
  expect(said).toEqual(["导入没有完成：这台设备没能存下全部文件。请腾出空间后重试。"]);
  // Nothing of the book may stay behind, not even a file stored before the failure.
  expect(store.snapshot()).toEqual({});
});

test("a missing backup is mentioned once a day", async () => {
  const { context, notices } = await createTestContext({
    files: { "书/novel.json": '{"title":"雨夜"}', "书/chapters/001-雨.md": "夜深了。" },
  });
  // Only `Date` is faked; timers keep running, so asynchronous work that waits on one can't hang.
  vi.useFakeTimers({ now: new Date(2030, 0, 1, 12), toFake: ["Date"] });
  // Three calls on two days: the second call on day 1 must stay silent, which leaves two notices.
  for (const day of [1, 1, 2]) {
    vi.setSystemTime(new Date(2030, 0, day, 12));
    await nudgeBackupOnce(context, "书");
  }
  vi.useRealTimers();
  // Fourteen characters reach just past the dash, so the rest of the notice may change freely. The
  // title comes from novel.json, not from the folder 书.
  expect(notices.map(({ text }) => text.slice(0, 14))).toEqual([
    "《雨夜》还没有导出过备份——",
    "《雨夜》还没有导出过备份——",
  ]);
});
