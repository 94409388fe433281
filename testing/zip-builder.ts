/** Zips as other programs make them, and as nobody should: every field can be given a wrong value. */
import { crc32, deflateRawSync } from "node:zlib";

export interface BuiltEntry {
  name: string | Uint8Array;
  data?: string | Uint8Array;
  deflate?: boolean;
  /** Bit 11 says that the name is UTF-8. */
  flags?: number;
  /** What the directory claims, instead of the truth. */
  claims?: { method?: number; size?: number; packedSize?: number; crc?: number; local?: number };
}

export function buildZip(entries: readonly BuiltEntry[], comment = ""): Uint8Array<ArrayBuffer> {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const { name, data = "", deflate = false, flags = 0x800, claims = {} } of entries) {
    const [nameBytes, bytes] = [Buffer.from(name), Buffer.from(data)];
    const packed = deflate ? deflateRawSync(bytes) : bytes;
    const fields = Buffer.alloc(26);
    fields.writeUInt16LE(20, 0);
    fields.writeUInt16LE(flags, 2);
    fields.writeUInt16LE(claims.method ?? (deflate ? 8 : 0), 4);
    fields.writeUInt32LE(claims.crc ?? crc32(bytes), 10);
    fields.writeUInt32LE(claims.packedSize ?? packed.length, 14);
    fields.writeUInt32LE(claims.size ?? bytes.length, 18);
    fields.writeUInt16LE(nameBytes.length, 22);
    const place = Buffer.alloc(14);
    place.writeUInt32LE(claims.local ?? offset, 10);
    directory.push(Buffer.from("PK\x01\x02\x14\x00"), fields, place, nameBytes);
    const local = Buffer.concat([Buffer.from("PK\x03\x04"), fields, nameBytes, packed]);
    parts.push(local);
    offset += local.length;
  }
  const listed = Buffer.concat(directory);
  const end = Buffer.alloc(22);
  end.write("PK\x05\x06");
  end.writeUInt16LE(entries.length, 8);
  end.writeUInt16LE(entries.length, 10);
  end.writeUInt32LE(listed.length, 12);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(Buffer.byteLength(comment), 20);
  return new Uint8Array(Buffer.concat([...parts, listed, end, Buffer.from(comment)]));
}
