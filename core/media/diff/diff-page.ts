/**
 * The screen on which the author looks at what a text would become, and says yes or no. It knows nothing but the review
 * it was sent.
 */
import type { DiffReview, DiffSide, RiskTerm } from "../../../src/shell/diff/review-types.ts";
import type { DiffRow } from "../../text/diff/diff-types.ts";
import { html, setMarkup } from "../../text/markup.ts";
import { type ConfirmButton, confirmButton } from "../shared/confirm-button.ts";
import { type DiffLine, drawDiffLine, drawFoldBar, foldRows, rowLines } from "../shared/diff-rows.ts";
import { onHostMessage, openPageChannel } from "../shared/page-channel.ts";
import { find, page, showPressed } from "../shared/page-elements.ts";
import { changeBlocks, describeRisk, describeRisks, isUnchanged, placeRisks } from "./review-rows.ts";

type Mode = "inline" | "split";
type Choice = "accept" | "reject" | "regenerate";

const RISK_FLASH_MS = 1800;

const channel = openPageChannel();

/**
 * The stored state is not relied on to have any shape: whatever is not exactly "split" counts as
 * inline.
 */
let mode: Mode = (channel.getState() as { mode?: unknown } | undefined)?.mode === "split" ? "split" : "inline";
let review: DiffReview | undefined;
/** "waiting" for a regenerated text; "locked" once the decision was sent. */
let phase: "reviewing" | "waiting" | "locked" = "reviewing";
/**
 * Set only while the shown review has changes and may be regenerated. Where it is undefined,
 * regenerating needs no confirmation.
 */
let regenerate: ConfirmButton | undefined;

/** Folded runs that the author opened. */
let opened = new Set<number>();
/**
 * Runs parallel to `review.rows`: the block number of each row, or undefined for a row that
 * belongs to no block.
 */
let blocks: (number | undefined)[] = [];
let blockCount = 0;
/**
 * Both positions count from 0, and -1 means that nothing has been stepped to yet.
 */
let block = -1;
let risk = -1;
/** By side and line number, as in "new:12". */
let riskTerms = new Map<string, readonly RiskTerm[]>();
let flashing: { line: Element; timer: number } | undefined;

const marks = () => review?.risk?.marks ?? [];

// The whole screen, once for each review

