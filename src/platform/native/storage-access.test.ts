/*
 * Runs the file side of start-up against a simulated phone: access check, then the built-in text,
 * then the ownership mark. The phone lives on from one start to the next within a test, while each
 * start builds a new store. Whether a start counts as the same installation depends on the
 * key-value store handed in: reusing it keeps the installation's token, an empty one has none to
 * match the folder's.
 */
import { afterEach, expect, test, vi } from "vitest";
import { ScriptedAuthor } from "../../../testing/scripted-author.ts";
import { SimulatedPhone } from "../../../testing/simulated-device.ts";
import { memoryPageStorage } from "../../../testing/test-context.ts";
import { LocalKeyValueStore } from "../page-storage-stores.ts";
import { STILL_NOT_GRANTED } from "./all-files-access.ts";
import { NativeFileStore } from "./native-file-store.ts";
import { ensureNativeStorageAccess, markTreeOwnership, runNativeSeedWithGrant } from "./storage-access.ts";

afterEach(() => vi.unstubAllGlobals());

const GRANT = "去授权";

/** Starts the app as far as its files go; `kv` is what this installation has kept for itself. */
async function start(phone: SimulatedPhone, kv: LocalKeyValueStore, ...answers: string[]) {
  // Has to come before the store is built: its default argument fetches the connected device once
  // and keeps it.
  vi.stubGlobal("quilleryDevice", phone.launch());
  const author = new ScriptedAuthor(...answers);
  const warnings: string[] = [];
  const toasts = { warn: (text: string) => void warnings.push(text) };
  const fs = new NativeFileStore();
  // A rejection in any step skips those after it and becomes the outcome, so a start without
  // access writes neither the built-in text nor the mark.
  const outcome = await ensureNativeStorageAccess(author, toasts, fs, kv)
    .then(() => runNativeSeedWithGrant(() => fs.writeFile(".assets/a.md", "模板"), author, toasts))
    .then(() => markTreeOwnership(fs, kv))
    .then(
      () => "started",
      (error: Error) => error.message,
    );
  return { outcome, warnings, questions: author.questions.length, unused: author.unused };
}

function emptyStore(): LocalKeyValueStore {
  return new LocalKeyValueStore(memoryPageStorage());
}

test("a first start and all later ones ask nothing", async () => {
  const phone = new SimulatedPhone();
  const kv = emptyStore();
  for (let run = 0; run < 3; run++) expect(await start(phone, kv)).toMatchObject({ outcome: "started", warnings: [] });
  // The exact list also shows that the write probe and the store's "~tmp" drafts are gone again.
  expect(Object.keys(phone.snapshot())).toEqual(["quillery/.assets/a.md", "quillery/.owner-token"]);
});

test("after a new installation the author opens his old books with one visit to the setting", async () => {
  const phone = new SimulatedPhone();
  await start(phone, emptyStore());
  phone.reinstall();
  phone.inSettings = () => {
    phone.access = "all files";
  };
  const kv = emptyStore();
  expect(await start(phone, kv, GRANT)).toEqual({ outcome: "started", warnings: [], questions: 1, unused: 0 });
  // The first start has put its own token over the old one, so folder and `kv` agree and the
  // second check isn't reached.
  expect(await start(phone, kv)).toMatchObject({ outcome: "started", questions: 0 });
  phone.reinstall();
  phone.access = "all files";
  // The token is a stranger's again, but the grant is probed before the first question, so nobody
  // is asked.
  expect(await start(phone, emptyStore())).toMatchObject({ outcome: "started", questions: 0 });
});

// Three answers use up the default `maxAttempts` of 3, with one warning after each failed visit. A
// refusal throws before the visit, hence no warning.
test.each([
  [
    "three visits without the grant",
    [GRANT, GRANT, GRANT],
    "存储访问授权未完成：多次尝试后仍无法写入 Documents/quillery。",
    [STILL_NOT_GRANTED, STILL_NOT_GRANTED, STILL_NOT_GRANTED],
  ],
  ["a refusal", ["退出"], "存储访问未授权：无法写入 Documents/quillery，应用无法继续。", []],
])("the app doesn't start on books it can't reach: %s", async (_, answers, outcome, warnings) => {
  const phone = new SimulatedPhone();
  await start(phone, emptyStore());
  phone.reinstall();
  expect(await start(phone, emptyStore(), ...answers)).toEqual({
    outcome,
    warnings,
    questions: answers.length,
    unused: 0,
  });
  // Now the write probe itself fails, before the token is looked at; both checks share one loop
  // and so end with the same message.
  phone.access = "nothing";
  expect(await start(phone, emptyStore(), ...answers)).toMatchObject({ outcome, warnings });
});

test("a setting that can't be opened ends the start instead of waiting for the author's return", async () => {
  const phone = new SimulatedPhone();
  phone.access = "nothing";
  phone.beforeCall = ({ name }) => {
    if (name === "storageAccess.request") throw new Error("no such page");
  };
  expect(await start(phone, emptyStore(), GRANT)).toMatchObject({ outcome: "no such page" });
});

test("a permission lost while the built-in texts are written is asked for once, then they are written", async () => {
  const phone = new SimulatedPhone();
  phone.beforeCall = ({ path }) => {
    // The path also matches the draft "a.md~tmp", which is written first. Access drops only from
    // "own files", so the repeated write after the grant goes through.
    if (path.includes("a.md")) phone.access = phone.access === "own files" ? "nothing" : phone.access;
  };
  phone.inSettings = () => {
    phone.access = "all files";
  };
  expect(await start(phone, emptyStore(), GRANT)).toEqual({
    outcome: "started",
    warnings: [],
    questions: 1,
    unused: 0,
  });
  expect(phone.snapshot()).toMatchObject({ "quillery/.assets/a.md": "模板" });
});

test("without room for its own mark an installation leaves none in the folder, or it would lock itself out", async () => {
  const phone = new SimulatedPhone();
  const setItem = () => {
    throw new Error("full");
  };
  const full = { ...memoryPageStorage(), setItem };
  expect(await start(phone, new LocalKeyValueStore(full))).toMatchObject({ outcome: "started" });
  // The folder holds no token, and a missing one doesn't count as another installation's.
  expect(await start(phone, new LocalKeyValueStore(full))).toMatchObject({ outcome: "started", questions: 0 });
});
