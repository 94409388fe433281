/** Tells the author where a plan repeats itself, and turns that into an order to rearrange a volume. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { analyzePlotDiversity, type DiversityInput, topDiversityWarnings } from "../../craft/plot/plot-diversity.ts";
import { locateOutlineVolume, type VolumeArgs } from "./locate-volume.ts";

const WARNINGS_TOLD = 3;

export function notifyDiversityWarnings(ctx: ProjectContext, book: DiversityInput): void {
  const warnings = topDiversityWarnings(analyzePlotDiversity(book)).slice(0, WARNINGS_TOLD);
  if (warnings.length) ctx.adapter.notify.warn(["情节多样性体检：", ...warnings].join("\n"));
}

const REQUIREMENTS = [
  "- 只调整本卷各章的情节类型分布和次序；舞台、对手层级、赌注至少换两样，光把敌人变强不算。",
  "- 卷走向的核心冲突、本卷灵感、卷末高潮都保留；卷走向只为配合新次序改措辞。",
  "- 埋伏笔、收伏笔的章不删；章数可以小幅增减。",
  "- 别的卷和本卷的主类型不动，目的是拆开连着的同型章。",
];

/**
 * What to ask of a revision, with the volume that was looked at: the author may have picked it just now. Nothing when the
 * volume is fine.
 */
export async function buildVolumeDiversityInstruction(
  ctx: ProjectContext,
  args: VolumeArgs,
): Promise<{ instruction: string; volumeIndex: number; volumeTitle: string } | undefined> {
  return withProject(ctx, async (project) => {
    const located = await locateOutlineVolume(ctx, project, args);
    if (!located) return undefined;
    const { volumeIndex, volumeTitle, chapters } = located;
    const report = analyzePlotDiversity({ volumes: [{ title: volumeTitle, chapters }] });
    const warnings = topDiversityWarnings(report);
    if (!warnings.length) {
      const { coverage, maxConsecutive } = report.stats;
      ctx.adapter.notify.info(
        `「${volumeTitle}」情节多样性体检通过（覆盖 ${coverage}/8 类，最长连续同型 ${maxConsecutive} 章），无需重排。`,
      );
      return undefined;
    }
    const instruction = [
      "以下是「按情节多样性重排本卷」的修改要求（来自本地体检，问题已定位到具体章）：",
      ...warnings,
      "",
      "执行要求：",
      ...REQUIREMENTS,
    ].join("\n");
    return { instruction, volumeIndex, volumeTitle };
  });
}
