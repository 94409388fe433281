/**
 * What the outline says about a chapter, as an author reads it: the story in prose, its scenes one by one, and the clues
 * that it sows and settles.
 */
import { PLACEHOLDER_CHAPTER_SUMMARY } from "../../../project/outline/outline-model.ts";
import {
  BEAT_FIELDS,
  type Beat,
  type SummaryParts,
  splitChapterSummary,
} from "../../../project/outline/scene-beats.ts";
import { html, type Markup } from "../../../text/markup.ts";

/** Outlines begin with a line that asks for a summary. */
const PLACEHOLDER_START = PLACEHOLDER_CHAPTER_SUMMARY.slice(0, 5);

export function readPlan(summary: string): SummaryParts {
  const text = summary.trim();
  return splitChapterSummary(text.startsWith(PLACEHOLDER_START) ? "" : text);
}

/** The scenes in one line. */
export function scenesInShort({ beats }: SummaryParts): string {
  return beats
    .map(({ text }) => text)
    .filter(Boolean)
    .join(" → ");
}

/** Nothing for a chapter that nobody has planned yet. */
export function chapterPlan(summary: string): Markup | undefined {
  const { prose, beats, foreshadow } = readPlan(summary);
  const sown = [...foreshadow.plant, ...beats.flatMap((beat) => beat.foreshadowPlant)];
  const settled = [...foreshadow.resolve, ...beats.flatMap((beat) => beat.foreshadowResolve)];
  if (!prose && beats.length + sown.length + settled.length === 0) return undefined;
  return html`${prose && html`<p class="plan-text">${prose}</p>`}
    ${beats.length > 0 && html`<ol class="plan-scenes">${beats.map(drawScene)}</ol>`}
    ${clueLine("埋下", sown)}${clueLine("回收", settled)}`;
}

function drawScene(beat: Beat): Markup {
  const { text, words, isClimax, isLow } = beat;
  const facts = Object.entries(BEAT_FIELDS).filter(([, field]) => beat[field]);
  const mark = isClimax ? "爽点" : isLow ? "低谷" : "";
  return html`<li>${text}${mark && html` <span class="plan-mark">${mark}</span>`}${words !== undefined && html` <small>约 ${words} 字</small>`}${
    facts.length > 0 &&
    html`<span class="plan-facts">${facts.map(([label, field]) => html`<span>${label}：${beat[field]}</span>`)}</span>`
  }</li>`;
}

const clueLine = (label: string, clues: readonly string[]) =>
  clues.length > 0 && html`<p class="plan-clues">${label}：${clues.join("、")}</p>`;
