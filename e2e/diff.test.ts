import type { Frame, Page } from "playwright-core";
import { expect, test } from "vitest";
import { DESKTOP, PHONE } from "./browser.ts";
import { useKit } from "./kit.ts";

const { openKit } = useKit();

interface Review {
  baseline: string;
  modified: string;
  readonly?: boolean;
  canRegenerate?: false;
  names?: string[];
}

/** Asks for a decision, and gives the panel's page and the answer to come. */
async function review(page: Page, { names, ...request }: Review) {
  const choice = page.evaluate(
    ([texts, known]) =>
      window.kit.interaction.diffConfirm({ label: "第 3 章", ...texts, ...(known && { risk: { names: known } }) }),
    [request, names] as const,
  );
  // A test may leave the question open.
  choice.catch(() => {});
  const frame = await page.locator("iframe[data-overlay-panel]").elementHandle();
  const panel = (await frame?.contentFrame()) as Frame;
  await panel.locator(".d-title").waitFor();
  return { panel, choice };
}

const lines = (count: number, text = "不变的一行") => Array.from({ length: count }, (_, i) => `${text}${i}`).join("\n");

test("a changed word, then another version in the same panel, then yes", async () => {
  const page = await openKit(DESKTOP);
  const first = await review(page, { baseline: "他走进了房间。", modified: "他走进了书房。" });
  const { panel } = first;
  expect(await panel.locator(".d-stats").textContent()).toBe("新增 1 字 · 删除 1 字 · 改写 1 处");
  expect(await panel.locator(".d-part").allTextContents()).toEqual(["间", "书"]);

  await page.keyboard.press("r");
  await panel.getByRole("button", { name: "确认重新生成？" }).waitFor();
  await page.keyboard.press("r");
  expect(await first.choice).toBe("regenerate");
  await panel.getByText("正在重新生成，请稍候……").waitFor();

  const second = await review(page, { baseline: "他走进了房间。", modified: "他走进了茶房。" });
  await panel.getByText("茶").waitFor();
  await panel.getByText("正在重新生成，请稍候……").waitFor({ state: "hidden" });
  await page.keyboard.press("Control+Enter");
  expect(await second.choice).toBe("accept");
  expect(await page.locator("iframe[data-overlay-panel]").count()).toBe(0);
});

test.each([
  ["changed", "新"],
  ["unchanged", "旧"],
])("where no other version can be had, nothing speaks of one: a text that is %s", async (_, modified) => {
  const page = await openKit(DESKTOP);
  const { panel, choice } = await review(page, { baseline: "旧", modified, canRegenerate: false });
  expect(await panel.getByText("重新生成").filter({ visible: true }).count()).toBe(0);
  await page.keyboard.press("r");
  await page.keyboard.press("r");
  await page.keyboard.press("Control+Enter");
  expect(await choice).toBe("accept");
});

test("text from a book is shown, never run", async () => {
  const page = await openKit();
  const hostile = `<img src=x onerror="parent.document.title='HIT'"><mark>`;
  const { panel } = await review(page, { baseline: "", modified: hostile, names: ["<mark>"] });
  expect(await panel.locator(".d-text").textContent()).toBe(hostile);
  expect(await panel.locator("img").count()).toBe(0);
  expect(await page.title()).toBe("墨灯");
});

test("unchanged runs fold and open, and the author steps through changes and risks", async () => {
  const page = await openKit(DESKTOP);
  const baseline = ["旧的开头在这里", lines(7), "林青推门进来了", lines(6, "还是不变"), "结尾在这里"].join("\n");
  const modified = ["新的开头在这里", lines(7), "他推门进来了12.5次", lines(6, "还是不变"), "结局在这里"].join("\n");
  const { panel, choice } = await review(page, { baseline, modified, names: ["林青"] });
  const position = panel.locator(".d-navpos");
  expect(await position.textContent()).toBe("共 3 处");
  await page.keyboard.press("Shift+F7");
  expect(await position.textContent()).toBe("3/3");
  await page.keyboard.press("F7");
  expect(await position.textContent()).toBe("1/3");

  const chip = panel.locator(".d-riskchip");
  expect([await chip.textContent(), await chip.getAttribute("title")]).toEqual([
    "⚠ 风险 2",
    "消失人名：林青；新数字：12.5。点击或按 F8 逐处核对",
  ]);
  for (const expected of ["⚠ 1/2", "⚠ 2/2", "⚠ 1/2"]) {
    await page.keyboard.press("F8");
    expect(await chip.textContent()).toBe(expected);
  }
  expect(await position.textContent()).toBe("2/3");
  expect(await panel.locator("mark").allTextContents()).toEqual(["林青", "12.5"]);

  const folded = panel.getByRole("button", { name: "展开 3 行未改动" });
  const shown = () => panel.locator(".d-same").count();
  expect(await shown()).toBe(10);
  await folded.click();
  expect(await shown()).toBe(13);

  await panel.getByRole("button", { name: "双栏" }).click();
  expect(await panel.locator(".d-grid > *").count()).toBe(2 * 16 + 1);
  await page.keyboard.press("Escape");
  expect(await choice).toBe("reject");
  // The form that the author chose comes back with the next comparison.
  const next = await review(page, { baseline: "甲甲甲", modified: "甲甲乙" });
  expect(await next.panel.locator("#app").getAttribute("class")).toContain("mode-split");
});

test("on a phone a second tap answers the question, and nothing moves under the thumb", async () => {
  const page = await openKit(PHONE);
  const { panel, choice } = await review(page, { baseline: "他走进了房间。", modified: "他走进了书房。" });
  const barHeight = async () => (await panel.locator(".d-actions").boundingBox())?.height;
  const before = await barHeight();
  const button = panel.getByRole("button", { name: "重新生成" });
  const { x = 0, y = 0, width = 0, height = 0 } = (await button.boundingBox()) ?? {};
  const edge = { x: width - 2, y: height / 2 };
  await button.tap({ position: edge });
  await panel.getByRole("button", { name: "确认重新生成？" }).waitFor();
  expect(await barHeight()).toBe(before);
  await page.touchscreen.tap(x + edge.x, y + edge.y);
  expect(await choice).toBe("regenerate");
});

test("a comparison to look at has nothing to decide, and one without changes says so", async () => {
  const page = await openKit(PHONE);
  const look = await review(page, { baseline: "甲甲甲", modified: "甲甲乙", readonly: true });
  expect(await look.panel.locator(".d-stats").textContent()).toMatch(/^只读快照 · /);
  expect(await look.panel.locator(".d-actions button").allTextContents()).toEqual(["关闭"]);
  await page.keyboard.press("Control+Enter");
  await look.panel.getByRole("button", { name: "关闭" }).click();
  expect(await look.choice).toBe("reject");

  const same = await review(page, { baseline: "甲", modified: "甲\n" });
  await same.panel.getByText("AI 本次未做任何改动").waitFor();
  await page.keyboard.press("r");
  expect(await same.choice).toBe("regenerate");
});
