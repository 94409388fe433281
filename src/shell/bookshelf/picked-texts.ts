/** Text files that the author picked, read as whatever program wrote them. */
import { decodeTextBytes } from "../../platform/decode-text.ts";

export interface ImportTextFile {
  name: string;
  text: string;
}

export function readPickedTexts(files: readonly File[]): Promise<ImportTextFile[]> {
  return Promise.all(
    files.map(async (file) => ({
      name: file.name,
      text: decodeTextBytes(new Uint8Array(await file.arrayBuffer())),
    })),
  );
}

/** Without the ending. */
export function fileStem(name: string): string {
  return name.replace(/\.[^.]*$/, "").trim();
}
