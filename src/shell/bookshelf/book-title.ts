/** What may be a title, and how the author types one. */
import { bareTitle } from "../../../core/text/bare-title.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { PageHost } from "../router/view-table.ts";

/** In code units. */
export const TITLE_MAX_CHARS = 30;

/** The first line without the marks that people and models put around a title, and without white space. */
export function cleanTitle(text: string): string {
  const [line = ""] = text.split("\n", 1);
  const title = withoutOuterMarks(line.trim()).replace(/\s+/g, "");
  // One whose other half is missing stands around nothing.
  return title.replace(/^[《「『“]([^》」』”]*)$/, "$1").replace(/^([^《「『“]*)[》」』”]$/, "$1");
}

/** Marks within a title stay, as those of a book that it names. */
function withoutOuterMarks(title: string): string {
  const inner = title.slice(1, -1);
  const isAround = (marks: string) => {
    const [open, close] = [marks.charAt(0), marks.charAt(1)];
    if (title.length < 2 || !title.startsWith(open) || !title.endsWith(close)) return false;
    const [opened, closed] = [inner.indexOf(open), inner.indexOf(close)];
    return closed < 0 || (opened >= 0 && opened < closed);
  };
  return ["《》", "「」", "『』", "“”", '""', "''"].some(isAround) ? withoutOuterMarks(inner.trim()) : title;
}

/** What is wrong with it, or nothing. */
function validateTitle(title: string): string | undefined {
  if (!title) return "书名不能为空。";
  return title.length > TITLE_MAX_CHARS ? `书名最长 ${TITLE_MAX_CHARS} 字（当前 ${title.length} 字）。` : undefined;
}

/** For a new book. Nothing when the author backs out or leaves it blank, of which he is told. */
export async function askNewTitle(
  { interaction, toasts }: Pick<PageHost, "interaction" | "toasts">,
  prompt: string,
  proposed = "",
): Promise<string | undefined> {
  const answer = await interaction.input(prompt, proposed, "请输入书名");
  if (answer === undefined) return undefined;
  const title = bareTitle(answer);
  if (!title) toasts.warn("书名不能为空。");
  return title || undefined;
}

export async function askManualTitle(ctx: ProjectContext, current: string): Promise<string | undefined> {
  const { interaction, notify } = ctx.adapter;
  const answer = await interaction.input("输入新书名", current, "书名不能为空");
  if (answer === undefined) return undefined;
  const title = cleanTitle(answer);
  const fault = validateTitle(title);
  if (fault) notify.warn(fault);
  return fault ? undefined : title;
}
