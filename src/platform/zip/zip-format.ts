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

let crcTables: Uint32Array | undefined;

/** Four tables of 256 numbers: what a byte does to the checksum, and what it does one, two and three bytes later. */
function buildCrcTables(): Uint32Array {
  const tables = new Uint32Array(4 * 256);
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
  const byteAt = (at: number) => bytes[at] as number;
  const inTable = (at: number) => tables[at] as number;
  let crc = ~previous;
  let at = 0;
  // Four bytes a step: a whole book passes through here, at its backup and at its import.
  for (; at + 4 <= bytes.length; at += 4) {
    crc ^= byteAt(at) | (byteAt(at + 1) << 8) | (byteAt(at + 2) << 16) | (byteAt(at + 3) << 24);
    crc =
      inTable(768 + (crc & 0xff)) ^
      inTable(512 + ((crc >>> 8) & 0xff)) ^
      inTable(256 + ((crc >>> 16) & 0xff)) ^
      inTable(crc >>> 24);
  }
  for (; at < bytes.length; at++) crc = (crc >>> 8) ^ inTable((crc ^ byteAt(at)) & 0xff);
  return ~crc >>> 0;
}
