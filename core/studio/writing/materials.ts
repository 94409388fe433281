/** Makes, moves and removes the author's materials. */

import { isMaterialTemplateKind, materialTemplate } from "../../../src/platform/book/material-skeletons.ts";
import {
  getDisabledMaterials,
  normalizeMaterialScope,
  saveDisabledMaterials,
} from "../../../src/platform/book/materials.ts";
import { invalidateTextCache, isFileMissing, writeTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { readTextForUpdate } from "../../../src/platform/file-store.ts";
import { isNativeBuild } from "../../../src/platform/native-build.ts";
import {
  GLOBAL_MATERIALS_TRASH_DIR,
  HOTSPOTS_FILE,
  MATERIALS_DIR,
  TRASH_DIR,
} from "../../../src/platform/project-layout.ts";
import { childPath, joinPath, pathKey } from "../../../src/platform/store-paths.ts";
import { HOTSPOTS_FILE_HEADER } from "../../project/notes/hotspots.ts";
import { freeTrashName } from "../../project/restructure/chapter-file-names.ts";
import { isMaterialFileName } from "../message-checks.ts";
import type { BookDesk, Fields } from "../studio-desk.ts";
import { isValidMaterialName } from "../studio-protocol.ts";
import { materialPath } from "./material-path.ts";

type Scope = "global" | "project";

/**
 * Gives undefined for an unknown scope or a bad file name. Removal and the injection switch then
 * end silently, while `mayRemoveMaterial` answers true, which does no harm because
 * `removeMaterial` makes the same check again.
 */
function addressOf({ name, scope: asked }: Fields): { name: string; scope: Scope } | undefined {
  const scope = normalizeMaterialScope(asked);
  return scope && isMaterialFileName(name) ? { name, scope } : undefined;
}

/**
 * Scope, name, template and a free path are checked in that order, each with its own notice, and
 * nothing is written until all four have passed.
 */
export async function createMaterial(desk: BookDesk, message: Fields): Promise<void> {
  const { project } = desk;
  const { name, template } = message;
  const scope = normalizeMaterialScope(message.scope);
  if (!scope) return desk.notice("error", "未知素材位置：只支持项目素材或全局素材。");
  if (!isValidMaterialName(name)) {
    return desk.notice("error", "素材文件名不合法：只能是 materials/ 下的 .md 文件名。");
  }
  if (template !== undefined && !isMaterialTemplateKind(template)) {
    return desk.notice("error", "未知素材骨架：只支持 opening / benchmark / wordlist。");
  }
  const path = materialPath(project, name, scope);
  if (!(await isFileMissing(project.fs, path))) {
    return desk.notice("error", `${scope === "global" ? "全局素材" : "素材"}「${name}」已存在。`);
  }
  // The hotspots file of the book starts with its own header. Any other material gets its name
  // without the three characters of ".md" as heading: "人物.md" gives "# 人物", followed by a blank
  // line from the line below.
  const blank =
    path === joinPath(project.root, HOTSPOTS_FILE) ? HOTSPOTS_FILE_HEADER : `# ${name.slice(0, -".md".length)}\n`;
  const text = template ? materialTemplate(template, name) : `${blank}\n`;
  await writeTextFile(project.fs, path, text);
  // A shared material of the same name does not prevent the new one; the author is only told that
  // the book's file takes precedence.
  if (scope === "project" && (await existsBeyondDoubt(desk, materialPath(project, name, "global")))) {
    desk.notice("info", `项目素材「${name}」已建立，注入以本项目文件为准（全局同名素材被覆盖）。`);
  }
  notifyProjectChanged();
}

/** For a hint alone: a device that can't tell is no reason to speak. */
function existsBeyondDoubt({ project }: BookDesk, path: string): Promise<boolean> {
  return isFileMissing(project.fs, path).then(
    (missing) => !missing,
    () => false,
  );
}

export async function removeMaterial(desk: BookDesk, message: Fields): Promise<void> {
  const address = addressOf(message);
  if (!address) return;
  const { project } = desk;
  const { name, scope } = address;
  const trash = scope === "global" ? GLOBAL_MATERIALS_TRASH_DIR : joinPath(project.root, MATERIALS_DIR, TRASH_DIR);
  const failure = `删除「${name}」失败（文件可能已被外部移动）。`;
  // The place in the trash is passed as a function, so the trash folder is made and a name chosen
  // only once the material is known to exist. An error in either step ends in the same failure
  // notice as a failed move.
  if (!(await moveMaterial(desk, materialPath(project, name, scope), async () => freeInTrash(desk, trash, name)))) {
    return desk.notice("error", failure);
  }
  desk.notice("info", removedText(scope === "global"));
  notifyProjectChanged();
}

/** What no backup holds can't be brought back in a browser: one slip of the finger would cost every book a text. */
export async function mayRemoveMaterial({ ctx }: BookDesk, message: Fields): Promise<boolean> {
  const address = addressOf(message);
  // No question is asked for a material of the book, in a native build, or for a malformed
  // message.
  if (address?.scope !== "global" || isNativeBuild()) return true;
  const question = `「${address.name}」是所有书共用的素材，删除后在浏览器里取不回来。要删除吗？`;
  // Only the answer "删除" gives consent; anything else, a closed dialog included, keeps the
  // material.
  return (await ctx.adapter.interaction.confirm(question, ["删除", "取消"], { modal: true, level: "warn" })) === "删除";
}

/** A browser's store opens in no file manager. The book's own trash is in its backup; that of all books is in none. */
function removedText(isGlobal: boolean): string {
  const moved = `已移入 ${isGlobal ? "global-materials" : "materials"}/trash/`;
  if (isNativeBuild()) return `${moved}，需要时可在文件管理器里找回。`;
  return isGlobal ? `${moved}。` : `${moved}，需要时可从项目备份里找回。`;
}

/** Removed materials of one name all stay: the later ones get the time into their names. */
async function freeInTrash({ project }: BookDesk, trash: string, name: string): Promise<string> {
  // At the first removal there may be no trash folder yet, so it is made before it is listed.
  await project.fs.mkdir(trash);
  const taken = new Set((await project.fs.readDir(trash)).map((entry) => pathKey(entry.name)));
  // The time is in UTC. Dashes and colons go first, then the split at "T" and the dot leaves date,
  // time and milliseconds, of which the last are dropped: 07:08:09.123 becomes "070809".
  const [date = "", time = ""] = new Date().toISOString().replace(/[-:]/g, "").split(/[T.]/);
  return childPath(trash, freeTrashName(taken, name, `${date}-${time}`));
}

/** False when the file stayed where it was. */
async function moveMaterial({ project }: BookDesk, from: string, target: () => Promise<string>): Promise<boolean> {
  const { fs } = project;
  try {
    // A missing source ends the move before `target` is called, so nothing is created for it.
    if (await isFileMissing(fs, from)) return false;
    const to = await target();
    await fs.move(from, to);
    // The text cache may still hold something for the target path from before the move.
    invalidateTextCache(fs, to);
    return true;
  } catch (error) {
    console.warn("[studio] material not moved", error);
    return false;
  } finally {
    // This runs on every way out, the early return and the error included, since after a failed
    // move the cached text may no longer match what lies at the old path.
    invalidateTextCache(fs, from);
  }
}

/** The list holds bare names: a material of the book and a shared one of the same name have one switch. */
export async function setMaterialInjection(desk: BookDesk, message: Fields): Promise<void> {
  const address = addressOf(message);
  const { enabled } = message;
  if (!address || typeof enabled !== "boolean") return;
  const { ctx, project } = desk;
  const { name, scope } = address;
  if (await isFileMissing(project.fs, materialPath(project, name, scope))) return;
  // The name is taken out first and added again only when switching off, so switching off twice
  // still leaves a single entry. The other names keep their order.
  const others = getDisabledMaterials(ctx).filter((disabled) => disabled !== name);
  await saveDisabledMaterials(ctx, enabled ? others : [...others, name]);
  await desk.pushState();
}

/**
 * Moves the book's material to the shared ones, so the book keeps no copy of its own. It refuses
 * when a shared material of that name has a different text.
 */
export async function promoteMaterial(desk: BookDesk, { name }: Fields): Promise<void> {
  if (!isMaterialFileName(name)) return;
  const { project } = desk;
  const [own, shared] = [materialPath(project, name, "project"), materialPath(project, name, "global")];
  if (await isFileMissing(project.fs, own)) {
    return desk.notice("error", `收进全局失败：「${name}」不在本项目素材箱里。`);
  }
  // The same text is there when the program ended in the middle of this very move.
  const [ownText, sharedText] = await Promise.all([own, shared].map((path) => readTextForUpdate(project.fs, path)));
  // Equal texts go straight on to the move, which finishes what was interrupted. Different texts
  // stop it only if the shared file really exists; a missing one is simply a free place.
  if (ownText !== sharedText && !(await isFileMissing(project.fs, shared))) {
    return desk.notice("error", `全局已有同名素材「${name}」，请先在全局素材里改名或删除。`);
  }
  // The target is fixed here, yet going through `moveMaterial` also drops the cached texts of both
  // paths and turns an error into false.
  if (!(await moveMaterial(desk, own, async () => shared))) {
    return desk.notice("error", "收进全局失败（文件可能已被外部移动）。");
  }
  desk.notice("info", `已把「${name}」收进全局素材区，所有书共用这一份。`);
  notifyProjectChanged();
}

/**
 * The counterpart of `promoteMaterial`, except that the shared file stays where it is. Both paths
 * are checked before the write, so a material the book already has is refused rather than
 * replaced.
 */
export async function copyMaterialToProject(desk: BookDesk, { name }: Fields): Promise<void> {
  if (!isMaterialFileName(name)) return;
  const { project } = desk;
  const [own, shared] = [materialPath(project, name, "project"), materialPath(project, name, "global")];
  if (await isFileMissing(project.fs, shared)) {
    return desk.notice("error", `复制失败：全局素材「${name}」不存在。`);
  }
  if (!(await isFileMissing(project.fs, own))) {
    return desk.notice("error", `本项目已有同名素材「${name}」，请先改名或删除。`);
  }
  await writeTextFile(project.fs, own, await project.fs.readFile(shared));
  desk.notice("info", `已复制「${name}」到本项目，之后改动只影响本书（覆盖全局同名素材）。`);
  notifyProjectChanged();
}