function start(next: DiffReview): void {
  // Has to be set first, because marks() reads it further down. Everything that belongs to the
  // review before is reset here; only `mode` carries over.
  review = next;
  phase = "reviewing";
  opened = new Set();
  blocks = changeBlocks(next.rows);
  // Counts distinct numbers, not rows: undefined, 0, undefined, 1, 1 makes two blocks.
  blockCount = new Set(blocks.filter((number) => number !== undefined)).size;
  block = -1;
  risk = -1;
  // The key has the same form as the one drawLine builds. Should two marks name the same side and
  // line, the later one counts.
  riskTerms = new Map(marks().map((mark) => [`${mark.side}:${mark.line}`, mark.terms]));
  // Its button is about to be replaced with the rest of the page, so an armed confirmation must
  // not live on.
  regenerate?.disarm();
  regenerate = undefined;

  const { label, stats, readonly } = next;
  // A review that says nothing about regenerating allows it; only an explicit false, or a
  // read-only review, takes it away.
  const canRegenerate = !readonly && next.canRegenerate !== false;
  const unchanged = isUnchanged(next);
  // Adds up terms, not marked lines: two marks with one and three terms give 4.
  const riskCount = unchanged ? 0 : marks().reduce((sum, mark) => sum + mark.terms.length, 0);
  const summary = unchanged
    ? "✓ 无改动：生成内容与原文一致"
    : `${readonly ? "只读快照 · " : ""}新增 ${stats.addedWords} 字 · 删除 ${stats.deletedWords} 字 · 改写 ${stats.changedLines} 处`;
  const details = `新增 ${stats.addedWords} 字 / ${stats.addedLines} 行　删除 ${stats.deletedWords} 字 / ${stats.deletedLines} 行　改写 ${stats.changedLines} 行`;
  const riskHint = riskCount ? " · F8 下一处风险" : "";

  setMarkup(
    page,
    html`
    <header class="d-head">
      <strong class="d-title">${label}</strong>
      <span class="d-stats" title="${details}">${summary}</span>
      <span class="d-spacer"></span>
      ${
        riskCount > 0 &&
        html`<button type="button" class="d-riskchip" data-action="risk" title="${next.risk && describeRisks(next.risk)}">⚠ 风险 ${riskCount}</button>`
      }
      ${
        blockCount > 0 &&
        html`<span class="d-nav">
          <button type="button" class="d-navbtn" data-action="previous" aria-label="上一处改动">‹</button>
          <span class="d-navpos" aria-live="polite"></span>
          <button type="button" class="d-navbtn" data-action="next" aria-label="下一处改动">›</button>
        </span>`
      }
      ${
        !unchanged &&
        html`<span class="d-seg">
          <button type="button" data-mode="inline">内联</button><button type="button" data-mode="split">双栏</button>
        </span>`
      }
    </header>
    <main class="d-body" tabindex="0">
      ${
        unchanged
          ? html`<div class="d-empty">
            <span class="d-check" aria-hidden="true">✓</span>
            <h2>AI 本次未做任何改动</h2>
            <p>生成内容与原文完全一致，接受与否都不会改动文件。${canRegenerate && html`<br />可点「重新生成」换一版，或放弃本次确认。`}</p>
          </div>`
          : html`<div class="d-inline"></div><div class="d-grid"></div>`
      }
    </main>
    <footer class="d-actions">
      ${
        readonly
          ? html`<span class="d-hint">只读查看 · F7/⇧F7 上下处变更${riskHint} · Esc 关闭</span>
            <button type="button" class="choice primary" data-action="close">关闭</button>`
          : html`<span class="d-hint">Ctrl+Enter 接受${canRegenerate && " · R 重新生成"} · F7/⇧F7 上下处变更${riskHint} · Esc 放弃</span>
            ${!unchanged && html`<button type="button" class="secondary" data-action="native">在原生对比中打开</button>`}
            <button type="button" class="secondary choice" data-action="reject" title="放弃（Esc）">放弃</button>
            ${canRegenerate && html`<button type="button" class="secondary choice" data-action="regenerate" title="重新生成（R）">重新生成</button>`}
            <button type="button" class="primary choice" data-action="accept" title="接受（Ctrl+Enter）">接受</button>`
      }
    </footer>
    <div class="d-wait" role="status" hidden>
      <div class="d-waitcard">
        <p>正在重新生成，请稍候……</p>
        <button type="button" class="secondary" data-action="close">放弃本次确认</button>
      </div>
    </div>`,
  );
  // Without changes there is nothing to lose, so the button stays plain and the click listener
  // sends the choice at once.
  if (canRegenerate && !unchanged) {
    const button = find<HTMLButtonElement>('[data-action="regenerate"]');
    regenerate = confirmButton(button, "确认重新生成？", () => choose("regenerate"));
  }
  showMode();
  showPosition();
}

// The rows. A form that does not show is not drawn.

function showMode(): void {
  // The classes come before drawVisible, which draws whichever form is laid out at that moment.
  page.classList.toggle("mode-split", mode === "split");
  page.classList.toggle("mode-inline", mode === "inline");
  for (const button of page.querySelectorAll<HTMLElement>(".d-seg button")) {
    showPressed(button, button.dataset.mode === mode);
  }
  drawVisible();
}

const forms = () => page.querySelectorAll<HTMLElement>(".d-inline, .d-grid");

/** The list or the columns: a narrow screen shows the list whatever the mode. */
function visibleRows(): HTMLElement | undefined {
  // `offsetParent` is null for an element that is not displayed, so the style sheet decides which
  // form counts. An unchanged review has neither form, and the result is undefined.
  return [...forms()].find((form) => form.offsetParent !== null);
}

function drawVisible(): void {
  const form = visibleRows();
  // A form that already has rows is left alone, which makes this cheap to call on every resize.
  // Whoever needs a redraw has to empty the form first, as toggleFold does.
  if (!review || !form || form.childElementCount) return;
  const { rows } = review;
  const isGrid = form.classList.contains("d-grid");
  // foldRows hands out rows without their index, so the block is looked up by the row object
  // itself.
  const blockOf = new Map(rows.map((row, index) => [row, blocks[index]]));
  const drawn = document.createDocumentFragment();
  for (const item of foldRows(rows, opened)) {
    if (item.kind === "fold") {
      drawn.append(drawFoldBar(item));
      continue;
    }
    for (const line of isGrid ? gridLines(item.row) : rowLines(item.row)) {
      // A missing cell still needs an element, or the cells after it would slip into the wrong
      // column.
      drawn.append(line ? drawLine(line, blockOf.get(item.row)) : document.createElement("div"));
    }
  }
  form.append(drawn);
  // Freshly drawn lines carry no highlight yet, so the current block gets it back here.
  markBlock();
}

