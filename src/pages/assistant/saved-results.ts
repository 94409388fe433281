/** Answers that the author keeps, as materials of the book. Guesses of the assistant, they never steer what it writes. */
import { localMinute } from "../../../core/text/dates.ts";
import { maskMaterialHeaders } from "../../platform/book/materials.ts";
import { isFileMissing, writeTextFile } from "../../platform/book/text-files.ts";
import { notifyProjectChanged } from "../../platform/change-notification.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import { MATERIALS_DIR } from "../../platform/project-layout.ts";
import { joinPath } from "../../platform/store-paths.ts";
import type { AssistantMessage } from "./conversation.ts";

/** Each name is the material's category, too. */
export const ASSISTANT_MATERIALS = {
  branches: "剧情推演",
  review: "章节评审",
  answer: "创作助手问答",
  session: "创作助手会话",
} as const;

export type AssistantMaterial = keyof typeof ASSISTANT_MATERIALS;

const OVERWRITE = "覆盖重写";

export function assistantMaterialFile(kind: AssistantMaterial): string {
  return `${ASSISTANT_MATERIALS[kind]}.md`;
}

/** Returns the path within the book; nothing when the author kept the old text. */
export async function saveAssistantMaterial(
  { adapter }: ProjectContext,
  root: string,
  kind: AssistantMaterial,
  text: string,
): Promise<string | undefined> {
  if (!text.trim()) throw new Error("还没有可保存的内容。");
  const file = assistantMaterialFile(kind);
  const place = joinPath(MATERIALS_DIR, file);
  const path = joinPath(root, place);
  if (!(await isFileMissing(adapter.fs, path))) {
    const question = `素材箱已有「${file}」，覆盖重写？`;
    if ((await adapter.interaction.confirm(question, [OVERWRITE, "取消"])) !== OVERWRITE) return undefined;
  }
  await writeTextFile(adapter.fs, path, `分类：${ASSISTANT_MATERIALS[kind]}\n\n${maskMaterialHeaders(text.trim())}\n`);
  notifyProjectChanged();
  return place;
}

export function assistantConversationMarkdown(messages: readonly AssistantMessage[], time = new Date()): string {
  const lines = ["# 创作助手会话", "", `共 ${messages.length} 条消息 · 导出于 ${localMinute(time)}`, ""];
  for (const { role, text } of messages) {
    if (text.trim()) lines.push(role === "user" ? "## 作者" : "## 助手", "", text.trim(), "");
  }
  return `${lines.join("\n").trimEnd()}\n`;
}
