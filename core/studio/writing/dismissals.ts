/** What the author tells the checks about his book: which findings, words and names they are to leave alone. */
import { updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import { saveProjectMeta } from "../../../src/platform/book/project-meta.ts";
import { updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import { PHRASE_WHITELIST_FILE } from "../../../src/platform/project-layout.ts";
import { joinPath } from "../../../src/platform/store-paths.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { addWhitelistTerm } from "../../checks/words/term-list.ts";
import { addEntityAlias } from "../../project/bible/entities.ts";
import { splitNameList } from "../../text/field-lines.ts";
import { splitLines } from "../../text/lines.ts";
import type { BookDesk, Fields, StudioDesk } from "../studio-desk.ts";

const PHRASE_MAX = 200;
const NAME_MAX = 40;
const PHRASE_LIST_HEAD = "# 句式豁免清单（一行一段字面文本；# 开头为注释）";

/** A text that can stand on a line of its own; "" for any other. */
function oneLine(value: unknown, max = Number.POSITIVE_INFINITY): string {
  // Line breaks at the ends are trimmed away, while one inside spoils the text: "甲\n" gives "甲",
  // "甲\n乙" gives "". Callers return silently on "", so an overlong phrase or name is dropped
  // without a message.
  const text = typeof value === "string" ? value.trim() : "";
  return text.length <= max && !/[\r\n]/.test(text) ? text : "";
}

async function tellChanged(desk: StudioDesk, message: string): Promise<void> {
  notifyProjectChanged();
  desk.ctx.adapter.notify.info(message);
  await desk.pushState();
}

/**
 * The entity must already be registered under exactly this title; otherwise the author is warned
 * and the document stays untouched.
 */
export async function addAlias(desk: BookDesk, message: Fields): Promise<void> {
  const [title, alias] = [oneLine(message.title), oneLine(message.alias)];
  if (!title || !alias) return;
  if (!desk.project.entities.some((entity) => entity.title === title)) {
    return desk.ctx.adapter.notify.warn(`实体词表里没有「${title}」，请先登记它。`);
  }
  const changed = await changes((note) =>
    updateProjectDoc(desk.project, "entities", (text) => note(text, addEntityAlias(text, title, alias))),
  );
  if (changed) await tellChanged(desk, `已把「${alias}」加入「${title}」的别名。`);
  else desk.ctx.adapter.notify.info(`「${alias}」已经是「${title}」的别名。`);
}

/**
 * `kind` names both the document to update and the prefix of the finding's id, so the two must
 * keep the same spelling.
 */
export async function allowWord(desk: BookDesk, kind: "profanity" | "cliche", message: Fields): Promise<void> {
  const word = oneLine(message.word);
  if (!word) return;
  const { project } = desk;
  const changed = await changes((note) =>
    updateProjectDoc(project, kind, (text) => note(text, addWhitelistTerm(text, word))),
  );
  if (!changed) return desk.ctx.adapter.notify.info(`「${word}」已在白名单中。`);
  const { meta } = project;
  // The whitelist now covers the word, so a dismissal of the same finding, such as "cliche:某词", is
  // dropped from the ignored list. The metadata is saved only if there was one.
  const id = `${kind}:${word}`;
  if (meta.ignoredIssues.includes(id)) {
    await saveProjectMeta(project, { ...meta, ignoredIssues: meta.ignoredIssues.filter((other) => other !== id) });
  }
  await tellChanged(desk, `已把「${word}」加入白名单，扫描与诊断将不再提示该词。`);
}

/**
 * Phrases are kept one to a line in a text file of the book, which is why one with an inner line
 * break can't be added.
 */
export async function allowPhrase(desk: BookDesk, message: Fields): Promise<void> {
  const phrase = oneLine(message.text, PHRASE_MAX);
  if (!phrase) return;
  const { project } = desk;
  const changed = await changes((note) =>
    updateTextFile(project.fs, joinPath(project.root, PHRASE_WHITELIST_FILE), (text) => {
      const isListed = splitLines(text).some((line) => line.trim() === phrase);
      // An empty file first gets the heading and a blank line. Otherwise trailing blanks shrink to
      // a single line break, so the phrase starts on its own line: "甲\n\n\n" with 乙 added becomes
      // "甲\n乙\n".
      const head = text.trim() ? `${text.trimEnd()}\n` : `${PHRASE_LIST_HEAD}\n\n`;
      return note(text, isListed ? text : `${head}${phrase}\n`);
    }),
  );
  if (changed) await tellChanged(desk, "已把这一句加入句式豁免清单，重扫后不再提示。");
  else desk.ctx.adapter.notify.info("这一句已在豁免清单里。");
}

/** Whether the update changed its text. */
async function changes(
  update: (note: (before: string, after: string) => string) => Promise<unknown>,
): Promise<boolean> {
  // Set from inside the callback, because the update's own result is ignored. If the callback
  // never runs the answer is false, and if it runs more than once the last run counts.
  let changed = false;
  await update((before, after) => {
    changed = before !== after;
    return after;
  });
  return changed;
}

/** Dismisses a finding, or takes that back. */
export async function toggleIgnored(desk: BookDesk, { issueId }: Fields): Promise<void> {
  // The id is only trimmed, not checked against existing findings; an empty one or a non-string
  // changes nothing.
  const id = typeof issueId === "string" ? issueId.trim() : "";
  if (!id) return;
  const { project } = desk;
  const { ignoredIssues } = project.meta;
  // A shorter list means the id was there, and that list is saved; otherwise the id is appended.
  // From [a, b], toggling a leaves [b], while toggling c gives [a, b, c]. Duplicates of an id all
  // go at once.
  const others = ignoredIssues.filter((other) => other !== id);
  await saveProjectMeta(project, {
    ...project.meta,
    ignoredIssues: others.length < ignoredIssues.length ? others : [...ignoredIssues, id],
  });
  notifyProjectChanged();
  await desk.pushState();
}

/** The character's card goes into every prompt from now on, in all books. */
export async function alwaysInclude(desk: StudioDesk, message: Fields): Promise<void> {
  const name = oneLine(message.name, NAME_MAX);
  if (!name) return;
  const { config, notify } = desk.ctx.adapter;
  // The setting is one string of names. It is split to look for the name, then written back whole,
  // joined with "、", so the names already there must be carried along.
  const names = splitNameList(getSettings(desk.ctx).canonTriggerAlwaysInclude);
  if (names.includes(name)) return notify.info(`「${name}」已在常驻注入名单里。`);
  await config.update({ canonTriggerAlwaysInclude: [...names, name].join("、") });
  notify.info(`已把「${name}」加入常驻注入名单：之后每章都会带上他的卡（可随时在设置里删掉）。`);
  // The list is a setting and not part of the book, so the page gets fresh state without
  // `notifyProjectChanged`, unlike the other changes here.
  await desk.pushState();
}
