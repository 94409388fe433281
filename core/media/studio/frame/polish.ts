/**
 * The finish that every block gets before it enters the page: long explanations fold, the checks centre opens with the way
 * to proofreading, and a review that was never made takes one line with a button that starts it.
 */
import type { CommandId } from "../../../studio/studio-protocol.ts";
import { html, setMarkup } from "../../../text/markup.ts";
import { foldExplanations } from "../../shared/help-fold.ts";
import { isBusy } from "./busy.ts";
import { commandButton } from "./controls.ts";

/** By the section's title; the first that fits counts. */
const START_BUTTONS: readonly [title: RegExp, label: string, command: CommandId][] = [
  [/AI\s*体检/, "开始体检", "novel.reviewChapter"],
  [/签约评估/, "开始评估", "novel.contractReview"],
  [/大纲评审/, "评审大纲", "novel.outlineReview"],
  [/主线评审/, "评审主线", "novel.synopsisReview"],
  [/主线偏差/, "开始体检", "novel.checkDeviation"],
];

/** An explanation shorter than this isn't worth a fold of its own. */
const REST_MINIMUM = 40;

export function polish(block: Element): void {
  foldExplanations(block);
  const jumpBar = block.querySelector(".checks-jump");
  if (jumpBar) jumpBar.before(proofreadingEntry());
  for (const section of block.querySelectorAll<HTMLElement>(".checks-section")) compactEmptySection(section);
}

/** These buttons are in no screen's markup: whether they rest is told to them after each redraw. */
export function restButtons(page: ParentNode): void {
  for (const button of page.querySelectorAll<HTMLButtonElement>("[data-rests]")) {
    button.disabled = isBusy(`cmd:${button.dataset.command}`);
  }
}

/** The bubble lies over what stands below it, and goes with the next press elsewhere. */
document.addEventListener("click", ({ target }) => {
  for (const why of document.querySelectorAll<HTMLDetailsElement>(".checks-why[open]")) {
    if (!why.contains(target as Node)) why.open = false;
  }
});

function proofreadingEntry(): HTMLElement {
  const card = document.createElement("section");
  card.className = "pf-entry";
  setMarkup(
    card,
    html`<div class="pf-entry__text"><h2 class="pf-entry__title">校对与排版<span class="pf-entry__badge">零 token</span></h2><p class="pf-entry__hint">错别字、标点、空格与平台字数一次看清；排版先预览差异，确认后再写回。</p></div>${commandButton("打开", "novel.openProofread", { className: "primary pf-entry__btn", data: { rests: "" } })}`,
  );
  return card;
}

function compactEmptySection(section: HTMLElement): void {
  const empty = section.querySelector<HTMLElement>(".checks-empty");
  const head = section.querySelector<HTMLElement>(".checks-section-head");
  const text = empty?.firstChild;
  if (!empty || !head || text?.nodeType !== Node.TEXT_NODE || !text.nodeValue?.trim()) return;
  const title = section.querySelector(".checks-title")?.textContent ?? "";
  const start = START_BUTTONS.find(([pattern]) => pattern.test(title));
  // The button stands below the text, not in the bar that the text speaks of.
  const words = text.nodeValue.trim();
  const said = start ? words.replace(/点顶栏「[^」]*」/, `点下方「${start[1]}」`) : words;

  const end = said.indexOf("。") + 1;
  const rest = said.slice(end).trim();
  const folds = end > 0 && rest.length >= REST_MINIMUM;
  const lead = document.createElement("span");
  lead.className = "checks-lead";
  lead.textContent = folds ? said.slice(0, end) : said;
  text.replaceWith(lead);
  if (folds) {
    const why = document.createElement("details");
    why.className = "checks-why";
    setMarkup(why, html`<summary aria-label="了解这项体检怎么做">?</summary><p>${rest}</p>`);
    head.append(why);
    empty.classList.add("has-why-moved");
  }
  if (start) {
    const button = document.createElement("span");
    setMarkup(
      button,
      commandButton(start[1], start[2], { className: "secondary checks-empty-cta", data: { rests: "" } }),
    );
    empty.append(...button.childNodes);
  }
  section.classList.add("is-compact");
}
