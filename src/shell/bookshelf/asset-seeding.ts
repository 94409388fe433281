/** Puts the texts that come with the program into the store, once for each version of it. */
import { isFileMissing } from "../../platform/book/text-files.ts";
import type { FileStore, TextFile } from "../../platform/file-store.ts";
import { writeNewFiles } from "../../platform/new-files.ts";
import type { KeyValueStore } from "../../platform/platform-adapter.ts";
import { ASSET_ROOT, GLOBAL_MATERIALS_DIR } from "../../platform/project-layout.ts";
import { mapSideBySide } from "../../platform/side-by-side.ts";
import { joinPath } from "../../platform/store-paths.ts";

/**
 * Paths are relative to the folder that the files go to. Asked for only when there is something to write, so that a
 * usual start loads none of the texts.
 */
type SeedPack = () => Promise<readonly TextFile[]>;

const ASSET_VERSION_KEY = "novel.assetVersion";
const GLOBAL_MATERIALS_VERSION_KEY = "novel.globalMaterialsVersion";

const LOOKS_AT_ONCE = 8;

const inFolder = (folder: string, files: readonly TextFile[]): TextFile[] =>
  files.map(({ path, text }) => ({ path: joinPath(folder, path), text }));

/** The genre templates belong to the program: each version brings them as they should be. True when it wrote them. */
export async function seedAssets(fs: FileStore, kv: KeyValueStore, pack: SeedPack, version: string): Promise<boolean> {
  if (kv.get(ASSET_VERSION_KEY) === version) return false;
  await writeNewFiles(fs, inFolder(ASSET_ROOT, await pack()));
  await kv.set(ASSET_VERSION_KEY, version);
  return true;
}

/** The word lists become the author's: each version only brings those that are missing. True when it wrote any. */
export async function seedGlobalMaterials(
  fs: FileStore,
  kv: KeyValueStore,
  pack: SeedPack,
  version: string,
): Promise<boolean> {
  if (kv.get(GLOBAL_MATERIALS_VERSION_KEY) === version) return false;
  const files = inFolder(GLOBAL_MATERIALS_DIR, await pack());
  const isMissing = await mapSideBySide(files, LOOKS_AT_ONCE, ({ path }) => isFileMissing(fs, path));
  const missing = files.filter((_, at) => isMissing[at]);
  await writeNewFiles(fs, missing);
  await kv.set(GLOBAL_MATERIALS_VERSION_KEY, version);
  return missing.length > 0;
}
