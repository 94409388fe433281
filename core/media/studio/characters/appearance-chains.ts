/** Below each person's card, the chapters in which he appears. */
import type { AppearanceRecord } from "../../../project/review/appearance-record.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { splitLines } from "../../../text/lines.ts";
import { sectionTitle, withoutClosingMarks } from "../../../text/markdown-sections.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { headingNames } from "../documents/heading-names.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { chapters, redraw } from "../panel.ts";
import { readPaper } from "../text-paper.ts";

/** A chain with more chapters than this begins folded, and shows so many of them. */
const WHOLE_MAX = 24;
/**
 * Less than WHOLE_MAX, so that folding is worth its button: a chain of 25 chapters shows 18 and
 * hides 7, while one of 24 is shown whole.
 */
const HEAD_COUNT = 18;

/**
 * Names of the people whose long chain is open. It lives outside the drawing, so a redraw, which
 * builds the chains afresh, keeps them open.
 */
const unfolded = new Set<string>();

type Appearances = StudioState["appearances"];

/** The document as it reads, with the chains between its sections. */
export function renderCharactersDoc(text: string, appearances: Appearances): Markup {
  const { blocks, draw } = readPaper(text);
  // Looked up by the name in the heading. Of two records with the same name, the later one stays.
  const records = new Map(appearances.characters.map((record) => [record.name, record]));
  // The blocks give their firstLine as an index into these lines, so both must come from the same
  // text.
  const lines = splitLines(text);
  /** Numbers are blocks of the text. */
  const items: (number | AppearanceRecord)[] = [];
  // The person whose section is being passed through. The chain waits here until the section ends,
  // because it goes below the last block of the card.
  let open: AppearanceRecord | undefined;
  const close = () => {
    if (open && open.chapters.length > 0) items.push(open);
  };
  for (const [at, { firstLine }] of blocks.entries()) {
    const title = sectionTitle(lines[firstLine] ?? "");
    if (title !== null) {
      // Comes before the new heading is pushed, so the chain lands above it. A heading that names
      // nobody on record leaves `open` undefined, and the next close then adds nothing.
      close();
      const name = headingNames(withoutClosingMarks(title)).find((one) => records.has(one));
      open = name === undefined ? undefined : records.get(name);
    }
    items.push(at);
  }
  // The last section has no heading after it that would close it.
  close();
  const drawItem = (at: number) => {
    const item = items[at];
    if (item === undefined) return html``;
    // A number goes back to the paper's own draw, a record becomes a chain.
    return typeof item === "number" ? draw(item) : drawChain(item, appearances);
  };
  return html`<article class="md"${growing("text characters", { count: items.length, draw: drawItem, portion: 60 })}></article>`;
}

function drawChain(
  { name, chapters: all, perChapter, lastChapter }: AppearanceRecord,
  appearances: Appearances,
): Markup {
  // Folding depends on the length alone: a short chain gets no toggle, and its name in `unfolded`
  // would change nothing.
  const isLong = all.length > WHOLE_MAX;
  const isWhole = !isLong || unfolded.has(name);
  const isMissing = appearances.warnings.some((warning) => warning.name === name);
  return html`<div class="char-chain"><span>出场</span>${(isWhole ? all : all.slice(0, HEAD_COUNT)).map((index) => {
    const count = perChapter[index] ?? 0;
    return actionButton(String(index), "openChapter", {
      className: "char-chapter",
      title: `第 ${index} 章${count > 0 ? ` · 出现 ${count} 次` : ""}`,
      data: { id: chapters().atIndex(index)?.id, index },
    });
  })}${
    isLong &&
    actionButton(isWhole ? "收起" : `… 共 ${all.length} 章`, "char-chain-toggle", {
      className: "char-chapter",
      data: { name },
    })
  }${isMissing && html`<span class="char-absent">已 ${appearances.currentIndex - lastChapter} 章未出场</span>`}</div>`;
}

export const appearanceChains: Feature = {
  actions: {
    "char-chain-toggle": ({ dataset: { name = "" } }) => {
      // `delete` tells whether the name was there: if so, the chain is folded now, if not, it is
      // opened.
      if (!unfolded.delete(name)) unfolded.add(name);
      redraw();
    },
  },
};