/** Left and right cell of a row. */
function gridLines(row: DiffRow): (DiffLine | undefined)[] {
  // An unchanged row shows its one line on both sides, with the new line number on the right. An
  // added or deleted row leaves the opposite cell undefined, and any other kind passes on its
  // lines as they are.
  const lines = rowLines(row);
  const [line] = lines;
  if (row.kind === "context" && line) return [line, { ...line, number: row.newLine }];
  if (row.kind === "add") return [undefined, line];
  return row.kind === "delete" ? [line, undefined] : lines;
}

function drawLine(line: DiffLine, blockNumber: number | undefined): HTMLElement {
  // Unchanged lines belong to no side, so they get neither risk marks nor the `data-line` that
  // stepRisk looks for.
  const side = line.look === "same" ? undefined : line.look;
  const terms = side && riskTerms.get(`${side}:${line.number}`);
  const element = drawDiffLine(line, terms && markRisks(line, terms));
  if (side) element.dataset.line = `${side}:${line.number}`;
  if (blockNumber !== undefined) element.dataset.block = String(blockNumber);
  return element;
}

/** Marks the parts of a line's terms that fall into the stretch being drawn. */
function markRisks({ segments }: DiffLine, terms: readonly RiskTerm[]) {
  // Terms are sought in the whole line, because one may run across several segments. The places
  // come in order and without overlap, which the generator below needs for moving `at` forward.
  const places = placeRisks(segments.map(({ text }) => text).join(""), terms);
  return function* (text: string, offset: number): Generator<Node | string> {
    let at = offset;
    const end = offset + text.length;
    const between = (from: number, to: number) => text.slice(from - offset, to - offset);
    for (const place of places) {
      // Cuts the place down to this stretch. For the stretch "青山来" at offset 1 and a term at 0 to
      // 3, start is 1 and stop is 3: "青山" is marked and "来" follows as plain text.
      const start = Math.max(place.start, at);
      const stop = Math.min(place.end, end);
      if (start >= stop) continue;
      yield between(at, start);
      const mark = document.createElement("mark");
      mark.className = `d-risk ${place.term.kind}`;
      mark.title = describeRisk(place.term);
      mark.textContent = between(start, stop);
      yield mark;
      at = stop;
    }
    yield between(at, end);
  };
}

function toggleFold(fold: number): void {
  // `delete` returns false for a fold that was not open, which is then added.
  if (!opened.delete(fold)) opened.add(fold);
  const body = find(".d-body");
  // Emptying the forms shrinks the body and would lose the scroll position, so it is kept and put
  // back after drawing.
  const { scrollTop } = body;
  // The hidden form is emptied too; otherwise it would later show up with the old folds, as
  // drawVisible skips a form that has rows.
  for (const form of forms()) form.replaceChildren();
  drawVisible();
  body.scrollTop = scrollTop;
}

// Stepping

/** The neighbour in a ring; from nowhere, the first or the last. */
function stepIn(count: number, current: number, step: 1 | -1): number {
  if (current < 0) return step > 0 ? 0 : count - 1;
  // Adding `count` keeps the remainder from going negative: with 5 items, a step back from 0 gives
  // 4 and not -1. Callers make sure that `count` is not 0.
  return (current + step + count) % count;
}

function stepBlock(step: 1 | -1): void {
  if (!blockCount) return;
  selectBlock(stepIn(blockCount, block, step));
  visibleRows()?.querySelector(`[data-block="${block}"]`)?.scrollIntoView({ block: "center" });
}

function selectBlock(number: number): void {
  block = number;
  markBlock();
  showPosition();
}

/**
 * Clears the highlight in both forms but sets it in the visible one. With `block` at -1 nothing
 * matches, since drawn numbers start at 0.
 */
function markBlock(): void {
  for (const line of page.querySelectorAll(".d-current")) line.classList.remove("d-current");
  for (const line of visibleRows()?.querySelectorAll(`[data-block="${block}"]`) ?? []) line.classList.add("d-current");
}

function showPosition(): void {
  const position = page.querySelector(".d-navpos");
  if (position) position.textContent = block < 0 ? `共 ${blockCount} 处` : `${block + 1}/${blockCount}`;
}

