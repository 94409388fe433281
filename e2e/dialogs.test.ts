import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { useKit } from "./kit.ts";

const { openKit } = useKit();

/** Starts a question and gives its answer later, "nothing" for none. */
function ask<Answer>(page: Page, question: () => Promise<Answer>) {
  return page.evaluate(question).then((answer) => answer ?? "nothing");
}

test("the bottom button answers 取消, backing out answers nothing", async () => {
  const page = await openKit();
  const confirm = () =>
    ask(page, () => window.kit.interaction.confirm("已有同名文件。", ["覆盖", "取消"], { level: "warn" }));
  const ways: [() => Promise<unknown>, string][] = [
    [() => page.getByRole("button", { name: "覆盖" }).click(), "覆盖"],
    [() => page.getByRole("button", { name: "取消" }).click(), "取消"],
    [() => page.keyboard.press("Escape"), "nothing"],
    [() => page.mouse.click(180, 30), "nothing"],
    [() => page.evaluate(() => window.dispatchEvent(new Event("app:viewchange"))), "nothing"],
  ];
  for (const [act, expected] of ways) {
    const answer = confirm();
    await page.getByRole("dialog", { name: "已有同名文件。" }).waitFor();
    expect(await page.getByRole("dialog").getByRole("button").allTextContents()).toEqual(["覆盖", "取消"]);
    await act();
    expect(await answer).toBe(expected);
    expect(await page.getByRole("dialog").count()).toBe(0);
  }
});

test("questions come one after another, and the fourth is dropped", async () => {
  const page = await openKit();
  const answers = page.evaluate(() =>
    Promise.all(["一", "二", "三", "四"].map((name) => window.kit.interaction.confirm(name, ["好"]))),
  );
  await page.getByRole("status").filter({ hasText: "⚠ 操作太频繁，请稍候。" }).waitFor();
  for (const name of ["一", "二", "三"]) {
    await page.getByRole("dialog", { name }).waitFor();
    expect(await page.getByRole("dialog").count()).toBe(1);
    await page.getByRole("button", { name: "好" }).click();
  }
  expect(await answers).toEqual(["好", "好", "好", undefined]);
});

test("a sheet follows the finger: a short drag springs back, a long one closes it", async () => {
  const page = await openKit();
  const answer = ask(page, () => window.kit.interaction.pick(["甲", "乙"], "选一个"));
  const dialog = page.getByRole("dialog", { name: "选一个" });
  const grab = dialog.locator(".ui-sheet__grab");
  /** Once the sheet has risen, or sprung back. */
  const placeAtRest = async () => {
    await dialog.evaluate((sheet) => Promise.allSettled(sheet.getAnimations().map(({ finished }) => finished)));
    return (await grab.boundingBox()) ?? { x: 0, y: 0 };
  };
  const drag = async (distance: number) => {
    const { x, y } = await placeAtRest();
    await page.mouse.move(x + 100, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 100, y + 10 + distance, { steps: 4 });
    // A quick movement would be a flick, which closes it however short.
    await page.waitForTimeout(150);
    const moved = ((await grab.boundingBox())?.y ?? 0) - y;
    await page.mouse.up();
    return moved;
  };
  const { y: rest } = await placeAtRest();
  expect(await drag(40)).toBeCloseTo(40, 0);
  expect((await placeAtRest()).y).toBeCloseTo(rest, 0);
  await drag(110);
  expect(await answer).toBe("nothing");
});

test("Escape closes the topmost sheet only", async () => {
  const page = await openKit();
  const [below, above] = [
    ask(page, () => window.kit.interaction.pick(["甲", "乙"], "选一个")),
    ask(page, () => window.kit.askForText("写点什么")),
  ];
  await page.getByRole("dialog", { name: "写点什么" }).waitFor();
  await page.keyboard.press("Escape");
  expect(await above).toBe("nothing");
  await page.getByRole("button", { name: "乙" }).click();
  expect(await below).toBe("乙");
});

test("only the author himself backs out of a question", async () => {
  const page = await openKit();
  const question = () => ask(page, () => window.kit.interaction.pick(["甲", "乙"], "选一个", { dismissal: "甲" }));
  const dialog = page.getByRole("dialog");
  const answers: unknown[] = [];
  for (const leave of [
    () => page.keyboard.press("Escape"),
    () => page.mouse.click(10, 10),
    () => page.getByRole("button", { name: "取消" }).click(),
    () => page.evaluate(() => window.dispatchEvent(new Event("app:viewchange"))),
  ]) {
    const answer = question();
    await dialog.waitFor();
    await leave();
    answers.push(await answer);
  }
  expect(answers).toEqual(["甲", "甲", "甲", "nothing"]);
});

