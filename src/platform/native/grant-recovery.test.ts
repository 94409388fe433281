/*
 * Runs a file store with grant recovery on a simulated phone that can withdraw its permission,
 * before an author whose answers are scripted. `work` prepares both, with two files in place; a
 * test then takes the access away, starts operations and compares their results, the questions
 * asked and the warnings shown. The last test goes another way: there the loss is noticed by the
 * watch on the app's return, not by a failed operation.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type ScriptedAnswer, ScriptedAuthor } from "../../../testing/scripted-author.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { memoryPageStorage } from "../../../testing/test-context.ts";
import { LocalKeyValueStore } from "../page-storage-stores.ts";
import { STILL_NOT_GRANTED } from "./all-files-access.ts";
import { NativeFileStore } from "./native-file-store.ts";

const GRANT = "去授权";
const CANCELLED = "存储权限未恢复，本次操作已取消。";
const RECOVERED = "存储权限已恢复。建议在系统设置里把墨灯的省电策略改为无限制/允许后台运行，避免权限再次被自动收回。";

// Only Date is faked: the clock stands at 1000 until a test moves it, while setTimeout goes on
// working for the last test.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"], now: 1000 }));

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** An app at work on a book, from which the system then takes the permission. */
async function work(...answers: ScriptedAnswer[]) {
  // A refusal is remembered for the whole run of the app.
  vi.resetModules();
  // Imported after the reset, so that each test gets fresh module state; a static import would
  // carry one test's refusal into the next.
  const { makeGrantRecoveryDeps, startNativeGrantWatch, wrapFsWithGrantRecovery } = await import("./grant-recovery.ts");
  const phone = new SimulatedPhone();
  phone.access = "all files";
  phone.copyIn("quillery/书/a.md", "甲");
  phone.copyIn("quillery/书/b.md", "乙");
  vi.stubGlobal("quilleryDevice", phone.launch());
  const author = new ScriptedAuthor(...answers);
  const warnings: string[] = [];
  const toasts = { warn: (text: string) => void warnings.push(text) };
  const kv = new LocalKeyValueStore(memoryPageStorage());
  const fs = wrapFsWithGrantRecovery(new NativeFileStore(), makeGrantRecoveryDeps(kv, author, toasts));
  const watch = () => startNativeGrantWatch(kv, author, toasts);
  return { phone, author, warnings, kv, fs, watch };
}

test("everything that fails at once shares one question, and succeeds after the grant", async () => {
  const { phone, author, warnings, fs } = await work(GRANT);
  phone.access = "nothing";
  phone.inSettings = () => {
    phone.access = "all files";
  };
  // All three start before the author has answered, and one answer is scripted. `exists` must give
  // true: a locked book may not pass for a missing one.
  expect(await Promise.all([fs.readFile("书/a.md"), fs.writeFile("书/b.md", "新"), fs.exists("书")])).toEqual([
    "甲",
    undefined,
    true,
  ]);
  expect(await fs.readFile("书/b.md")).toBe("新");
  expect(author.questions).toHaveLength(1);
  expect(warnings).toEqual([RECOVERED]);
});

test("a refusal holds for 30 seconds", async () => {
  const { phone, author, warnings, fs } = await work("取消", undefined);
  phone.access = "nothing";
  await expect(fs.readFile("书/a.md")).rejects.toThrow(CANCELLED);
  // The refusal came at 1000, so this is 29,999 ms later and still within the hold: the write
  // fails without a question or a second warning. At 31,000 the 30 seconds are over.
  vi.setSystemTime(30_999);
  await expect(fs.writeFile("书/a.md", "新")).rejects.toThrow(CANCELLED);
  expect(author.questions).toHaveLength(1);
  expect(warnings).toEqual([CANCELLED]);
  vi.setSystemTime(31_000);
  await expect(fs.delete("书")).rejects.toThrow(CANCELLED);
  expect(author.questions).toHaveLength(2);
});

test("a visit to the setting without a grant fails the operation, and the next one asks again", async () => {
  const { phone, warnings, author, fs } = await work(GRANT, "取消");
  phone.access = "nothing";
  await expect(fs.readFile("书/a.md")).rejects.toThrow(CANCELLED);
  expect(warnings).toEqual([STILL_NOT_GRANTED]);
  // The clock hasn't moved since the first read, yet the second answer is used up: agreeing
  // without granting starts no 30-second hold.
  await expect(fs.readFile("书/a.md")).rejects.toThrow(CANCELLED);
  expect(author.unused).toBe(0);
});

test("other failures ask nothing and pass as they are", async () => {
  const { fs } = await work();
  await expect(fs.readFile("书/缺.md")).rejects.toThrow("文件不存在：书/缺.md");
});

test("a question that can't be asked leaves the operation's own failure", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const { phone, fs } = await work(GRANT);
  phone.access = "nothing";
  phone.beforeCall = ({ name }) => {
    if (name === "storageAccess.request") throw new Error("no such page");
  };
  await expect(fs.readFile("书/a.md")).rejects.toThrow(CANCELLED);
});

test("a permission lost in the background is asked for when the author comes back", async () => {
  const { phone, author, warnings, kv, watch } = await work(GRANT);
  const leaveAndLose = async () => {
    phone.leave();
    phone.access = "nothing";
    phone.comeBack();
    // The program asks the device, then the author.
    await new Promise((resolve) => setTimeout(resolve, 5));
  };
  await watch();
  await leaveAndLose();
  expect(author.questions).toEqual([]);

  // Without this key the same loss raised no question above.
  await kv.set("novel.storageGrantEver", "1");
  phone.access = "all files";
  phone.inSettings = () => {
    phone.access = "all files";
  };
  await watch();
  await leaveAndLose();
  // One question, although the watch has been started twice by now.
  expect(author.questions).toHaveLength(1);
  expect(warnings).toEqual([RECOVERED]);
});
