/** What the author sees while a model writes. */
import "../../src/shell/shell.css";
import "../../src/shell/feedback/feedback.css";
import { redraw } from "../../core/media/shared/redraw.ts";
import { newSession, typeText } from "../../core/media/studio/editing/edit-session.ts";
import { html } from "../../core/text/markup.ts";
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
    // For 2,000 chapters this goes on to 60,000 characters, in 200 frames of 300. The text has to
    // be at least that long: beyond its end slice gives an empty piece, while the position still
    // moves on.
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
      // The time within the frame, without the wait for the frame to begin, which run itself
      // contains.
      counted: () => drawn,
    };
  },
};

/** A card of the outline has about so many parts. */
const CARD_PARTS = 20;
const VOLUME_CHAPTERS = 50;

const board: Row = {
  id: "redraw",
  title: "one chapter changed on a board of all chapters",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    const region = document.createElement("div");
    document.body.append(region);
    const part = html`<span>字</span>`;
    const card = (index: number, title: string) =>
      html`<article class="cc-card" data-index="${index}"><b>${title}</b>${Array.from({ length: CARD_PARTS }, () => part)}</article>`;
    // Volumes are filled up to 50 cards: 120 chapters give 3 sections with 150 cards.
    const draw = (changed: number) =>
      Array.from({ length: Math.ceil(chapters / VOLUME_CHAPTERS) }, (_, volume) => {
        const first = volume * VOLUME_CHAPTERS;
        const cards = Array.from({ length: VOLUME_CHAPTERS }, (_, at) =>
          card(first + at, first + at === changed ? "新题目" : "题目"),
        );
        return html`<section>${cards}</section>`;
      });
    let changed = 0;
    // No card has the index -1, so the board starts with the old title on all of them.
    redraw(region, draw(-1));
    return {
      run() {
        // From the second run on, two cards differ from the board before: the last one changed
        // gets its old title back, and the next gets the new one. After the last chapter the count
        // starts again at 0.
        redraw(region, draw(changed++ % chapters));
        return region.getBoundingClientRect();
      },
    };
  },
};

const typing: Row = {
  id: "typing",
  title: "one more letter in the outline's editor",
  bound: 10,
  prepare(chapters) {
    const outline = longBookTexts(chapters).document("outline.md").replaceAll("\n", "\r\n");
    const session = newSession(outline);
    // The session starts from a file with Windows line ends, while the typed text has bare line
    // feeds, as a text field in the browser gives them. typeText gets the whole text and not just
    // the new letter.
    let text = outline.replaceAll("\r", "");
    return {
      run() {
        text += "字";
        typeText(session, text);
        return session.dirty;
      },
    };
  },
};

export const SCREEN_ROWS = [preview, board, typing];
