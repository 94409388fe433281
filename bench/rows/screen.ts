/** What the author sees while a model writes. */
import "../../src/shell/shell.css";
import "../../src/shell/feedback/feedback.css";
import { StreamingPreview } from "../../src/shell/feedback/streaming-preview.ts";
import { longBookTexts } from "../book.ts";
import type { Row } from "../row.ts";

const PIECE_LENGTH = 30;
/** What is there already came in larger pieces, or the row would take as long as the model. */
const FIRST_PIECE_LENGTH = 300;

function inNextFrame<Result>(action: () => Result): Promise<Result> {
  return new Promise((resolve) => requestAnimationFrame(() => resolve(action())));
}

const preview: Row = {
  id: "preview",
  title: "one more piece of a streamed reply of 60,000 characters",
  bound: 16,
  growth: "none",
  async prepare(chapters) {
    const text = longBookTexts(100).chapters.join("\n\n");
    const shown = new StreamingPreview(document.body, "生成第1章");
    let at = 0;
    const add = (length: number) => {
      shown.append(text.slice(at, at + length));
      at += length;
    };
    while (at < chapters * 30) await inNextFrame(() => add(FIRST_PIECE_LENGTH));
    let drawn = 0;
    return {
      async run() {
        // In one frame, in this order: the clock starts, the preview draws, the page lays itself out, the clock stops.
        const start = inNextFrame(() => performance.now());
        add(PIECE_LENGTH);
        const end = inNextFrame(() => {
          document.body.getBoundingClientRect();
          return performance.now();
        });
        drawn = (await end) - (await start);
      },
      counted: () => drawn,
    };
  },
};

export const SCREEN_ROWS = [preview];
