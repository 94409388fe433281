/** Tells the author what a change of structure will do, and asks whether it may. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { RecapSection } from "./ledger-remap.ts";
import type { RestructurePlan } from "./restructure-plan.ts";

const CONTINUE = "继续";
const SHOW_STRAY = "查看这些小节";
const STRAY_EXCERPT_LENGTH = 300;

export async function confirmRestructure(ctx: ProjectContext, plan: RestructurePlan): Promise<boolean> {
  const { interaction } = ctx.adapter;
  const choices = plan.recapStray.length ? ([CONTINUE, SHOW_STRAY] as const) : ([CONTINUE] as const);
  const message = describeRestructure(plan);
  for (;;) {
    const choice = await interaction.confirm<string>(message, choices, { modal: true, level: "warn" });
    if (choice !== SHOW_STRAY) return choice === CONTINUE;
    await interaction.confirm(describeStraySections(plan.recapStray), ["返回"], { modal: true });
  }
}

function describeRestructure({ impact, writes, warnings, orphanFiles }: RestructurePlan): string {
  const marked = writes.length ? [`给 ${writes.length} 个旧章节文件补写章节标记（正文不变）。`] : [];
  const paragraphs = [["本次调整将：", ...(impact.length ? impact : marked)]];
  if (warnings.length) paragraphs.push(["需要你留意：", ...warnings.map((warning) => `- ${warning}`)]);
  if (orphanFiles.length) paragraphs.push([describeOrphanFiles(orphanFiles)]);
  return paragraphs
    .filter(([, ...rest], position) => position > 0 || rest.length > 0)
    .map((lines) => lines.join("\n"))
    .join("\n \n");
}

export function describeOrphanFiles(names: readonly string[]): string {
  return `未纳管文件（不会改动）：${names.join("、")}`;
}

function describeStraySections(sections: readonly RecapSection[]): string {
  const blocks = sections.map(({ heading, body }) => {
    const excerpt = cutToLength(body, STRAY_EXCERPT_LENGTH);
    return `【${heading}】\n${excerpt + (excerpt.length < body.length ? "……" : "") || "（无正文）"}`;
  });
  return ["以下 recap.md 小节无法对应新结构，已原样保留在文件末尾：", "", ...blocks].join("\n");
}
