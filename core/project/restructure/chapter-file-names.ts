/** Names that chapter files get while they are rearranged, and when they are put aside. */
import { pathKey } from "../../../src/platform/store-paths.ts";

export const TEMPORARY_NAME_BEGINNING = ".sid-tmp-";

/** Where a file waits while another one still has its new name. */
export function temporaryChapterName(number: number): string {
  return `${TEMPORARY_NAME_BEGINNING}${number}.md`;
}

export function isTemporaryChapterName(fileName: string): boolean {
  return /^\.sid-tmp-\d+\.md$/.test(fileName);
}

/** The file's own name, else one with the tag, else one with tag and number. Takes the name it gives. */
export function freeTrashName(taken: Set<string>, fileName: string, tag: string): string {
  const stem = fileName.replace(/\.md$/, "");
  let name = fileName;
  for (let number = 0; taken.has(pathKey(name)); number++) name = `${stem}-${tag}${number ? `-${number}` : ""}.md`;
  taken.add(pathKey(name));
  return name;
}