function stepRisk(step: 1 | -1): void {
  const all = marks();
  if (!all.length) return;
  // Steps from mark to mark, that is by line, however many terms a line has. From the first step
  // on, the chip shows this position instead of the number of terms.
  risk = stepIn(all.length, risk, step);
  const chip = page.querySelector(".d-riskchip");
  if (chip) chip.textContent = `⚠ ${risk + 1}/${all.length}`;
  const { side, line } = all[risk] as { side: DiffSide; line: number };
  const found = visibleRows()?.querySelector<HTMLElement>(`[data-line="${side}:${line}"]`);
  // The line may not be drawn, for instance in a fold; the position has moved on all the same.
  if (!found) return;
  found.scrollIntoView({ block: "center" });
  // The old timer has to go, or it could end the new flash too early when the same line is hit
  // again.
  if (flashing) {
    clearTimeout(flashing.timer);
    flashing.line.classList.remove("d-flash");
  }
  found.classList.add("d-flash");
  flashing = { line: found, timer: window.setTimeout(() => found.classList.remove("d-flash"), RISK_FLASH_MS) };
  if (found.dataset.block) selectBlock(Number(found.dataset.block));
}

// Deciding

function choose(choice: Choice): void {
  // One decision for each review: once `phase` has left "reviewing", further clicks and keys end
  // here until start sets it back.
  if (!review || review.readonly || phase !== "reviewing") return;
  phase = choice === "regenerate" ? "waiting" : "locked";
  regenerate?.disarm();
  for (const button of page.querySelectorAll<HTMLButtonElement>(".d-actions .choice")) button.disabled = true;
  find(".d-wait").hidden = phase !== "waiting";
  channel.postMessage({ type: "choice", choice });
}

/** A text with changes in it is given up for another one only on the second press. */
function pressRegenerate(): void {
  // The read-only case needs no test here, as the key handler returns before and choose refuses it
  // as well.
  if (phase !== "reviewing" || review?.canRegenerate === false) return;
  if (regenerate) regenerate.press();
  else choose("regenerate");
}

function close(): void {
  channel.postMessage({ type: "close" });
}

onHostMessage<{ type: string; data?: DiffReview }>(({ type, data }) => {
  if (type !== "review" || !data) return;
  start(data);
  find(".d-body").scrollTop = 0;
});

page.addEventListener("click", (event) => {
  const target = event.target as Element;
  const button = target.closest<HTMLElement>("button");
  if (!button) {
    // A click on a changed line makes its block the current one, so the next step goes on from
    // there.
    const line = target.closest<HTMLElement>("[data-block]");
    if (line) selectBlock(Number(line.dataset.block));
    return;
  }
  const { action, fold } = button.dataset;
  if (fold !== undefined) toggleFold(Number(fold));
  else if (button.dataset.mode === "inline" || button.dataset.mode === "split") switchMode(button.dataset.mode);
  else if (action === "next") stepBlock(1);
  else if (action === "previous") stepBlock(-1);
  else if (action === "risk") stepRisk(1);
  else if (action === "accept" || action === "reject") choose(action);
  // With changes, the button itself asks first.
  else if (action === "regenerate" && !regenerate) choose("regenerate");
  else if (action === "native") channel.postMessage({ type: "native" });
  else if (action === "close") close();
});

function switchMode(next: Mode): void {
  if (next === mode) return;
  mode = next;
  // Kept in the channel's state, from which `mode` gets its first value when the page loads.
  channel.setState({ mode });
  showMode();
  // The other form has its own layout, so the selected block is brought back into view.
  if (block >= 0) visibleRows()?.querySelector(`[data-block="${block}"]`)?.scrollIntoView({ block: "center" });
}

document.addEventListener("keydown", (event) => {
  if (!review) return;
  const { key, shiftKey } = event;
  const step = shiftKey ? -1 : 1;
  const withModifier = event.ctrlKey || event.metaKey || event.altKey;
  if (key === "Escape") {
    // With a read-only review, or while a new text is awaited, choose would do nothing, so Escape
    // closes instead.
    if (review.readonly || phase === "waiting") close();
    else choose("reject");
  } else if (key === "F8") stepRisk(step);
  else if (key === "F7") {
    // Reading on is allowed in a read-only review, but stepping stops once a decision is out. F8
    // is handled above this test and works in every phase.
    if (!review.readonly && phase !== "reviewing") return;
    stepBlock(step);
  } else if (review.readonly || phase !== "reviewing") return;
  else if (key === "Enter" && (event.ctrlKey || event.metaKey)) choose("accept");
  else if (key.length > 1 || withModifier) return;
  // Whoever types a word means none of its letters. A key that is held down is one press.
  else if (key.toLowerCase() !== "r") return regenerate?.disarm();
  else if (!event.repeat) pressRegenerate();
  // Reached only by keys that were handled; the branches that return leave the browser's own
  // action alone.
  event.preventDefault();
});

// A turned phone may show the other form.
window.addEventListener("resize", drawVisible);

channel.postMessage({ type: "ready" });
