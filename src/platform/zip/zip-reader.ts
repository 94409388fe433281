/**
 * Reads zips that other programs or strangers made. An entry's data is checked before it is handed out, and unpacked in
 * pieces: what an archive claims never decides how much memory is taken.
 */
import { decodeUtf8 } from "../decode-text.ts";
import {
  crc32,
  ZIP_CENTRAL_SIG,
  ZIP_CENTRAL_SIZE,
  ZIP_END_SIG,
  ZIP_END_SIZE,
  ZIP_FLAG_ENCRYPTED,
  ZIP_FLAG_UTF8,
  ZIP_LOCAL_SIG,
  ZIP_LOCAL_SIZE,
  ZIP_MAX_U16,
  ZIP_METHOD_DEFLATE,
  ZIP_METHOD_STORED,
} from "./zip-format.ts";
import type { ZipSource } from "./zip-source.ts";
import type { Bytes } from "./zip-writer.ts";

export interface ZipReadEntry {
  name: string;
  /** Bytes of the unpacked data. */
  size: number;
  method: number;
  crc: number;
  packedSize: number;
  /** Where its local header stands in the file, with its data behind it. */
  start: number;
  /** Where something else begins. */
  end: number;
}

/** Far beyond any book: the largest file, and everything together. */
const MAX_ENTRY_BYTES = 256 * 2 ** 20;
const MAX_TOTAL_BYTES = 2 * 2 ** 30;

/** Entries are read in one go while no more than every second byte lies between them. */
const MOST_READ_IN_VAIN = 2;

/** Small, because the decompressor may hand out a thousand times as much for each piece it is given. */
const PACKED_PIECE_BYTES = 16 * 1024;

/** The entries in the order of the zip's directory, folder entries (names ending in "/") included. */
export async function readZip(source: ZipSource): Promise<ZipReadEntry[]> {
  const entries = await readDirectory(source);
  let total = 0;
  for (const { name, size } of entries) {
    total += size;
    if (size > MAX_ENTRY_BYTES || total > MAX_TOTAL_BYTES)
      throw new Error(`zip 解压后过大（条目 ${name}），无法读取。请删去过大的文件后重新打包。`);
  }
  return entries;
}

/**
 * The unpacked data of some entries, in their order. The first one that isn't what the directory says fails it. What stands
 * side by side in the file is read in one go.
 */
export async function unpackEntries(source: ZipSource, entries: readonly ZipReadEntry[]): Promise<Bytes[]> {
  const start = entries.reduce((least, entry) => Math.min(least, entry.start), source.size);
  const end = entries.reduce((most, entry) => Math.max(most, entry.end), 0);
  const wanted = entries.reduce((sum, entry) => sum + entry.end - entry.start, 0);
  const whole = end - start <= wanted * MOST_READ_IN_VAIN ? await source.read(start, end) : undefined;
  return Promise.all(
    entries.map(async (entry) =>
      unpack(
        entry,
        whole?.subarray(entry.start - start, entry.end - start) ?? (await source.read(entry.start, entry.end)),
      ),
    ),
  );
}

async function readDirectory(source: ZipSource): Promise<ZipReadEntry[]> {
  const tailAt = Math.max(0, source.size - ZIP_END_SIZE - ZIP_MAX_U16);
  const tail = viewOf(await source.read(tailAt, source.size));
  const end = findEndRecord(tail);
  if (end === undefined) throw new Error("不是有效的 zip 文件（找不到结尾目录）。");
  const count = tail.getUint16(end + 10, true);
  const start = tail.getUint32(end + 16, true);
  if (start + count * ZIP_CENTRAL_SIZE > tailAt + end) throw new Error("不是有效的 zip 文件（中央目录越界）。");
  const bytes = await source.read(start, tailAt + end);
  const view = viewOf(bytes);
  const records: DirectoryRecord[] = [];
  let at = 0;
  for (let index = 0; index < count; index++) {
    if (!hasRecord(view, at, ZIP_CENTRAL_SIZE, ZIP_CENTRAL_SIG)) {
      throw new Error("不是有效的 zip 文件（中央目录损坏）。");
    }
    const nameEnd = at + ZIP_CENTRAL_SIZE + view.getUint16(at + 28, true);
    const flags = view.getUint16(at + 8, true);
    records.push({ at, flags, name: bytes.subarray(at + ZIP_CENTRAL_SIZE, nameEnd) });
    at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
  }
  // The count has two bytes. A larger archive states a part of it, and the book would lose the other files unseen.
  if (hasRecord(view, at, ZIP_CENTRAL_SIZE, ZIP_CENTRAL_SIG)) {
    throw new Error("zip 里的文件超过 65535 个，无法读取。请删去用不到的文件后重新打包。");
  }
  const names = decodeZipNames(records);
  const starts = records.map((record) => view.getUint32(record.at + 42, true));
  const borders = [...starts, start].sort((a, b) => a - b);
  const ends = new Map(borders.map((border, order) => [border, borders[order + 1] ?? source.size]));
  return records.map((record, index) => {
    const local = starts[index] ?? 0;
    return readEntry(view, record, { name: names[index] ?? "", start: local, end: ends.get(local) ?? local });
  });
}

