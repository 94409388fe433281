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

let crcTable: Uint32Array | undefined;

function buildCrcTable(): Uint32Array {
  return Uint32Array.from({ length: 256 }, (_, byte) => {
    let value = byte;
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
    return value;
  });
}

/** `previous` is the checksum of what came before, for data that arrives in pieces. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  crcTable ??= buildCrcTable();
  const table = crcTable;
  let crc = ~previous;
  for (let i = 0; i < bytes.length; i++) {
    crc = (crc >>> 8) ^ (table[(crc ^ (bytes[i] as number)) & 0xff] as number);
  }
  return ~crc >>> 0;
}
