import { expect, test } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { stageCanonPatch } from "../../project/canon/staged-patches-file.ts";
import { applyCanonPatches } from "./apply-patches.ts";

const STAGE = "materials/设定补丁-暂存.md";
const sections = {
  people: ["苏瑶：位置 雁门关；状态 左臂负伤"],
  entities: ["寒铁令：物品，别名：铁令、令牌"],
  timeline: ["故事日 12：苏瑶夜出雁门关"],
  foreshadow: ["玉佩：埋设，刻着前朝年号"],
};
const FILES = bookFiles({ "state.md": "## 林青\n还没想好\n", "foreshadowing.md": "## 伏笔：旧案\n- 状态：已回收\n" });

async function stagedBook(files = FILES) {
  const device = await openTestBook(files);
  await stageCanonPatch(device.context, device.project, { index: 12, title: "夜", sections, manualText: "" });
  return { ...device, texts: () => device.notices.map(({ text }) => text) };
}

test("four documents take what the chapter brought, and its block goes", async () => {
  const { context, project, author, read, texts } = await stagedBook();
  author.expect("accept", "accept", "accept", "accept");
  await applyCanonPatches(context);
  expect(author.questions.map(({ diff }) => diff?.canRegenerate)).toEqual([false, false, false, false]);
  expect(texts()).toEqual(["设定补丁已并账（第12章）：人物状态 +1、实体词表 +1、故事内时间线 +1、伏笔台账 +1。"]);
  expect(read("state.md")).toContain("## 林青\n还没想好\n");
  expect(read("foreshadowing.md")).toContain("- 埋设章：12\n- 内容：刻着前朝年号");
  expect(project.meta.canonPatchThrough).toBe(12);
  expect(read(STAGE)).not.toContain("第12章");
  await applyCanonPatches(context);
  expect(texts().at(-1)).toBe("没有待并账的设定补丁。");
});

test("patches that can't be read just now are not said to be merged", async () => {
  const { context, store, texts } = await stagedBook();
  store.beforeCall = ({ path }) => {
    if (path.endsWith(STAGE)) throw new Error("设备忙");
  };
  await expect(applyCanonPatches(context)).rejects.toThrow("设备忙");
  expect(texts()).toEqual([]);
});

test("a merge that was broken off goes on where it stopped", async () => {
  const { context, author, store, read, texts } = await stagedBook();
  author.expect("accept", "accept", "reject");
  await applyCanonPatches(context);
  expect(texts()).toEqual(["已取消并账（故事内时间线）——暂存补丁原样保留，下次再并账不会丢。"]);
  expect(read(STAGE)).toContain("第12章");
  expect(Object.keys(store.snapshot()).filter((path) => path.includes("pending-"))).toEqual([]);
  author.expect("accept", "accept");
  await applyCanonPatches(context);
  expect(author.questions.slice(3).map(({ text }) => text)).toEqual([
    "并账设定补丁 · 故事内时间线",
    "并账设定补丁 · 伏笔台账",
  ]);
});

test("a patch that nobody can read is left to the author, and told of", async () => {
  const { context, project, author, read, texts } = await stagedBook();
  const nothing = { people: [], entities: [], timeline: [], foreshadow: [] };
  await stageCanonPatch(context, project, { index: 13, title: "雨", sections: nothing, manualText: "她受了伤" });
  author.expect("accept", "accept", "accept", "accept");
  await applyCanonPatches(context);
  expect(texts()[0]).toMatch(/另有 1 章补丁认不出来，原文留在暂存文件里，可在素材箱手改。$/);
  expect(read(STAGE)).toContain("- 她受了伤");
});
