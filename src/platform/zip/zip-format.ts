/** The numbers of the zip container. All integers in it are little-endian; there is no Zip64 here. */

export const ZIP_LOCAL_SIG = 0x04034b50;
export const ZIP_CENTRAL_SIG = 0x02014b50;
export const ZIP_END_SIG = 0x06054b50;

/** Fixed part of each record; names and the like follow. */
export const ZIP_LOCAL_SIZE = 30;
export const ZIP_CENTRAL_SIZE = 46;
export const ZIP_END_SIZE = 22;

export const ZIP_METHOD_STORED = 0;
export const ZIP_METHOD_DEFLATE = 8;
export const ZIP_FLAG_ENCRYPTED = 0x0001;
export const ZIP_FLAG_UTF8 = 0x0800;

export const ZIP_MAX_U16 = 0xffff;
export const ZIP_MAX_U32 = 0xffffffff;

/** Bytes that one step of the checksum takes. */
const CRC_STEP = 16;

let crcTables: Uint32Array | undefined;

/** Tables of 256 numbers: what a byte does to the checksum, and what it does one, two, three … bytes later. */
function buildCrcTables(): Uint32Array {
  const tables = new Uint32Array(CRC_STEP * 256);
  for (let byte = 0; byte < 256; byte++) {
    let value = byte;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
    tables[byte] = value;
  }
  for (let at = 256; at < tables.length; at++) {
    const before = tables[at - 256] as number;
    tables[at] = (before >>> 8) ^ (tables[before & 0xff] as number);
  }
  return tables;
}

/** `previous` is the checksum of what came before, for data that arrives in pieces. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  crcTables ??= buildCrcTables();
  const tables = crcTables;
  const { length } = bytes;
  const byteAt = (at: number) => bytes[at] as number;
  /** What a byte does, so many bytes later. */
  const later = (steps: number, byte: number) => tables[steps * 256 + byte] as number;
  let crc = ~previous;
  let at = 0;
  // Sixteen bytes a step, written out: a whole book passes through here, at its backup and at its import.
  for (; at + CRC_STEP <= length; at += CRC_STEP) {
    crc ^= byteAt(at) | (byteAt(at + 1) << 8) | (byteAt(at + 2) << 16) | (byteAt(at + 3) << 24);
    crc =
      later(15, crc & 0xff) ^
      later(14, (crc >>> 8) & 0xff) ^
      later(13, (crc >>> 16) & 0xff) ^
      later(12, crc >>> 24) ^
      later(11, byteAt(at + 4)) ^
      later(10, byteAt(at + 5)) ^
      later(9, byteAt(at + 6)) ^
      later(8, byteAt(at + 7)) ^
      later(7, byteAt(at + 8)) ^
      later(6, byteAt(at + 9)) ^
      later(5, byteAt(at + 10)) ^
      later(4, byteAt(at + 11)) ^
      later(3, byteAt(at + 12)) ^
      later(2, byteAt(at + 13)) ^
      later(1, byteAt(at + 14)) ^
      later(0, byteAt(at + 15));
  }
  for (; at < length; at++) crc = (crc >>> 8) ^ later(0, (crc ^ byteAt(at)) & 0xff);
  return ~crc >>> 0;
}
