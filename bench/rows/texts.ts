/** Comparing texts, and reading what a provider sends. */
import { diffLines } from "diff";
import { EventSourceParserStream } from "eventsource-parser/stream";
import { readSseStream } from "../../core/ai/sse-stream.ts";
import { lineDiff, splitDiffLines } from "../../core/text/diff/line-diff.ts";
import { diffText } from "../../core/text/diff/text-diff.ts";
import { longBookTexts } from "../book.ts";
import type { Rival, Row } from "../row.ts";

/** The package marks whole lines only. */
function lineDiffRival(old: string, next: string): Rival {
  // Both sides start from the whole strings. `diffLines` splits them itself, so our splitting has
  // to be inside the measured call too.
  return {
    what: "lines alone",
    ours: () => lineDiff(splitDiffLines(old), splitDiffLines(next)),
    name: "diff",
    theirs: () => diffLines(old, next),
  };
}

const changedChapter: Row = {
  id: "diff-chapter",
  title: "text diff, one chapter changed",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    const outline = longBookTexts(chapters).document("outline.md");
    const lines = outline.split("\n");
    const middle = Math.floor(lines.length / 2);
    // `toSpliced` copies, so `lines` and `outline` stay as they were. Five lines go and two come
    // in, which leaves the changed text three lines shorter, with equal halves around the place.
    const changed = lines.toSpliced(middle, 5, "主角改走水路。", "船家认得他。").join("\n");
    return {
      run: () => diffText(outline, changed),
      rivals: [lineDiffRival(outline, changed)],
    };
  },
};

/**
 * Without `growth` there is no measurement at half the size: this row is held to its bound and its
 * rival only.
 */
const rewritten: Row = {
  id: "diff-outline",
  title: "text diff, whole outline rewritten, 20,000 lines",
  bound: 3000,
  prepare(chapters) {
    // Headings and labels stay, every other line is new.
    const [old, next] = [1, 2].map((seed) => longBookTexts(chapters, seed).document("outline.md")) as [string, string];
    return {
      run: () => diffText(old, next),
      rivals: [lineDiffRival(old, next)],
    };
  },
};

const stream: Row = {
  id: "event-stream",
  title: "read a 2 MB event stream that arrives as one chunk",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    const event = `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content: "灯下一支笔" }, finish_reason: null }] })}\n\n`;
    const bytes = new TextEncoder().encode(event);
    // The length must be in bytes, for each of these Chinese characters takes three in UTF-8. One
    // event is 92 bytes, so 2000 chapters give 2,000,000 / 92, rounded down to 21,739 events.
    const count = Math.floor((chapters * 1000) / bytes.length);
    const whole = new TextEncoder().encode(`${event.repeat(count)}data: [DONE]\n\n`);
    // A stream can be read once, so each reading gets a new one. All of them hand out the same
    // bytes, which are encoded beforehand and cost the runs nothing.
    const arrive = () =>
      new ReadableStream<Uint8Array<ArrayBuffer>>({
        start(controller) {
          controller.enqueue(whole);
          controller.close();
        },
      });
    let received = 0;
    const read = async () => {
      // `read` runs many times, as the row and again as our side of the rival. Without this the
      // count would add up over the readings and the finding would fail.
      received = 0;
      await readSseStream(arrive(), (piece) => {
        received += piece.length;
      });
    };
    return {
      run: read,
      rivals: [
        {
          what: "the same",
          ours: read,
          name: "eventsource-parser",
          // Does the same work as our reader, down to the text of each piece: it decodes, splits
          // into events and parses the JSON. The closing `[DONE]` is no JSON and would make
          // `JSON.parse` throw.
          async theirs() {
            const pieces: string[] = [];
            const events = arrive().pipeThrough(new TextDecoderStream()).pipeThrough(new EventSourceParserStream());
            for await (const { data } of events) {
              if (data !== "[DONE]") pieces.push(JSON.parse(data).choices[0].delta.content);
            }
          },
        },
      ],
      // Every event carries five characters, so 21,739 events must give 108,695. A lost or doubled
      // piece shows here, however fast the reading was.
      findings: () => [{ text: `${received} characters received`, holds: received === count * 5 }],
    };
  },
};

export const TEXT_ROWS = [changedChapter, rewritten, stream];
