/** Puts the texts that come with the program into the store, once for each version of it. */
import { isFileMissing } from "../../platform/book/text-files.ts";
import type { FileStore, TextFile } from "../../platform/file-store.ts";
import type { KeyValueStore } from "../../platform/platform-adapter.ts";
import { ASSET_ROOT, GLOBAL_MATERIALS_DIR } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";

/**
 * Paths are relative to the folder that the files go to. Asked for only when there is something to write, so that a
 * usual start loads none of the texts.
 */
type SeedPack = () => Promise<readonly TextFile[]>;

const ASSET_VERSION_KEY = "novel.assetVersion";
const GLOBAL_MATERIALS_VERSION_KEY = "novel.globalMaterialsVersion";

/** The genre templates belong to the program: each version brings them as they should be. True when it wrote them. */
export async function seedAssets(fs: FileStore, kv: KeyValueStore, pack: SeedPack, version: string): Promise<boolean> {
  if (kv.get(ASSET_VERSION_KEY) === version) return false;
  for (const { path, text } of await pack()) await fs.writeFile(joinPath(ASSET_ROOT, path), text);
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
  let hasWritten = false;
  for (const { path, text } of await pack()) {
    const target = joinPath(GLOBAL_MATERIALS_DIR, path);
    if (!(await isFileMissing(fs, target))) continue;
    await fs.writeFile(target, text);
    hasWritten = true;
  }
  await kv.set(GLOBAL_MATERIALS_VERSION_KEY, version);
  return hasWritten;
}
