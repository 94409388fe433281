/*
 * Checks the writer's output byte by byte against a fixed layout, by reading it back, and by
 * comparing its two ways of adding texts. The chunks must be joined in the order they are
 * returned, with those of `finish` last, because the directory holds offsets counted from the
 * first byte.
 */
import { expect, test } from "vitest";
import { unpackZip } from "../../../testing/zip-files.ts";
import { createZipWriter } from "./zip-writer.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

test("an archive is laid out as every zip program expects", () => {
  const writer = createZipWriter();
  // Month 2 is March. The time packs to 0x28c3, with the seconds halved from 7 to 3, and the date
  // to 0x6664; both appear low byte first as c3286466.
  const mtime = new Date(2031, 2, 4, 5, 6, 7);
  const chunks = [...writer.add({ name: "章/一.md", data: bytes("灯"), mtime }), ...writer.finish()];
  expect(
    Buffer.concat(chunks)
      .toString("hex")
      .match(/.{1,80}/g),
  ).toMatchInlineSnapshot(`
    [
      "504b0304140000080000c328646644081d3703000000030000000a000000e7aba02fe4b8802e6d64",
      "e781af504b01021403140000080000c328646644081d3703000000030000000a0000000000000000",
      "000000a48100000000e7aba02fe4b8802e6d64504b05060000000001000100380000002b00000000",
      "00",
    ]
  `);
});

test("entries come back in order, with their names and data", async () => {
  const writer = createZipWriter();
  const texts = ["", "雨夜", "𠮷".repeat(5000)];
  const chunks = texts.flatMap((text, index) => writer.add({ name: `${index}/雨.md`, data: bytes(text) }));
  const entries = await unpackZip(new Uint8Array(Buffer.concat([...chunks, ...writer.finish()])));
  expect(entries.map(({ name }) => name)).toEqual(["0/雨.md", "1/雨.md", "2/雨.md"]);
  expect(entries.map(({ data }) => new TextDecoder().decode(data))).toEqual(texts);
});

test("texts come out as entries do, whatever their size", () => {
  // The 1,200,000 bytes of "长" exceed a piece and go out alone, between texts that share one. The
  // lone surrogate must become the same replacement character on both paths.
  const files = ["灯", "雨夜".repeat(90_000), "", "长".repeat(400_000), "夜雨".repeat(90_000), "a\ud800", "灯灯"].map(
    (text, at) => ({
      path: `章/${"一".repeat(9 - at)}.md`,
      text,
    }),
  );
  const [one, many] = [createZipWriter(), createZipWriter()];
  const expected = files.flatMap(({ path, text }) => one.add({ name: path, data: bytes(text) }));
  const pieces: Buffer[] = [];
  for (const portion of [files.slice(0, 5), files.slice(5)]) {
    // The copy is needed because the next piece overwrites the same buffer.
    for (const piece of many.addTexts(portion)) pieces.push(Buffer.from(piece));
  }
  expect(Buffer.concat([...pieces, ...many.finish()]).equals(Buffer.concat([...expected, ...one.finish()]))).toBe(true);
});

test("what the format can't hold is refused", () => {
  const writer = createZipWriter();
  const empty = new Uint8Array();
  for (let entry = 0; entry < 65535; entry++) writer.add({ name: "a", data: empty });
  expect(() => writer.add({ name: "a", data: empty })).toThrow("条目数超过 zip 上限 65535。");
  // Only the length is real, which spares 4 GiB of memory: the size checks must throw before the
  // checksum touches the data.
  const huge = { length: 2 ** 32 } as unknown as Uint8Array<ArrayBuffer>;
  expect(() => createZipWriter().add({ name: "巨.md", data: huge })).toThrow("文件 巨.md 超过 zip 单文件 4GB 上限。");
  // This length passes the limit for one file, but the 31 bytes of header and name push the total
  // over.
  const full = { length: 2 ** 32 - 1 } as unknown as Uint8Array<ArrayBuffer>;
  expect(() => createZipWriter().add({ name: "a", data: full })).toThrow("打包总量超过 zip 4GB 上限。");
});
