/** What planning costs in a long book, before a model is asked. */
import { analyzePlotDiversity } from "../../core/craft/plot/plot-diversity.ts";
import { buildOutlineVolumePrompt } from "../../core/craft/prompts/outline-prompts.ts";
import { locateOutlineVolume } from "../../core/planning/outline/locate-volume.ts";
import { gatherPlanMaterial, writtenDigestUpTo } from "../../core/planning/outline/plan-material.ts";
import { completePlanPrompt } from "../../core/planning/outline/planning-canon.ts";
import { volumeFrame, volumeStructure } from "../../core/planning/outline/volume-frame.ts";
import { parseOutline } from "../../core/project/outline/outline-document.ts";
import { estimateTokens } from "../../core/text/token-budget.ts";
import { longBookTexts, openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

const diversity: Row = {
  id: "plot-diversity",
  title: "kinds of plot of all chapters",
  bound: 200,
  growth: "linear",
  prepare(chapters) {
    // Parsed here and not in run, so the time is that of the analysis alone.
    const outline = parseOutline(longBookTexts(chapters).document("outline.md"));
    return { run: () => analyzePlotDiversity(outline) };
  },
};

const volumeRequest: Row = {
  id: "volume-request",
  title: "the last volume's chapters, up to the request for them",
  bound: 100,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    // The last volume has the most chapters before it, so the digest of what is written has the
    // most to cover.
    const volumeIndex = project.outline.volumes.length - 1;
    // Gathered once for all requests: its cost is not in the time of run, and each build starts
    // from the same material.
    const material = await gatherPlanMaterial(context, project);
    const build = async () => {
      const located = await locateOutlineVolume(context, project, { volumeIndex });
      // An early return would pass for a very quick run, so a missing volume stops the row
      // instead.
      if (!located) throw new Error("The book has no such volume.");
      // The two spreads come first, so format and writtenDigest hold even if the frame or the
      // structure had fields of these names.
      const prompt = buildOutlineVolumePrompt({
        ...volumeFrame(material, located),
        ...(await volumeStructure(material, located)),
        format: "rolling",
        writtenDigest: await writtenDigestUpTo(material, located.start),
      });
      return completePlanPrompt(context, project, material.trigger, prompt);
    };
    return {
      run: build,
      async findings() {
        // Both halves of the request count together. The limit is the same for any number of
        // chapters, so the request can't simply grow along with the book.
        const { system, user } = await build();
        const tokens = estimateTokens(system) + estimateTokens(user);
        return [{ text: `${tokens} tokens`, holds: tokens < 20_000 }];
      },
    };
  },
};

export const PLANNING_ROWS = [diversity, volumeRequest];
