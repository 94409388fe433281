import { expect, test } from "vitest";
import { loadProjectCached } from "../../../src/platform/book/project-loader.ts";
import { createTestContext } from "../../../testing/test-context.ts";
import { saveReport } from "./report-files.ts";

async function openBook() {
  const { context, store } = await createTestContext({
    files: { "book/novel.json": '{"title":"雨夜"}', "book/canon-deviation.md": "旧报告\n" },
    projectRoot: "book",
  });
  const project = await loadProjectCached(context);
  if (!project) throw new Error("The book didn't load.");
  const archived = () =>
    Object.entries(store.snapshot()).flatMap(([path, text]) => (path.includes("report-archive/") ? [text] : []));
  return { project, store, archived };
}

test("a new report puts what the author made of the old one into the archive", async () => {
  const { project, store, archived } = await openBook();
  await store.writeFile("book/canon-deviation.md", "旧报告，作者补了一句\n");
  await saveReport(project, "canonDeviation", "新报告\n");
  expect(store.text("book/canon-deviation.md")).toBe("新报告\n");
  expect(project.rawDocs.canonDeviation).toBe("新报告\n");
  expect(archived()).toEqual(["旧报告，作者补了一句\n"]);
  expect(Object.keys(store.snapshot()).some((path) => path.includes("report-archive/canon-deviation-"))).toBe(true);
});

test("a report that can't be read is not written over", async () => {
  const { project, store } = await openBook();
  store.beforeCall = ({ operation, path }) => {
    if (operation === "readFile" && path.endsWith("canon-deviation.md")) throw new Error("设备忙");
  };
  await expect(saveReport(project, "canonDeviation", "新报告\n")).rejects.toThrow("设备忙");
  expect(store.text("book/canon-deviation.md")).toBe("旧报告\n");
});
