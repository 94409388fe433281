import { expect, test } from "vitest";
import { PHONE, useBrowser } from "./browser.ts";

const browser = useBrowser();

test("the download page offers the newest package, and works without a release record", async () => {
  const page = await browser.open({ ...PHONE, timezoneId: "Asia/Shanghai" }, "download.html");
  const link = page.getByRole("link", { name: "下载 Android 版" });
  expect(await link.getAttribute("href")).toBe("./quillery-latest.apk");
  expect(await page.locator("#version").textContent()).toBe("—");

  const record = {
    version: "1.5.6",
    builtAt: "2026-11-10T08:00:00+08:00",
    apk: { file: "quillery-1.5.6.apk", sizeMb: 8.2, sha256: "0123456789abcdef0123" },
  };
  await page.route("**/version.json", (route) => route.fulfill({ json: record }));
  await page.reload();
  await page.getByText("发布于 2026/11/10").waitFor();
  expect([await link.getAttribute("href"), await link.textContent()]).toEqual([
    "./quillery-1.5.6.apk",
    "下载 Android 版 · 8.2 MB",
  ]);
  await page.getByText("0123456789abcdef…").waitFor();
});