/** One entry of the directory, as it stands in the file. */
interface DirectoryRecord {
  at: number;
  flags: number;
  name: Bytes;
}

function readEntry(
  view: DataView,
  { at, flags }: DirectoryRecord,
  place: Pick<ZipReadEntry, "name" | "start" | "end">,
): ZipReadEntry {
  const method = view.getUint16(at + 10, true);
  if (flags & ZIP_FLAG_ENCRYPTED) throw new Error(`不支持加密 zip（条目 ${place.name}）。`);
  if (method !== ZIP_METHOD_STORED && method !== ZIP_METHOD_DEFLATE) {
    throw new Error(`不支持的压缩方式 ${method}（条目 ${place.name}），请用系统或常规工具重新打包。`);
  }
  const [crc, packedSize, size] = [16, 20, 24].map((field) => view.getUint32(at + field, true)) as [
    number,
    number,
    number,
  ];
  return { ...place, method, crc, packedSize, size };
}

function viewOf(bytes: Bytes): DataView {
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
}

function hasRecord(view: DataView, at: number, size: number, signature: number): boolean {
  return at + size <= view.byteLength && view.getUint32(at, true) === signature;
}

/** The end record stands last, but an archive comment may follow it. */
function findEndRecord(view: DataView): number | undefined {
  const last = view.byteLength - ZIP_END_SIZE;
  for (let at = last; at >= 0; at--) {
    if (view.getUint32(at, true) === ZIP_END_SIG) return at;
  }
  return undefined;
}

/**
 * Names without the UTF-8 flag come from older programs, which write all of them in UTF-8 or all in GBK. Some GBK names are
 * sound UTF-8 by chance, so it takes one that isn't to tell.
 */
function decodeZipNames(records: readonly DirectoryRecord[]): string[] {
  const isFlagged = ({ flags }: DirectoryRecord) => (flags & ZIP_FLAG_UTF8) !== 0;
  const isGbk = records.some((record) => !isFlagged(record) && decodeUtf8(record.name) === undefined);
  const [utf8, other] = [new TextDecoder(), new TextDecoder(isGbk ? "gbk" : "utf-8")];
  return records.map((record) => (isFlagged(record) ? utf8 : other).decode(record.name));
}

/** `stored` holds the entry from its local header on. */
async function unpack(entry: ZipReadEntry, stored: Bytes): Promise<Bytes> {
  const view = viewOf(stored);
  if (!hasRecord(view, 0, ZIP_LOCAL_SIZE, ZIP_LOCAL_SIG)) {
    throw new Error(`不是有效的 zip 文件（条目 ${entry.name} 的本地头损坏）。`);
  }
  // The local header has a name and an extra field of its own, which may differ in length.
  const start = ZIP_LOCAL_SIZE + view.getUint16(26, true) + view.getUint16(28, true);
  const packed = stored.subarray(start, start + entry.packedSize);
  if (packed.length < entry.packedSize) throw new Error(`不是有效的 zip 文件（条目 ${entry.name} 数据越界）。`);
  const data = entry.method === ZIP_METHOD_STORED ? packed : await inflateRawEntry(packed, entry.size);
  if (data?.length !== entry.size || crc32(data) !== entry.crc) {
    throw new Error(`zip 条目 ${entry.name} 校验失败（文件可能已损坏）。`);
  }
  return data;
}

/** Undefined for damaged data, and as soon as there is more of it than the size says. */
async function inflateRawEntry(packed: Bytes, size: number): Promise<Bytes | undefined> {
  let offset = 0;
  const source = new ReadableStream<Bytes>({
    pull(controller) {
      if (offset < packed.length) controller.enqueue(packed.subarray(offset, offset + PACKED_PIECE_BYTES));
      else controller.close();
      offset += PACKED_PIECE_BYTES;
    },
  });
  const reader = source.pipeThrough(createInflater()).getReader();
  const pieces: Uint8Array[] = [];
  let unpacked = 0;
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) break;
      unpacked += value.length;
      if (unpacked > size) {
        await reader.cancel();
        return undefined;
      }
      pieces.push(value);
    }
  } catch {
    return undefined;
  }
  const data = new Uint8Array(unpacked);
  let at = 0;
  for (const piece of pieces) {
    data.set(piece, at);
    at += piece.length;
  }
  return data;
}

function createInflater(): DecompressionStream {
  try {
    return new DecompressionStream("deflate-raw");
  } catch {
    throw new Error("当前环境不支持解压 deflate 条目，请升级浏览器或 iOS，或改用本应用导出的 zip。");
  }
}
