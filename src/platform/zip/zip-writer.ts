/** Writes a zip of uncompressed entries piece by piece: only the directory stays in memory. */
import type { TextFile } from "../file-store.ts";
import {
  crc32,
  ZIP_CENTRAL_SIG,
  ZIP_CENTRAL_SIZE,
  ZIP_END_SIG,
  ZIP_END_SIZE,
  ZIP_FLAG_UTF8,
  ZIP_LOCAL_SIG,
  ZIP_LOCAL_SIZE,
  ZIP_MAX_U16,
  ZIP_MAX_U32,
  ZIP_METHOD_STORED,
} from "./zip-format.ts";

export type Bytes = Uint8Array<ArrayBuffer>;

export interface ZipEntry {
  /** Path inside the zip, with "/". */
  name: string;
  data: Bytes;
  mtime?: Date;
}

export interface ZipWriter {
  /** Local header and data, to be put out in this order right away. */
  add(entry: ZipEntry): [header: Bytes, data: Bytes];
  /**
   * The same for texts. Small ones come many in a piece, and the next piece takes the place of the one before: by then it
   * has to be put out or copied.
   */
  addTexts(files: readonly TextFile[]): Generator<Bytes>;
  /** Central directory and end record. */
  finish(): [directory: Bytes, end: Bytes];
}

interface CentralRecord {
  name: string;
  /** In bytes. */
  nameLength: number;
  crc: number;
  size: number;
  offset: number;
  stamp: DosStamp;
}

interface DosStamp {
  time: number;
  date: number;
}

const VERSION = 20;
/** Whoever takes a piece pays for each of them, and for much larger ones with fresh memory. */
const PIECE_BYTES = 900 * 1024;
/** The most that one character unit takes in UTF-8. */
const MAX_UTF8_BYTES = 3;
/** Common unpackers read names as an old Windows code page, whatever the flags say, unless a Unix system made the zip. */
const MADE_ON_UNIX = 3 << 8;
/** A plain file that its owner may read and write, others read: without it, unpacked files can't be opened there. */
const UNIX_FILE_MODE = 0o100644;

function dosDateTime(mtime: Date | undefined): DosStamp {
  if (!mtime || Number.isNaN(mtime.getTime())) return { time: 0, date: 0 };
  const year = Math.min(2107, Math.max(1980, mtime.getFullYear()));
  return {
    time: (mtime.getHours() << 11) | (mtime.getMinutes() << 5) | (mtime.getSeconds() >> 1),
    date: ((year - 1980) << 9) | ((mtime.getMonth() + 1) << 5) | mtime.getDate(),
  };
}

export function createZipWriter(): ZipWriter {
  const encoder = new TextEncoder();
  const records: CentralRecord[] = [];
  let reused: Bytes | undefined;
  let emitted = 0;

  const requireRoom = (bytes: number) => {
    if (emitted + bytes > ZIP_MAX_U32) throw new Error("打包总量超过 zip 4GB 上限。");
  };

  /** Takes the entry into the directory. Its local header goes out at once, its data right behind. */
  const enter = (name: string, nameLength: number, data: Bytes, mtime?: Date): CentralRecord => {
    if (records.length >= ZIP_MAX_U16) throw new Error("条目数超过 zip 上限 65535。");
    if (data.length > ZIP_MAX_U32) throw new Error(`文件 ${name} 超过 zip 单文件 4GB 上限。`);
    const size = ZIP_LOCAL_SIZE + nameLength + data.length;
    requireRoom(size);
    const record = {
      name,
      nameLength,
      crc: crc32(data),
      size: data.length,
      offset: emitted,
      stamp: dosDateTime(mtime),
    };
    records.push(record);
    emitted += size;
    return record;
  };

  return {
    add({ name, data, mtime }) {
      const nameBytes = encoder.encode(name);
      const header = new Uint8Array(ZIP_LOCAL_SIZE + nameBytes.length);
      writeLocalHeader(new DataView(header.buffer), 0, enter(name, nameBytes.length, data, mtime));
      header.set(nameBytes, ZIP_LOCAL_SIZE);
      return [header, data];
    },

    *addTexts(files) {
      reused ??= new Uint8Array(PIECE_BYTES);
      const piece = reused;
      const view = new DataView(piece.buffer);
      let end = 0;
      for (const { path, text } of files) {
        const room = ZIP_LOCAL_SIZE + (path.length + text.length) * MAX_UTF8_BYTES;
        if (end > 0 && end + room > PIECE_BYTES) {
          yield piece.subarray(0, end);
          end = 0;
        }
        if (room > PIECE_BYTES) {
          yield* this.add({ name: path, data: encoder.encode(text) });
          continue;
        }
        const start = end;
        const name = start + ZIP_LOCAL_SIZE;
        const data = name + encoder.encodeInto(path, piece.subarray(name)).written;
        end = data + encoder.encodeInto(text, piece.subarray(data)).written;
        writeLocalHeader(view, start, enter(path, data - name, piece.subarray(data, end)));
      }
      if (end > 0) yield piece.subarray(0, end);
    },

    finish() {
      const size = records.reduce((sum, { nameLength }) => sum + ZIP_CENTRAL_SIZE + nameLength, 0);
      requireRoom(size + ZIP_END_SIZE);
      const directory = new Uint8Array(size);
      const view = new DataView(directory.buffer);
      let at = 0;
      for (const record of records) {
        view.setUint32(at, ZIP_CENTRAL_SIG, true);
        view.setUint16(at + 4, MADE_ON_UNIX | VERSION, true);
        writeSharedFields(view, at + 6, record);
        view.setUint16(at + 40, UNIX_FILE_MODE, true);
        view.setUint32(at + 42, record.offset, true);
        at += ZIP_CENTRAL_SIZE;
        encoder.encodeInto(record.name, directory.subarray(at));
        at += record.nameLength;
      }
      const end = new DataView(new ArrayBuffer(ZIP_END_SIZE));
      end.setUint32(0, ZIP_END_SIG, true);
      end.setUint16(8, records.length, true);
      end.setUint16(10, records.length, true);
      end.setUint32(12, size, true);
      end.setUint32(16, emitted, true);
      return [directory, new Uint8Array(end.buffer)];
    },
  };
}

function writeLocalHeader(view: DataView, at: number, record: CentralRecord): void {
  view.setUint32(at, ZIP_LOCAL_SIG, true);
  writeSharedFields(view, at + 4, record);
}

/** The run of fields from "version needed" to the length of the extra field, alike in local and central headers. */
function writeSharedFields(view: DataView, at: number, { nameLength, crc, size, stamp }: CentralRecord): void {
  view.setUint16(at, VERSION, true);
  view.setUint16(at + 2, ZIP_FLAG_UTF8, true);
  view.setUint16(at + 4, ZIP_METHOD_STORED, true);
  view.setUint16(at + 6, stamp.time, true);
  view.setUint16(at + 8, stamp.date, true);
  view.setUint32(at + 10, crc, true);
  view.setUint32(at + 14, size, true);
  view.setUint32(at + 18, size, true);
  view.setUint16(at + 22, nameLength, true);
  // No extra field. In a piece that is used again the place is not empty.
  view.setUint16(at + 24, 0, true);
}
