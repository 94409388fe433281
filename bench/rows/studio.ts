/** What every change of the book costs while the studio is open. */
import { BatchController } from "../../core/ai/batch/batch-controller.ts";
import { buildStudioState } from "../../core/studio/state/build-state.ts";
import { StatePush } from "../../core/studio/state-push.ts";
import type { StudioMessage } from "../../core/studio/studio-protocol.ts";
import { listChapters, writeChapterFile } from "../../src/platform/book/chapter-store.ts";
import { longBookChapterTitle } from "../../testing/long-book.ts";
import { openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

/** The whole state of such a book is eight million characters long. */
const MOST_POSTED = 2_000_000;

const studioState: Row = {
  id: "studio-state",
  title: "the studio's state, up to its message, one chapter changed",
  bound: 200,
  growth: "linear",
  // The book, the batch and the first sending are made here, outside `run`, so a run covers
  // `sendChanges` alone: building the state anew and handing its changes to `post`.
  async prepare(chapters) {
    const { context, project } = await openLongBook({ chapters });
    const batch = new BatchController(context, () => Promise.reject(new Error("No batch runs here.")));
    const apiKey = { configured: false, source: "none", masked: "" } as const;
    let posted: StudioMessage | undefined;
    const push = new StatePush({
      book: () => ({ root: project.root }),
      build: () => buildStudioState(context, project, batch, apiKey),
      post: (message) => {
        // As on its way into the studio's frame.
        posted = structuredClone(message);
      },
    });
    await push.sendAll();
    // Chapters count from 1 and the list from 0, so with 2000 chapters the file rewritten is
    // number 1000 and its text is found at position 999.
    const index = chapters / 2;
    const [chapter] = (await listChapters(project)).slice(index - 1);
    let edits = 0;
    return {
      run: () => push.sendChanges(),
      // Writes the content read at the start with one more 雨 than last time: 雨。 first, then 雨雨。
      // after it. No two writes are the same, so every run finds a change, and the chapter hardly
      // grows.
      reset: () =>
        writeChapterFile(project, index, longBookChapterTitle(index), `${chapter?.content}${"雨".repeat(++edits)}。\n`),
      findings: () => {
        // `posted` holds the last message. 1,960,000 characters read as "2.0 million" and still
        // hold, as the limit is compared with the exact length.
        const { length } = JSON.stringify(posted);
        return [{ text: `${(length / 1e6).toFixed(1)} million characters sent`, holds: length < MOST_POSTED }];
      },
    };
  },
};

export const STUDIO_ROWS = [studioState];
