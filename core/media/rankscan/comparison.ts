/** Two engines, or two versions of the premise, side by side. It only shows: the choice stays with the author. */

import type { AbKind } from "../../market/desk/stitch-protocol.ts";
import type { AbComparison } from "../../market/topic/ab-comparison.ts";
import { html, type Markup } from "../../text/markup.ts";
import { actionButton, badge, fold, note, requestButton } from "./controls.ts";
import { busy, desk } from "./desk.ts";

interface Option {
  value: string;
  label: string;
}

const TEXTS = {
  engine: {
    title: "引擎 A/B 对照",
    picker: "选择引擎",
    hint: "两个引擎的字段逐行并排，只比不选；选哪个还是你拍板。",
  },
  premise: {
    title: "创作要求 A/B 对照",
    picker: "选择创作要求版本",
    hint: "换了引擎后每一版创作要求都留着，可以并排看差异，再决定回头采用哪一版。",
  },
} as const;

/**
 * A select deals in strings, so an engine's number is turned into one: candidate 1 has the value
 * "1". Premise versions already have ids to serve as values.
 */
function comparedOptions(kind: AbKind): Option[] {
  const { candidates, premiseVersions } = desk.stitch;
  return kind === "engine"
    ? candidates.map(({ index, title }) => ({ value: String(index), label: `候选 ${index} · ${title || "未命名"}` }))
    : premiseVersions.map(({ id, label }) => ({ value: id, label: label || id }));
}

/** The chosen sides; where one has gone, the first two that differ. */
export function comparedSides(kind: AbKind): { a: string; b: string } {
  const values = comparedOptions(kind).map(({ value }) => value);
  const { a, b } = desk.compared[kind];
  // With a single option both names stand for it, and with none both are "", so the function gives
  // a pair in every case.
  const [first = "", second = first] = values;
  const left = values.includes(a) ? a : first;
  // A `b` that still exists is kept, even if it equals `a`. Otherwise, with options 1, 2, 3 and
  // `a` at "2", the second option is already taken on the left, so the right falls back to "1";
  // with `a` at "3" it gets "2".
  const right = values.includes(b) ? b : second === left ? first : second;
  return { a: left, b: right };
}

export function drawComparison(kind: AbKind): Markup | false {
  const options = comparedOptions(kind);
  if (options.length < 2) return false;
  const { title, picker, hint } = TEXTS[kind];
  const sides = comparedSides(kind);
  const { abResult } = desk.stitch;
  // The desk holds one result for both kinds, so a result for engines must not be drawn under the
  // premises.
  const result = abResult?.kind === kind ? abResult.comparison : undefined;
  const select = (side: "a" | "b") =>
    html`<select data-choice="compare-${kind}-${side}" aria-label="${picker}"${busy() && html` disabled`}>${options.map(
      ({ value, label }) => html`<option value="${value}"${value === sides[side] && html` selected`}>${label}</option>`,
    )}</select>`;
  // The adopt button takes its id from the result and not from the select, which may have been
  // changed since the table was made. What is adopted is therefore the B side that the author has
  // just read.
  const body = html`
    <div class="r-compare">${select("a")}<span>对</span>${select("b")}${actionButton("对照", "compare", { subject: kind })}</div>
    ${result ? drawTable(result) : note(hint)}
    ${
      abResult &&
      result &&
      kind === "premise" &&
      requestButton("采用 B 版（会切回对应引擎）", { type: "stitch-premise-adopt", id: abResult.b })
    }`;
  // The fold starts open once there is a result to read, and closed while it has only the hint to
  // show.
  return fold(`ab-${kind}`, html`${title} ${badge("0 token")}`, body, { open: result !== undefined });
}

function drawTable({ aLabel, bLabel, diff, rows }: AbComparison): Markup {
  // A blank label falls back to the letter, so the headline and the column heads are never empty.
  const [a, b] = [aLabel || "A", bLabel || "B"];
  return html`<p>${a} 对 ${b}：${diff > 0 ? `${diff} 项不同` : "完全一致"}</p>
    <table class="r-table">
      <thead><tr><th scope="col">维度</th><th scope="col">${a}</th><th scope="col">${b}</th></tr></thead>
      <tbody>${rows.map(
        (row) =>
          html`<tr${row.same && html` class="same"`}><th scope="row">${row.label}</th><td>${row.a || "—"}</td><td>${row.b || "—"}</td></tr>`,
      )}</tbody>
    </table>`;
}
