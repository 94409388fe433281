/** What a review costs before the model is asked. */
import { promptRoom } from "../../core/ai/model-limits.ts";
import { getSettings } from "../../core/ai/settings/settings-model.ts";
import { estimatePromptTokens } from "../../core/ai/usage/cost-notice.ts";
import { localFindings } from "../../core/checks/chapter-review/local-findings.ts";
import { buildReviewRequest } from "../../core/checks/chapter-review/review-request.ts";
import { checkChapterNameDrift, recordNameDriftToReview } from "../../core/checks/names/name-drift.ts";
import { outlineReviewRequest } from "../../core/checks/reports/outline-review-request.ts";
import { outlineChapters } from "../../core/project/outline/outline-model.ts";
import { estimateTokens } from "../../core/text/token-budget.ts";
import { readChapterText } from "../../src/platform/book/chapter-store.ts";
import { openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

const reviewRequest: Row = {
  id: "review-request",
  title: "a full review of one chapter, up to its request",
  bound: 50,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    // The list counts from 0: with 100 chapters this is position 49, the fiftieth chapter. An odd
    // number gives no whole position, as 5 / 2 - 1 = 1.5, so nothing is found there and the first
    // chapter is taken.
    const chapter = outlineChapters(project.outline)[chapters / 2 - 1] ?? outlineChapters(project.outline)[0];
    const findings = localFindings(context, project);
    const build = async () => chapter && (await buildReviewRequest(context, project, chapter, "full", findings));
    // One request is built ahead, so that whatever just the first one has to read or compute stays
    // out of the time.
    await build();
    return {
      run: build,
      async findings() {
        const request = await build();
        const tokens = estimateTokens(`${request?.prompt.system}${request?.prompt.user}`);
        // Blanks at either end are left out before the lengths are compared, so they don't pass
        // for a cut. A chapter that was shortened to fit the request fails the row.
        const length = (await readChapterText(project, chapter?.index ?? 0))?.trim().length;
        const isWhole = request?.sentText.length === length;
        return [{ text: `${tokens} tokens, the chapter ${isWhole ? "whole" : "cut"}`, holds: isWhole }];
      },
    };
  },
};

const outlineRequest: Row = {
  id: "outline-review-request",
  title: "a review of the whole outline, up to its request",
  bound: 150,
  growth: "linear",
  sharesBook: true,
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    const about = { name: "大纲评审", plannedTotal: chapters };
    const build = () => outlineReviewRequest(context, project, project.outline, about);
    return {
      run: build,
      async findings() {
        const { system, user } = await build();
        const tokens = estimatePromptTokens(system, user);
        const settings = getSettings(context);
        // The limit is worked out from the settings and is no fixed number, so it moves with them.
        const room = promptRoom(settings, "planning", settings.maxOutputTokens);
        return [{ text: `${tokens} tokens`, holds: tokens <= room }];
      },
    };
  },
};

const nameCheck: Row = {
  id: "name-check",
  title: "names of a new chapter, checked and noted",
  bound: 300,
  growth: "linear",
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    const index = chapters / 2;
    const text = (await readChapterText(project, index)) ?? "";
    let edits = 0;
    return {
      run: () => {
        // Index and text stay as they are; the title changes with the counter, so that no run
        // repeats the one before.
        const chapter = { index, title: `第${++edits}稿` };
        return checkChapterNameDrift(context, project, chapter, text, { warn: false });
      },
    };
  },
};

const nameReplaced: Row = {
  id: "name-replaced",
  title: "the notes on names after one was replaced in all chapters",
  bound: 300,
  growth: "linear",
  async prepare(chapters) {
    const { project, calls } = await openLongBook({ chapters });
    const replaced = outlineChapters(project.outline);
    let edits = 0;
    return {
      run() {
        // Emptied in run, as the row has no reset: findings then sees the calls of the last run
        // alone.
        calls.length = 0;
        // The count rises with each run, so the notes differ from those of the run before. The
        // chapters share this one list of hits.
        const hits = [{ expected: "林青", found: "林清", count: ++edits }];
        return recordNameDriftToReview(
          project,
          replaced.map((chapter) => ({ chapter, drift: { ...chapter, hits } })),
        );
      },
      findings: () => {
        // The notes of all chapters have to go out in one write. Recorded chapter by chapter, 100
        // chapters would give 100 writes.
        const { length } = calls.filter(({ name }) => name.startsWith("write"));
        return [{ text: `${length} file written`, holds: length === 1 }];
      },
    };
  },
};

export const REVIEW_ROWS = [reviewRequest, outlineRequest, nameCheck, nameReplaced];
