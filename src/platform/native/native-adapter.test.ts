/*
 * Runs the whole native adapter on a simulated phone and checks what its user gets back or is
 * told. Each test puts the device in place as a global before it creates the adapter, because the
 * adapter asks for the connected device while it is being built. Failures come from the phone's
 * `beforeCall` hook or from a storage that throws, and the tests then look at returned values,
 * console warnings and collected notices.
 */
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { memoryPageStorage } from "../../../testing/test-context.ts";
import { createNativeAdapter } from "./native-adapter.ts";

afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("an API key survives the app; one that the keystore can't open any more counts as not stored", async () => {
  const phone = new SimulatedPhone();
  // Each call launches the phone again with an empty page storage, so a key that is read back can
  // only have come from the phone.
  const open = () => {
    vi.stubGlobal("quilleryDevice", phone.launch());
    return createNativeAdapter({ storage: memoryPageStorage() }).secrets;
  };
  const name = "novel.apiKey.deepseek";
  expect(await open().get(name)).toBeUndefined();
  await open().set(name, "sk-1");
  expect(await open().get(name)).toBe("sk-1");
  // A keystore that is only busy has lost nothing.
  let isBusy = true;
  // The flag drops before the throw, so just one call fails; "sk-1" can come back only if the read
  // is tried again.
  phone.beforeCall = () => {
    if (isBusy) {
      isBusy = false;
      throw new Error("KeyStoreException: busy");
    }
  };
  expect(await open().get(name)).toBe("sk-1");
  phone.beforeCall = undefined;
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  phone.invalidateKeys();
  const secrets = open();
  expect(await secrets.get(name)).toBeUndefined();
  // The same store is asked twice, yet one warning is expected for both reads.
  expect(await secrets.get(name)).toBeUndefined();
  expect(warn.mock.calls).toEqual([[`[secrets] 读取 ${name} 失败（Keystore 密钥可能已失效），按未存储处理`]]);
  await secrets.set(name, "sk-2");
  expect(await secrets.get(name)).toBe("sk-2");
});

test("a full page storage warns once in a run", async () => {
  vi.stubGlobal("quilleryDevice", new SimulatedPhone().launch());
  const notices: string[] = [];
  const setItem = () => {
    throw new Error("full");
  };
  const storage = { ...memoryPageStorage(), setItem };
  const { kv } = createNativeAdapter({ storage, onNotice: (level, text) => void notices.push(`${level} ${text}`) });
  await kv.set("a", 1);
  await kv.set("b", 2);
  expect(notices).toEqual(["warn 本地存储已满，草稿镜像可能丢失；建议导出 zip 备份项目。"]);
});

test("a storage that never answers is told of, one that was only slow or asleep is not", async () => {
  vi.useFakeTimers();
  // The cleanup in `afterEach` doesn't bring the real clock back.
  onTestFinished(() => void vi.useRealTimers());
  const phone = new SimulatedPhone();
  vi.stubGlobal("quilleryDevice", phone.launch());
  const notices: string[] = [];
  const { fs } = createNativeAdapter({ storage: memoryPageStorage(), onNotice: (_, text) => void notices.push(text) });
  let answer = () => {};
  phone.beforeCall = () =>
    new Promise((resolve) => {
      answer = resolve;
    });
  const slow = fs.listNames?.("");
  await vi.advanceTimersByTimeAsync(21_000);
  // The hook goes first, so that calls after the released one aren't held up too.
  phone.beforeCall = undefined;
  answer();
  await expect(slow).rejects.toThrow();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(notices).toEqual([]);

  phone.beforeCall = () => new Promise(() => {});
  void fs.writeFile("雨夜/a.md", "他走了。");
  await vi.advanceTimersByTimeAsync(60_000);
  expect(notices).toEqual([expect.stringContaining("手机存储很久没有回应")]);
});
