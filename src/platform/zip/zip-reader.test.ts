/*
 * Builds zips in memory, sound ones and ones that state something false, and checks that unpacking
 * gives back the exact names and texts or rejects with the message a user gets to see. Refusals
 * are matched by a part of their text, so a check that fires too early or too late shows up as the
 * wrong message. The last tests damage every byte in turn, watch memory while a lying entry
 * unpacks, and take the decompressor away.
 */
import { constants, deflateRawSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { type BuiltEntry, buildZip } from "../../../testing/zip-builder.ts";
import { unpackZip } from "../../../testing/zip-files.ts";

async function readTexts(bytes: Uint8Array<ArrayBuffer>): Promise<[string, string][]> {
  return (await unpackZip(bytes)).map(({ name, data }) => [name, new TextDecoder().decode(data)]);
}

test("packed and stored entries come back, folders too, also behind a long comment", async () => {
  // The long text unpacks to 750,000 bytes, so it has to be joined from several pieces; the empty
  // one is deflated all the same and must come out as zero bytes.
  const entries = [
    { name: "书/" },
    { name: "书/长.md", data: "雨夜来客。".repeat(50_000), deflate: true },
    { name: "书/短.md", data: "灯" },
    { name: "书/空.md", deflate: true },
  ];
  const expected = entries.map(({ name, data = "" }) => [name, data]);
  // 65535 is the longest comment the format allows. The end record then stands at the very start
  // of the tail that the reader searches.
  expect(await readTexts(buildZip(entries, "x".repeat(65535)))).toEqual(expected);
});

test("names without the UTF-8 mark are all in GBK as soon as one of them is no UTF-8", async () => {
  // C3 A8 is sound UTF-8 for "è", while D3 EA is not UTF-8 at all, since EA can't continue D3.
  // Only the second name gives GBK away, and it must decide for the first as well.
  const gbk = { 猫: Uint8Array.of(0xc3, 0xa8), 雨: Uint8Array.of(0xd3, 0xea) };
  const namesOf = async (...entries: BuiltEntry[]) => (await readTexts(buildZip(entries))).map(([name]) => name);
  // By chance these two bytes are a letter of another language.
  expect(await namesOf({ name: gbk.猫, flags: 0 }, { name: gbk.雨, flags: 0 })).toEqual(["猫", "雨"]);
  // Here the bad name carries the UTF-8 flag, so it says nothing about the others: "猫" stays
  // UTF-8, and each of the two bad bytes becomes a replacement character.
  expect(await namesOf({ name: "猫", flags: 0 }, { name: gbk.雨 })).toEqual(["猫", "\ufffd\ufffd"]);
});

test("an archive with more files than its directory can count is refused, not read in part", async () => {
  const whole = buildZip([{ name: "a.md" }, { name: "b.md" }, { name: "c.md" }]);
  // The end record is the last 22 bytes and its total count is at offset 10, hence length - 12.
  // With a count of 1, the reader finds another directory record right after the first and
  // refuses.
  new DataView(whole.buffer).setUint16(whole.length - 12, 1, true);
  await expect(unpackZip(whole)).rejects.toThrow("zip 里的文件超过 65535 个，无法读取。请删去用不到的文件后重新打包。");
});

const LONG = "雨".repeat(1000);

test.each<[string, BuiltEntry, string]>([
  ["encrypted", { name: "a.md", flags: 0x801 }, "不支持加密 zip（条目 a.md）。"],
  [
    "packed in another way",
    { name: "a.md", claims: { method: 12 } },
    "不支持的压缩方式 12（条目 a.md），请用系统或常规工具重新打包。",
  ],
  [
    "with another checksum",
    { name: "a.md", data: "文", claims: { crc: 1 } },
    "zip 条目 a.md 校验失败（文件可能已损坏）。",
  ],
  ["longer than stated", { name: "a.md", data: LONG, deflate: true, claims: { size: 10 } }, "校验失败"],
  ["shorter than stated", { name: "a.md", data: LONG, deflate: true, claims: { size: 4000 } }, "校验失败"],
  ["stored shorter than stated", { name: "a.md", data: LONG, claims: { size: 4000 } }, "校验失败"],
  ["no packed data at all", { name: "a.md", data: LONG, claims: { method: 8 } }, "校验失败"],
  ["cut off", { name: "a.md", data: LONG, deflate: true, claims: { packedSize: 9 } }, "校验失败"],
  ["beyond the end", { name: "a.md", claims: { packedSize: 999 } }, "不是有效的 zip 文件（条目 a.md 数据越界）。"],
  ["without a header", { name: "a.md", claims: { local: 45 } }, "不是有效的 zip 文件（条目 a.md 的本地头损坏）。"],
  [
    "too large for any book",
    { name: "a.md", deflate: true, claims: { size: 2 ** 31 } },
    "zip 解压后过大（条目 a.md），无法读取。请删去过大的文件后重新打包。",
  ],
])("an entry is refused: %s", async (_, entry, message) => {
  // The sound entry in front shows that one bad entry fails the whole call, with no partial
  // result.
  await expect(unpackZip(buildZip([{ name: "好.md", data: "文" }, entry]))).rejects.toThrow(message);
});

test("a damaged archive is told apart from one that is none", async () => {
  const whole = buildZip([{ name: "a.md", data: "文" }, { name: "b.md" }]);
  await expect(unpackZip(new TextEncoder().encode("只是一段文字，不是压缩包。".repeat(9)))).rejects.toThrow(
    "不是有效的 zip 文件（找不到结尾目录）。",
  );
  await expect(unpackZip(new Uint8Array())).rejects.toThrow("找不到结尾目录");
  // A download that lost its beginning, and a directory that was written over.
  await expect(unpackZip(whole.slice(40))).rejects.toThrow("不是有效的 zip 文件（中央目录越界）。");
  // The search runs on a Buffer because a plain Uint8Array can only look for a single byte.
  // Zeroing the first byte of the signature leaves the end record and its offsets intact, so only
  // the record check can fail.
  const directory = Buffer.from(whole).indexOf("PK\x01\x02");
  await expect(unpackZip(whole.map((byte, at) => (at === directory ? 0 : byte)))).rejects.toThrow(
    "不是有效的 zip 文件（中央目录损坏）。",
  );
});

test("any single changed byte gives either the true texts or a clear message", async () => {
  const whole = buildZip([
    { name: "novel.json", data: "{}" },
    { name: "a.md", data: LONG, deflate: true },
  ]);
  for (let at = 0; at < whole.length; at++) {
    // XOR with 0x55 changes the byte whatever its value, and `map` copies, so each round damages
    // an otherwise intact archive.
    const damaged = whole.map((byte, index) => (index === at ? byte ^ 0x55 : byte));
    const read = await readTexts(damaged).catch((error: Error) => error.message);
    // A stray RangeError from reading out of bounds would not match this pattern. Names may come
    // back changed, as the checksum covers only the data.
    if (typeof read === "string") expect(read, `byte ${at}`).toMatch(/zip|重新打包/);
    else for (const [, text] of read) expect(["{}", LONG], `byte ${at}`).toContain(text);
  }
});

test("what an archive unpacks to is in memory only as far as its directory says", async () => {
  // Packed a piece at a time: what the test itself leaves in memory would hide what the reader takes.
  const packedPiece = deflateRawSync(new Uint8Array(2 ** 20), { finishFlush: constants.Z_SYNC_FLUSH });
  // A sync flush ends each piece on a byte boundary without a final block, so 64 copies join into
  // one valid stream of 64 MiB; the empty deflate at the end supplies the final block.
  const data = Buffer.concat([...Array<Buffer>(64).fill(packedPiece), deflateRawSync("")]);
  const lying = buildZip([{ name: "a.md", data, claims: { method: 8, size: 1000 } }]);
  const before = process.memoryUsage().arrayBuffers;
  let peak = 0;
  const watch = setInterval(() => {
    peak = Math.max(peak, process.memoryUsage().arrayBuffers - before);
  }, 1);
  await expect(unpackZip(lying)).rejects.toThrow("校验失败");
  clearInterval(watch);
  // The limit lies below the 64 MiB of the full data, so a reader that unpacked everything before
  // checking the size would exceed it.
  expect(peak / 2 ** 20).toBeLessThan(50);
});

test("a browser that can't unpack says what helps", async () => {
  vi.stubGlobal("DecompressionStream", undefined);
  const message = "当前环境不支持解压 deflate 条目，请升级浏览器或 iOS，或改用本应用导出的 zip。";
  await expect(unpackZip(buildZip([{ name: "a.md", data: LONG, deflate: true }]))).rejects.toThrow(message);
  // Stored entries never reach the decompressor, so they must still be readable without it.
  expect(await readTexts(buildZip([{ name: "a.md", data: "文" }]))).toEqual([["a.md", "文"]]);
  vi.unstubAllGlobals();
});
