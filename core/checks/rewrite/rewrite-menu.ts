/** Lets the author say how a passage is to be rewritten, and keep an instruction of his own for the next time. */
import type { Project } from "../../../src/platform/book/project.ts";
import { bookPath, updateTextFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { PRESETS_FILE } from "../../../src/platform/project-layout.ts";
import { appendCustomPreset } from "../../craft/rewrite/custom-presets.ts";
import type { RewriteFlavor, RewriteMode } from "../../craft/rewrite/rewrite-flavors.ts";
import { failureClause } from "../../text/failure-text.ts";

export interface RewriteAction {
  mode: RewriteMode;
  instruction?: string;
  /** Title of the candidates and of the notice. */
  label: string;
}

const MODE_ITEMS: readonly { short: string; long: string; action: RewriteAction }[] = [
  { short: "润色", long: "润色（优化用词句式，不改情节）", action: { mode: "polish", label: "润色选中段落" } },
  { short: "扩写", long: "扩写（丰富细节描写，情节走向不变）", action: { mode: "expand", label: "扩写选中段落" } },
  { short: "缩写", long: "缩写（删繁就简，保留关键信息）", action: { mode: "condense", label: "缩写选中段落" } },
];
const OWN_INSTRUCTION = "自定义指令…";
const SAVE = "保存为预设（写入 presets.md）";

export async function pickRewriteAction(
  ctx: ProjectContext,
  flavors: readonly RewriteFlavor[],
  project: Project,
  compact: boolean,
  excerpt = "",
): Promise<RewriteAction | undefined> {
  const items = new Map<string, RewriteAction>();
  for (const { short, long, action } of MODE_ITEMS) items.set(compact ? short : long, action);
  for (const flavor of flavors) {
    const { label, instruction } = flavor;
    items.set(flavorItem(flavor, compact), { mode: "instruction", instruction, label: `改写选中段落：${label}` });
  }
  const own = compact ? OWN_INSTRUCTION : `${OWN_INSTRUCTION}（输入任意改写要求，可保存为项目预设）`;
  const title = "选择改写方式，将并行生成多个候选供对比";
  const picked = await ctx.adapter.interaction.pick(
    [...items.keys(), own],
    excerpt ? `将改写这一段：「${excerpt}」\n${title}` : title,
  );
  if (picked === undefined) return undefined;
  return picked === own ? askForInstruction(ctx, flavors, project, compact) : items.get(picked);
}

function flavorItem({ label, instruction, source }: RewriteFlavor, compact: boolean): string {
  const isPreset = source === "preset";
  if (compact) return isPreset ? `${label}［预设］` : label;
  return `${label}（${instruction}）${isPreset ? "［presets.md］" : ""}`;
}

async function askForInstruction(
  ctx: ProjectContext,
  flavors: readonly RewriteFlavor[],
  project: Project,
  compact: boolean,
): Promise<RewriteAction | undefined> {
  const answer = await ctx.adapter.interaction.input(
    "自定义改写指令：例如「改成第一人称内心独白」「把对白写得更含蓄」",
    "",
    "请输入对选中段落的改写要求",
  );
  if (answer === undefined) return undefined;
  const instruction = answer.trim();
  if (!instruction) {
    ctx.adapter.notify.warn("指令不能为空。");
    return undefined;
  }
  if (!compact) await offerPreset(ctx, flavors, project, instruction);
  return { mode: "instruction", instruction, label: "改写选中段落" };
}

async function offerPreset(
  ctx: ProjectContext,
  flavors: readonly RewriteFlavor[],
  project: Project,
  instruction: string,
): Promise<void> {
  const { interaction, notify } = ctx.adapter;
  const question = "这条指令要保存为项目预设吗？保存后出现在改写菜单与头脑风暴类型列表（presets.md 两端共读）";
  if ((await interaction.pick([SAVE, "仅本次使用"], question)) !== SAVE) return;
  const answer = await interaction.input("预设名（作为 presets.md 的 ## 标题与菜单展示名）", "", "例如：动作推进");
  const name = answer?.trim();
  if (!name) return;
  if (flavors.some(({ label }) => label.trim() === name)) notify.warn(`将覆盖同名预设「${name}」的指令。`);
  try {
    const path = bookPath(project, PRESETS_FILE);
    await updateTextFile(project.fs, path, (text) => appendCustomPreset(text, name, instruction));
    notifyProjectChanged();
    notify.info(`已保存预设「${name}」。`);
  } catch (error) {
    notify.warn(`预设保存失败：${failureClause(error)}，本次改写不受影响。`);
  }
}
