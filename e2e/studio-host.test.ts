/** The studio's page and what stands behind it, in the whole program. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { StudioMessage, StudioRequest } from "../core/studio/studio-protocol.ts";
import { createBook, press, studioOpens, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

/** Speaks as the studio's page does, and waits for an answer of this type. */
async function ask<Type extends StudioMessage["type"]>(
  page: Page,
  request: StudioRequest,
  type: Type,
): Promise<Extract<StudioMessage, { type: Type }>> {
  const frame = await (await page.locator(".panel-frame--studio").elementHandle())?.contentFrame();
  const answer = await frame?.evaluate(
    ([message, wanted]) =>
      new Promise<StudioMessage>((resolve) => {
        window.addEventListener("message", ({ data }) => data.type === wanted && resolve(data));
        window.acquireVsCodeApi?.().postMessage(message);
      }),
    [request, type] as const,
  );
  return answer as Extract<StudioMessage, { type: Type }>;
}

test("whoever is sent to the premise finds its form, also from the overview", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  const studio = page.frameLocator(".panel-frame--studio");
  await studio.locator(".premise-form").waitFor();
  await studio.getByRole("button", { name: "取消", exact: true }).click();
  await studio.locator(".premise-form").waitFor({ state: "detached" });
  await ask(page, { type: "editSource", kind: "premise" }, "focusView");
  await studio.locator(".premise-form").waitFor();
});

test("what is saved in the studio is in the book, and the way back leads to the same page", async () => {
  const page = await shelf.open();
  await createBook(page, "雨夜");
  const { data } = await ask(page, { type: "ready" }, "state");
  expect(data).toMatchObject({ hasProject: true, title: "雨夜", progress: { running: false } });

  const world = { kind: "world", text: "海上有灯", baseline: data.docs?.world ?? "" } as const;
  expect(await ask(page, { type: "save", ...world }, "saved")).toEqual({ type: "saved", kind: "world", ok: true });
  const conflict = await ask(page, { type: "save", ...world, text: "另一份" }, "saved");
  expect(conflict).toMatchObject({ ok: false, reason: "conflict", serverText: "海上有灯" });

  await ask(page, { type: "command", command: "novel.openSettings", reqId: "r1" }, "operationDone");
  await page.waitForURL("**/#/settings");
  await press(page, "返回工作台");
  await studioOpens(page);

  await page.reload();
  await studioOpens(page);
  expect((await ask(page, { type: "ready" }, "state")).data.docs?.world).toBe("海上有灯");
});
