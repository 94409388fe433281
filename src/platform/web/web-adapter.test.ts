/*
 * Builds the web adapter over page storages held in memory and checks what the author gets to
 * read: one warning for a full storage, a notice handed to the listener, and the error when no
 * project is open. The adapter opens its database at once, so a fake IndexedDB has to be in place.
 */
import "fake-indexeddb/auto";
import { expect, test, vi } from "vitest";
import { memoryPageStorage } from "../../../testing/test-context.ts";
import { ProjectContext } from "../platform-adapter.ts";
import { createWebAdapter } from "./web-adapter.ts";

test("a full page storage warns once in a run, and notices without a listener reach the console", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const storage = {
    ...memoryPageStorage(),
    setItem: () => {
      throw new Error("full");
    },
  };
  const { kv } = createWebAdapter({ storage });
  await kv.set("a", 1);
  // This write fails like the first, but adds no second warning.
  await kv.set("b", 2);
  expect(warn.mock.calls).toEqual([["[墨灯] 浏览器本地存储已满，草稿镜像可能丢失；建议导出 zip 备份项目。"]]);

  const notices: string[] = [];
  createWebAdapter({ storage, onNotice: (level, text) => void notices.push(`${level} ${text}`) }).notify.info("已保存");
  expect(notices).toEqual(["info 已保存"]);
});

test("without an open book the author is told so", () => {
  const context = new ProjectContext(createWebAdapter({ storage: memoryPageStorage() }));
  context.projectRoot = "";
  expect(() => context.requireProjectRoot()).toThrow("尚未打开项目。");
});