test("the focus stays inside and comes back afterwards", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    const opener = document.createElement("button");
    opener.id = "opener";
    document.body.append(opener);
    opener.focus();
  });
  const answer = ask(page, () => window.kit.interaction.pickMany(["甲", "乙"], "选几个"));
  await page.getByRole("dialog").waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.textContent || document.activeElement?.tagName);
  await page.keyboard.press("Shift+Tab");
  expect(await focused()).toBe("取消");
  await page.keyboard.press("Tab");
  expect(await focused()).toBe("INPUT");
  await page.keyboard.press("Shift+Tab");
  expect(await focused()).toBe("取消");
  await page.getByLabel("乙").check();
  await page.getByRole("button", { name: "确定" }).click();
  expect(await answer).toEqual(["乙"]);
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("opener");
});

test("a question leaves the author at the control of a panel's page where he was", async () => {
  const page = await openKit();
  await page.evaluate(async () => {
    const frame = document.createElement("iframe");
    frame.srcdoc = '<button>甲</button><button id="opener">乙</button>';
    document.body.append(frame);
    await new Promise((resolve) => frame.addEventListener("load", resolve));
    frame.contentDocument?.getElementById("opener")?.focus();
  });
  void ask(page, () => window.kit.interaction.pickMany(["甲"], "选几个"));
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.frameLocator("iframe").last().locator(":focus").textContent()).toBe("乙");
});

test("a key is typed masked, Enter sends it, and an input method keeps its own keys", async () => {
  const page = await openKit();
  const answer = ask(page, () => window.kit.interaction.input("API Key", "", "sk-…", { secret: true }));
  const field = page.getByRole("textbox", { name: "API Key" });
  await field.fill("sk-1");
  expect(await field.getAttribute("type")).toBe("password");
  await page.getByRole("button", { name: "显示" }).click();
  expect(await field.getAttribute("type")).toBe("text");
  await page.getByRole("button", { name: "隐藏" }).click();
  for (const key of ["Enter", "Escape"]) {
    await field.dispatchEvent("keydown", { key, isComposing: true });
  }
  expect(await field.isVisible()).toBe(true);
  await field.press("Enter");
  expect(await answer).toBe("sk-1");
});

test("the newest task shows; cancelling aborts it, and the card stays until it ends", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    const { interaction } = window.kit;
    void interaction.withProgress({ title: "导入" }, async (progress) => {
      progress.report("第 1 章");
      await interaction.withProgress({ title: "起名", cancellable: true }, (_, signal) => {
        return new Promise((resolve) => {
          signal.addEventListener("abort", () => Object.assign(window, { endTask: resolve }));
        });
      });
      progress.report("第 2 章");
      await new Promise((resolve) => Object.assign(window, { endTask: resolve }));
    });
  });
  const endTask = () => page.evaluate("endTask()");
  const card = page.locator(".ui-progress");
  await card.getByText("起名").waitFor();
  await page.getByRole("button", { name: "取消当前任务" }).click();
  expect(await card.innerText()).toContain("正在取消…");
  await endTask();
  await card.getByText("第 2 章").waitFor();
  expect(await card.getByRole("button").count()).toBe(0);
  await endTask();
  await card.waitFor({ state: "hidden" });
});

test("above the keyboard of a phone on its side, no task lies on what he types", async () => {
  const page = await openKit();
  await page.setViewportSize({ width: 740, height: 200 });
  const answer = ask(page, () => {
    const { interaction } = window.kit;
    void interaction.withProgress({ title: "正在写第 3 章", cancellable: true }, (progress) => {
      progress.report("已写 1,200 字");
      return new Promise(() => {});
    });
    return interaction.input("新书名");
  });
  await page.getByRole("textbox", { name: "新书名" }).click();
  await page.keyboard.type("雨夜");
  await page.getByRole("button", { name: "确定" }).click();
  expect(await answer).toBe("雨夜");
});

test("text streams into a preview that can be put aside and brought back", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    const preview = window.kit.interaction.createPreview("第 3 章");
    preview.append("\n　");
    Object.assign(window, { preview });
  });
  const append = (text: string) =>
    page.evaluate(
      (piece) => (window as unknown as { preview: { append(t: string): void } }).preview.append(piece),
      text,
    );
  const preview = page.getByRole("region", { name: "第 3 章" });
  await preview.getByText("起笔中").waitFor();
  await preview.getByText(/^已等待 \d+ 秒 · 首字可能稍慢$/).waitFor();
  await append("雨".repeat(12_345));
  await preview.getByText("生成中").waitFor();
  await preview.getByText("12,345 字").waitFor();

  await preview.getByRole("button", { name: "收起预览" }).click();
  await append("\n夜深了。");
  // Whoever speaks to his device says what he reads on the button.
  const pill = page.getByRole("button", { name: "12,349 字 · 预览 · 第 3 章，展开生成预览" });
  expect(await pill.textContent()).toBe("12,349 字 · 预览 · 第 3 章");
  await pill.click();
  const body = preview.getByRole("region", { name: "生成的正文" });
  expect(await body.textContent()).toMatch(/雨\n夜深了。$/);
  expect(await body.evaluate((text) => text.scrollHeight - text.scrollTop - text.clientHeight)).toBeLessThan(2);

  // Whoever reads further up is left in peace.
  await body.evaluate((text) => text.scrollTo(0, 0));
  await append(`${"又".repeat(200)}\n\n天亮了。`);
  await preview.getByRole("button", { name: "回到最新生成内容" }).click();
  expect(await body.evaluate((text) => text.scrollTop)).toBeGreaterThan(0);
  expect(await body.textContent()).toBe(`\n　${"雨".repeat(12_345)}\n夜深了。${"又".repeat(200)}\n\n天亮了。`);
});

