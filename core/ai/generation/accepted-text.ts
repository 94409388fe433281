/**
 * An accepted text on its way into the book. The device may refuse it, for want of room or of its permission, and it is
 * paid for: then the copy beside the book holds it, or else the author himself takes care of it.
 */
import { isTextKept, savePendingText } from "../../../src/platform/book/ai-output-files.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { failureClause } from "../../text/failure-text.ts";

const AGAIN = "再存一次";
const COPY = "复制全文";

/** Runs `save`. A failure says where the text is by now. */
export async function saveAcceptedText(
  ctx: ProjectContext,
  label: string,
  text: string,
  save: () => Promise<boolean>,
): Promise<boolean> {
  for (;;) {
    try {
      return await savePendingText(ctx, label, save);
    } catch (cause) {
      const why = failureClause(cause, "设备没能写入");
      if (await isTextKept(ctx, label, text)) {
        throw new Error(`${why}；这一版仍保留在存档中，下次打开项目可取回或删除。`, { cause });
      }
      const choice = await askWhereTo(ctx, label, text);
      if (choice === COPY) throw new Error(`${why}；全文已复制，请粘贴到别处保存。`, { cause });
      if (!choice) throw cause;
    }
  }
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
