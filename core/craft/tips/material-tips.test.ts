/*
 * Loads materials from a book and the shared folder, and checks which become tips and which are
 * reported as disabled.
 */
import { expect, test } from "vitest";
import { createTestContext } from "../../../testing/test-context.ts";
import { loadMaterialTips } from "./material-tips.ts";

// Four files drop out: 无词 has no trigger words, 空 no body, hotspots goes its own way, and the
// shared 渡口 gives way to the book's.
test("materials with trigger words become tips; the book's own stands in for a shared one", async () => {
  const { context, store } = await createTestContext({
    files: {
      "书/materials/渡口.md": "分类：地点\n触发词：渡口、船家\n\n## 规矩\n夜里不渡单客。  \n\n\n\n香烛随船。\n",
      "书/materials/无词.md": "夜里不渡单客。",
      "书/materials/空.md": "触发词：空\n",
      "书/materials/hotspots.md": "触发词：热点\n梗",
      "global-materials/渡口.md": "触发词：渡口\n别处的渡口。",
      "global-materials/行话.md": "触发词：行话\n开口饭。",
    },
  });
  // The setting holds file names; the result holds tip ids. A disabled material still appears
  // among the tips.
  await context.adapter.kv.set("materials.injectionDisabled", ["行话.md"]);
  const { tips, disabledIds } = await loadMaterialTips(context, { fs: store, root: "书" });
  expect(tips).toEqual([
    {
      id: "material:渡口.md",
      title: "渡口",
      tag: "素材",
      triggers: ["渡口", "船家"],
      genres: [],
      body: "## 规矩\n夜里不渡单客。\n\n香烛随船。",
    },
    { id: "material:行话.md", title: "行话", tag: "素材", triggers: ["行话"], genres: [], body: "开口饭。" },
  ]);
  expect(disabledIds).toEqual(["material:行话.md"]);
});