test("a step back puts the preview aside, after the question above it", async () => {
  const page = await openKit();
  const answer = ask(page, () => {
    window.kit.interaction.createPreview("第 3 章").append("夜深了。");
    return window.kit.interaction.confirm("要停下吗？", ["停下", "取消"]);
  });
  const preview = page.getByRole("region", { name: "第 3 章" });
  await page.getByRole("dialog").waitFor();
  await page.goBack();
  expect(await answer).toBe("nothing");
  expect(await preview.isVisible()).toBe(true);
  await page.goBack();
  await page.getByRole("button", { name: /展开生成预览$/ }).waitFor();
  expect(await preview.isVisible()).toBe(false);
});

test("a long title of a task hides neither the preview's button nor a notice", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    const { interaction, toasts } = window.kit;
    interaction.createPreview("第 3 章").append("雨");
    void interaction.withProgress({ title: "正在写第 3 章 雨夜里的来客".repeat(6) }, () => new Promise(() => {}));
    toasts.error("没有网络，请稍后再试。");
  });
  await page.getByRole("button", { name: "收起预览" }).click();
  /** From the upper element's lower edge to the lower one's upper edge. */
  const gap = async (upper: string, lower: string) => {
    const above = await page.locator(upper).boundingBox();
    const below = await page.locator(lower).boundingBox();
    return above && below ? below.y - above.y - above.height : Number.NaN;
  };
  await expect.poll(() => gap(".ui-preview-pill", ".ui-progress")).toBeGreaterThan(0);
  expect(await gap(".ui-toast", ".ui-preview-pill")).toBeGreaterThan(0);
  // What lies at the end of a page can be scrolled free of them.
  const lastOfPage = async () => {
    await page.locator(".home").evaluate((home) => home.scrollTo(0, home.scrollHeight));
    return gap(".data-notice", ".ui-preview-pill");
  };
  await expect.poll(lastOfPage).toBeGreaterThan(0);
});

test("three notices at most, at the top while a sheet is open, gone when touched", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    for (const text of ["一", "二", "三", "四"]) window.kit.toasts.error(text);
  });
  const toasts = page.getByRole("alert");
  expect(await toasts.allTextContents()).toEqual(["✕ 二", "✕ 三", "✕ 四"]);
  const top = async () => (await toasts.first().boundingBox())?.y ?? 0;
  expect(await top()).toBeGreaterThan(370);
  const answer = ask(page, () => window.kit.askForText("写点什么"));
  await page.getByRole("dialog").waitFor();
  await expect.poll(top).toBeLessThan(60);
  await toasts.first().getByRole("button").click();
  expect(await toasts.allTextContents()).toEqual(["✕ 三", "✕ 四"]);
  await page.getByRole("textbox", { name: "写点什么" }).fill("两行\n字");
  await page.getByRole("button", { name: "确定" }).click();
  expect(await answer).toBe("两行\n字");
});

test("a notice comes while a panel's page has only begun to load", async () => {
  const page = await openKit();
  await page.evaluate(() => {
    const frame = document.body.appendChild(document.createElement("iframe"));
    frame.contentDocument?.documentElement.remove();
    window.kit.toasts.info("已导入");
  });
  await page.getByRole("status").getByText("已导入").waitFor();
});

test("a text that can't reach the clipboard directly is copied all the same", async () => {
  const page = await openKit();
  const copied = await page.evaluate(async () => {
    Object.defineProperty(navigator, "clipboard", { value: undefined });
    let text = "";
    document.addEventListener("copy", () => {
      text = String(document.getSelection());
    });
    await window.kit.interaction.copyText("雨夜");
    document.execCommand = () => false;
    const refused = await window.kit.interaction.copyText("雨夜").catch(() => "refused");
    return [text, refused];
  });
  expect(copied).toEqual(["雨夜", "refused"]);
});
