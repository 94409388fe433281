/*
 * Creates the sample book and checks it from two sides. The first test loads it from the store and
 * holds its written chapters against its own plan. The second hands the store's files to a studio
 * and expects its checks to find no issues.
 */
import { expect, test } from "vitest";
import { WORD_LISTS } from "../../../../core/craft/packs/word-lists.ts";
import { parseSynopsis } from "../../../../core/project/bible/storyline.ts";
import { outlineChapters } from "../../../../core/project/outline/outline-model.ts";
import { eventually } from "../../../../testing/eventually.ts";
import { openTestStudio } from "../../../../testing/studio-desk.ts";
import { createTestContext } from "../../../../testing/test-context.ts";
import { listChapters } from "../../../platform/book/chapter-store.ts";
import { loadProject } from "../../../platform/book/project-loader.ts";
import { listSampleProjects } from "../known-books.ts";
import { createSampleProject } from "./create-sample.ts";

test("the sample is a whole book, and each wish for one gives another", async () => {
  const { context, store } = await createTestContext();
  // The elements are awaited in order, so the second call finds the first folder taken and gets
  // "-2".
  const roots = [await createSampleProject(context), await createSampleProject(context)];
  expect(roots).toEqual(["灯下客（示例）", "灯下客（示例）-2"]);
  expect(listSampleProjects(context.adapter.kv)).toEqual(roots);

  const project = await loadProject(store, "灯下客（示例）");
  const planned = outlineChapters(project.outline);
  // Volumes of 5, 4 and 3 chapters make 12, which the premise must state as well.
  expect([project.outline.volumes.length, planned.length, project.premise.chapterCount]).toEqual([3, 12, 12]);
  const written = await listChapters(project);
  // The ids have to agree too, not just numbers and titles.
  expect(written.map(({ index, title, id }) => [index, title, id])).toEqual(
    planned.slice(0, 3).map(({ index, title, id }) => [index, title, id]),
  );
  expect(Object.values(project.premise)).not.toContain(undefined);
  expect(Object.values(parseSynopsis(project.synopsis))).not.toContain("");
});

test("the program's own checks have nothing to say about it", async () => {
  const { context, store } = await createTestContext();
  const projectRoot = await createSampleProject(context);
  const lists = WORD_LISTS.map(({ path, text }) => [`global-materials/${path}`, text]);
  const studio = await openTestStudio({ files: { ...store.snapshot(), ...Object.fromEntries(lists) }, projectRoot });
  await studio.ask({ type: "ready" });
  // The state fills in after `ready`, so this retries until the stats hold. The checks are read
  // from that same state.
  const state = await eventually(() => {
    const { stats, ...rest } = studio.state();
    expect(stats).toMatchObject({ totalChapters: 12, completed: 3 });
    return rest;
  });
  const checks = ["consistency", "lint", "pacing", "profanity", "cliche", "degeneration", "phrase"] as const;
  // An empty array matches only an empty one, and a check missing from the state fails as well.
  for (const check of checks) expect(state[check]).toMatchObject({ issues: [] });
});
