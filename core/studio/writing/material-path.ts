import { globalMaterialPath } from "../../../src/platform/book/materials.ts";
import type { BookFolder } from "../../../src/platform/book/project.ts";
import { MATERIALS_DIR } from "../../../src/platform/project-layout.ts";
import { childPath, joinPath } from "../../../src/platform/store-paths.ts";

/** Where a material lies: in the book, or with those that all books share. */
export function materialPath(book: BookFolder, name: string, scope: "global" | "project"): string {
  return scope === "global" ? globalMaterialPath(name) : childPath(joinPath(book.root, MATERIALS_DIR), name);
}
