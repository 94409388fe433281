import type { Frame } from "playwright-core";
import { expect, test } from "vitest";
import { DESKTOP, PHONE } from "./browser.ts";
import { useKit } from "./kit.ts";

const { openKit } = useKit();
const PERSONA = "global-materials/范式库/人设.md";
const ENTRY = "- 〔跨书×2〕都市｜<b>配角</b>先一步猜中真相｜来源：《甲》《乙》\n";

async function openLibrary(device = DESKTOP) {
  const page = await openKit(device);
  await page.evaluate(
    async ([path, text]) => {
      await window.kit.library.writeFile(path, text);
      window.kit.openParadigm();
    },
    [PERSONA, ENTRY] as const,
  );
  const element = await page.locator(".panel-frame--paradigm").elementHandle();
  const panel = (await element?.contentFrame()) as Frame;
  await panel.getByText("拆书沉淀 · 共 1 条 · 不注入正文").waitFor();
  const card = (title: string) => panel.locator(".p-card").filter({ hasText: title });
  const edit = async (title: string, text: string) => {
    if (!(await card(title).getByRole("textbox").isVisible())) await card(title).locator("summary").click();
    await card(title).getByRole("textbox").fill(text);
  };
  return { page, panel, card, edit };
}

test("a text that is not saved yet outlives whatever happens to the other files", async () => {
  const { page, panel, card, edit } = await openLibrary();
  expect(await card("人设").getByRole("textbox", { includeHidden: true }).inputValue()).toBe(ENTRY);
  await edit("人设", "我改过的人设");
  await edit("节奏", "我写的节奏");

  await page.evaluate(() => {
    const { library } = window.kit;
    library.beforeCall = () => {
      library.beforeCall = undefined;
      throw new Error("空间不足");
    };
  });
  await card("人设").getByRole("button", { name: "保存" }).click();
  await panel.getByText("保存失败：空间不足").waitFor();
  await card("节奏").getByRole("button", { name: "保存" }).click();
  await panel.getByText("已保存").waitFor();
  expect(await card("人设").getByRole("textbox").inputValue()).toBe("我改过的人设");
  expect(await page.evaluate(() => window.kit.library.text("global-materials/范式库/节奏.md"))).toBe("我写的节奏");

  await card("人设").getByRole("button", { name: "清空本类" }).click();
  await card("人设").getByRole("button", { name: "清空这一类的全部条目？" }).click();
  await panel.getByText("已清空该分类").waitFor();
  await panel.getByText("共 0 条").waitFor();
  expect(await card("人设").getByRole("textbox", { includeHidden: true }).inputValue()).toContain("条目 0 条");
});

test("going back asks before it drops what was typed", async () => {
  const { page, panel, edit } = await openLibrary(PHONE);
  await edit("人设", "我改过的人设");
  await panel.press("body", "Escape");
  await panel.getByRole("button", { name: "有修改还没保存，再点一次就关闭" }).waitFor();
  await panel.press("body", "Escape");
  await page.locator(".panel-frame--paradigm").waitFor({ state: "detached" });

  await page.evaluate(() => window.kit.openParadigm());
  const again = page.frameLocator(".panel-frame--paradigm");
  await again.getByRole("button", { name: "关闭" }).tap();
  await page.locator(".panel-frame--paradigm").waitFor({ state: "detached" });
});
