/**
 * An accepted text on its way into the book. The device may refuse it, for want of room or of its permission, and it is
 * paid for: then the copy beside the book holds it, or else the author himself takes care of it.
 */
import {
  isTextKept,
  keepPendingArchive,
  savePendingText,
  writePendingArchive,
  writeRawOutputFile,
} from "../../../src/platform/book/ai-output-files.ts";
import type { BookFolder } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { failureClause } from "../../text/failure-text.ts";

const AGAIN = "再存一次";
const COPY = "复制全文";

/** Says why the text isn't in the book, and where it is by now. */
class RefusedText extends Error {
  constructor(cause: unknown, where: string) {
    super(`${failureClause(cause, "设备没有收下")}；${where}`, { cause });
  }
}

/** Runs `save`. A failure says where the text is by now; when `save` answers false, its copy is there for the author. */
export function saveAcceptedText(
  ctx: ProjectContext,
  label: string,
  text: string,
  save: () => Promise<boolean>,
): Promise<boolean> {
  const textOf = () => text;
  return keepPaidText(ctx, label, textOf, async () => {
    const isSaved = await savePendingText(ctx, label, save);
    if (isSaved) return true;
    if (await isTextKept(ctx, label, text)) keepPendingArchive(ctx, label);
    else await keepPaidText(ctx, label, textOf, () => requirePendingCopy(ctx, label, text));
    return false;
  });
}

async function requirePendingCopy(ctx: ProjectContext, label: string, text: string): Promise<void> {
  await writePendingArchive(ctx, label, text);
  keepPendingArchive(ctx, label);
  if (!(await isTextKept(ctx, label, text))) throw new Error("存档没有写进去");
}

/** The same for who deletes the pending copy himself, and for reading what the text is to be compared with. */
export async function keepPaidText<Result>(
  ctx: ProjectContext,
  label: string,
  textOf: () => string,
  write: () => Promise<Result>,
): Promise<Result> {
  for (;;) {
    try {
      return await write();
    } catch (cause) {
      if (cause instanceof RefusedText) throw cause;
      const text = textOf();
      if (text.trim() === "") throw cause;
      if (await isTextKept(ctx, label, text)) {
        throw new RefusedText(cause, "这一版仍保留在存档中，下次打开项目可取回或删除。");
      }
      const choice = await askWhereTo(ctx, label, text);
      if (choice === COPY) throw new RefusedText(cause, "全文已复制，请粘贴到别处保存。");
      // Where one save stands within another, he is asked once.
      if (!choice) throw new RefusedText(cause, "这一版没有留下来。");
    }
  }
}

/** Keeps a text that has no place in the book as a file of its own, and answers where. */
export function keepInRawFile(
  ctx: ProjectContext,
  project: BookFolder,
  prefix: string,
  text: string,
  label = "AI 返回的内容",
): Promise<string> {
  const write = () => writeRawOutputFile(project, prefix, text);
  return keepPaidText(ctx, label, () => text, write);
}

/** The clipboard is the last place that it can go to, unless he has made room meanwhile. */
async function askWhereTo({ adapter }: ProjectContext, label: string, text: string) {
  const { interaction, notify } = adapter;
  const question = `「${label}」没能写进书里，设备上也没有地方留档。腾出空间或恢复权限后可以再存一次；关掉这个提示前，请先复制全文，粘贴到别处保存。`;
  for (;;) {
    const choice = await interaction.confirm(question, [AGAIN, COPY], { level: "warn", modal: true });
    if (choice !== COPY) return choice;
    try {
      await interaction.copyText(text);
      return choice;
    } catch {
      notify.warn("没能复制，请重试。");
    }
  }
}
