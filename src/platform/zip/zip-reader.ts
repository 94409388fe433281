/**
 * Reads zips that other programs or strangers made. Every entry is checked before the first one is handed out, and
 * unpacked in pieces: what an archive claims never decides how much memory is taken.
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
import type { Bytes } from "./zip-writer.ts";

export interface ZipReadEntry {
  name: string;
  /** Bytes of the unpacked data. */
  size: number;
  read(): Promise<Bytes>;
}

/** Far beyond any book: the largest file, and everything together. */
const MAX_ENTRY_BYTES = 256 * 2 ** 20;
const MAX_TOTAL_BYTES = 2 * 2 ** 30;

/** Small, because the decompressor may hand out a thousand times as much for each piece it is given. */
const PACKED_PIECE_BYTES = 16 * 1024;

interface StoredEntry {
  name: string;
  method: number;
  crc: number;
  size: number;
  packed: Bytes;
}

/** The entries in the order of the zip's directory, folder entries (names ending in "/") included. */
export async function readZip(bytes: Bytes): Promise<ZipReadEntry[]> {
  const entries = readDirectory(bytes);
  let total = 0;
  for (const { name, size } of entries) {
    total += size;
    if (size > MAX_ENTRY_BYTES || total > MAX_TOTAL_BYTES)
      throw new Error(`zip 解压后过大（条目 ${name}），无法读取。请删去过大的文件后重新打包。`);
  }
  for (const entry of entries) {
    if (!(await isIntact(entry))) throw new Error(`zip 条目 ${entry.name} 校验失败（文件可能已损坏）。`);
  }
  return entries.map((entry) => ({ name: entry.name, size: entry.size, read: () => unpack(entry) }));
}

function readDirectory(bytes: Bytes): StoredEntry[] {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  const end = findEndRecord(view);
  if (end === undefined) throw new Error("不是有效的 zip 文件（找不到结尾目录）。");
  const count = view.getUint16(end + 10, true);
  let at = view.getUint32(end + 16, true);
  if (at + count * ZIP_CENTRAL_SIZE > bytes.length) throw new Error("不是有效的 zip 文件（中央目录越界）。");
  const records: DirectoryRecord[] = [];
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
  return records.map((record, index) => readEntry(bytes, view, record, names[index] ?? ""));
}

/** One entry of the directory, as it stands in the file. */
interface DirectoryRecord {
  at: number;
  flags: number;
  name: Bytes;
}

function readEntry(bytes: Bytes, view: DataView, { at, flags }: DirectoryRecord, name: string): StoredEntry {
  const method = view.getUint16(at + 10, true);
  if (flags & ZIP_FLAG_ENCRYPTED) throw new Error(`不支持加密 zip（条目 ${name}）。`);
  const local = view.getUint32(at + 42, true);
  if (!hasRecord(view, local, ZIP_LOCAL_SIZE, ZIP_LOCAL_SIG)) {
    throw new Error(`不是有效的 zip 文件（条目 ${name} 的本地头损坏）。`);
  }
  // The local header has a name and an extra field of its own, which may differ in length.
  const start = local + ZIP_LOCAL_SIZE + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
  const packedEnd = start + view.getUint32(at + 20, true);
  if (packedEnd > bytes.length) throw new Error(`不是有效的 zip 文件（条目 ${name} 数据越界）。`);
  if (method !== ZIP_METHOD_STORED && method !== ZIP_METHOD_DEFLATE) {
    throw new Error(`不支持的压缩方式 ${method}（条目 ${name}），请用系统或常规工具重新打包。`);
  }
  const [crc, size] = [view.getUint32(at + 16, true), view.getUint32(at + 24, true)];
  return { name, method, crc, size, packed: bytes.subarray(start, packedEnd) };
}

function hasRecord(view: DataView, at: number, size: number, signature: number): boolean {
  return at + size <= view.byteLength && view.getUint32(at, true) === signature;
}

/** The end record stands last, but an archive comment may follow it. */
function findEndRecord(view: DataView): number | undefined {
  const last = view.byteLength - ZIP_END_SIZE;
  for (let at = last; at >= Math.max(0, last - ZIP_MAX_U16 - 1); at--) {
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

async function isIntact(entry: StoredEntry): Promise<boolean> {
  if (entry.method === ZIP_METHOD_STORED) {
    return entry.packed.length === entry.size && crc32(entry.packed) === entry.crc;
  }
  let size = 0;
  let crc = 0;
  const complete = await inflateRawEntry(entry.packed, (piece) => {
    size += piece.length;
    crc = crc32(piece, crc);
    return size <= entry.size;
  });
  return complete && size === entry.size && crc === entry.crc;
}

async function unpack(entry: StoredEntry): Promise<Bytes> {
  if (entry.method === ZIP_METHOD_STORED) return entry.packed;
  const data = new Uint8Array(entry.size);
  let size = 0;
  await inflateRawEntry(entry.packed, (piece) => {
    data.set(piece, size);
    size += piece.length;
    return true;
  });
  return data;
}

/** Hands out the unpacked data until `take` refuses a piece. False when it did, or when the data is damaged. */
async function inflateRawEntry(packed: Bytes, take: (piece: Uint8Array) => boolean): Promise<boolean> {
  let offset = 0;
  const source = new ReadableStream<Bytes>({
    pull(controller) {
      if (offset < packed.length) controller.enqueue(packed.subarray(offset, offset + PACKED_PIECE_BYTES));
      else controller.close();
      offset += PACKED_PIECE_BYTES;
    },
  });
  const reader = source.pipeThrough(createInflater()).getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return true;
      if (!take(value)) {
        await reader.cancel();
        return false;
      }
    }
  } catch {
    return false;
  }
}

function createInflater(): DecompressionStream {
  try {
    return new DecompressionStream("deflate-raw");
  } catch {
    throw new Error("当前环境不支持解压 deflate 条目，请升级浏览器或 iOS，或改用本应用导出的 zip。");
  }
}
