import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { seedAssets, seedGlobalMaterials } from "./asset-seeding.ts";

const templates = async () => [{ path: "templates/dushi.md", text: "都市" }];
const wordLists = async () => [
  { path: "笑意词.md", text: "笑" },
  { path: "视线词.md", text: "看" },
];
const unneeded = () => Promise.reject(new Error("The texts were loaded for nothing."));

test("a new version restores the program's templates, but only adds word lists that are missing", async () => {
  const { context, store } = await createTestContext();
  const { kv } = context.adapter;
  expect(await seedAssets(store, kv, templates, "1")).toBe(true);
  expect(await seedGlobalMaterials(store, kv, wordLists, "1")).toBe(true);
  await store.writeFile(".assets/templates/dushi.md", "改");
  await store.writeFile("global-materials/笑意词.md", "改");
  await store.delete("global-materials/视线词.md");

  expect(await seedAssets(store, kv, unneeded, "1")).toBe(false);
  expect(await seedGlobalMaterials(store, kv, unneeded, "1")).toBe(false);
  expect(await seedAssets(store, kv, templates, "2")).toBe(true);
  expect(await seedGlobalMaterials(store, kv, wordLists, "2")).toBe(true);
  expect(store.snapshot()).toEqual({
    ".assets/templates/dushi.md": "都市",
    "global-materials/笑意词.md": "改",
    "global-materials/视线词.md": "看",
  });
  expect(await seedGlobalMaterials(store, kv, wordLists, "3")).toBe(false);
});

test("after a failure the next start tries again, and an edited list that can't be read stays", async () => {
  const { context, store } = await createTestContext({ files: { "global-materials/笑意词.md": "改" } });
  store.beforeCall = ({ operation }) => {
    if (operation !== "writeFile") throw new Error("EIO");
  };
  await expect(seedGlobalMaterials(store, context.adapter.kv, wordLists, "1")).rejects.toThrow("EIO");
  store.beforeCall = undefined;
  expect(await seedGlobalMaterials(store, context.adapter.kv, wordLists, "1")).toBe(true);
  expect(store.text("global-materials/笑意词.md")).toBe("改");
});
