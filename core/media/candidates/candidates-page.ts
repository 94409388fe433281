/**
 * The screen on which the author compares parallel versions of a text. Its parts are drawn once and changed in place:
 * while text streams in, a button stays the button that the pointer went down on.
 */
import type { CandidateStatus, CandidatesMessage, CandidatesRequest } from "../../ai/candidates/candidates-protocol.ts";
import type { DiffRow, DiffStats } from "../../text/diff/diff-types.ts";
import { html, type Markup, setMarkup } from "../../text/markup.ts";
import { confirmButton } from "../shared/confirm-button.ts";
import { drawDiffLine, drawFoldBar, foldRows, newText, rowLines } from "../shared/diff-rows.ts";
import { followingEnd } from "../shared/follow-end.ts";
import { onHostMessage, openPageChannel } from "../shared/page-channel.ts";
import { find, page, showPressed } from "../shared/page-elements.ts";

/**
 * The position of a slot in `slots` is the `index` that messages carry and that the tabs hold in
 * `data-tab`. `text` grows by deltas while streaming, and is later replaced by a snapshot or by
 * the text taken from the diff rows.
 */
interface Slot {
  status: CandidateStatus;
  text: string;
  truncated: boolean;
  /** Why it failed; of a finished one, why it is still the version before. */
  message?: string | undefined;
  /**
   * Left undefined rather than empty, so that a plain truth test in showMeta is enough to leave
   * out the span.
   */
  notes?: string[] | undefined;
  diff?: { rows: DiffRow[]; stats: DiffStats };
  /** Folded runs that the author opened. */
  opened: Set<number>;
}

const STATUS_LABELS: Readonly<Record<CandidateStatus, string>> = {
  pending: "等待",
  streaming: "生成中…",
  done: "完成",
  error: "失败",
};
/** The tab of the text that would be replaced. */
const SOURCE = -1;

const channel = openPageChannel();
const post = (request: CandidatesRequest) => channel.postMessage(request);

let original = "";
let slots: Slot[] = [];
/**
 * An index into `slots`, or SOURCE. As `slots[-1]` is undefined, shownSlot gives undefined for the
 * original's tab, and the drawing methods take that as the sign to show `original`.
 */
let active = SOURCE;
let view: "diff" | "text" = "diff";

const shownSlot = (): Slot | undefined => slots[active];
/**
 * Goes by how a note begins, so a note worded differently raises no badge and leaves the adopt
 * button in its primary look. No notes means no warning.
 */
const isWarning = (slot: Slot) => slot.notes?.some((note) => /^(未改动|可能新增)/.test(note)) ?? false;

// The skeleton

function drawPage(label: string, count: number): Markup {
  // Reads `slots` for the tabs, so start has to fill them before it calls this.
  return html`
    <header class="c-head">
      <strong class="c-title">${label}</strong>
      <span class="c-sub">多候选对比，点击「采用」后替换原文</span>
    </header>
    <nav class="c-tabs">
      <button type="button" class="c-tab" data-tab="${SOURCE}">原文</button>
      ${slots.map(
        (_, index) =>
          html`<button type="button" class="c-tab" data-tab="${index}">候选 ${index + 1}<span class="c-badges"></span></button>`,
      )}
    </nav>
    <div class="c-meta">
      <span class="c-metatxt"></span>
      <span class="c-seg">
        <button type="button" data-view="diff">差异</button><button type="button" data-view="text">纯文本</button>
      </span>
      <button type="button" class="secondary" data-action="reroll"></button>
    </div>
    <main class="c-body" tabindex="0"></main>
    <footer class="d-actions c-actions">
      <span class="c-hint">Ctrl+Enter 采用 · R 重roll此路 · 0 原文 · 1-${count} 切换候选 · Esc 取消</span>
      <button type="button" class="secondary" data-action="native">在原生对比中打开</button>
      <button type="button" class="secondary choice" data-action="rerollAll">全部重 roll</button>
      <button type="button" class="secondary choice" data-action="cancel" title="取消（Esc）">取消</button>
      <button type="button" class="choice" data-action="adopt">采用此候选</button>
    </footer>`;
}

/**
 * Sets up the screen anew for each init message. The open tab is kept if it still exists: with tab
 * 2 open, a count of 3 keeps it, while a count of 2 leads back to the original.
 */
function start({ label, original: source, count }: Extract<CandidatesMessage, { type: "init" }>): void {
  original = source;
  slots = Array.from({ length: count }, () => ({ status: "pending", text: "", truncated: false, opened: new Set() }));
  if (active >= count) active = SOURCE;
  // A blank original offers nothing to read, so the first candidate opens instead. This comes
  // after the range check so that a tab which was just reset is caught too.
  if (active === SOURCE && count > 0 && !source.trim()) active = 0;
  setMarkup(page, drawPage(label, count));
  // The click listener below has no branch for `rerollAll` and `cancel`; their requests are sent
  // only from these callbacks. The buttons exist only once the markup is set, so this has to
  // follow setMarkup.
  confirmButton(find<HTMLButtonElement>('[data-action="rerollAll"]'), "确认全部重 roll？", () =>
    post({ type: "rerollAll" }),
  );
  confirmButton(find<HTMLButtonElement>('[data-action="cancel"]'), "确认取消？候选将丢弃", () =>
    post({ type: "close" }),
  );
  for (const index of slots.keys()) showBadges(index);
  showActive();
}

// What changes

function showBadges(index: number): void {
  const slot = slots[index];
  if (!slot) return;
  // A finished slot that still carries a message holds the version before, so it gets the warning
  // badge instead of the usual label.
  const isOld = slot.status === "done" && slot.message !== undefined;
  setMarkup(
    find(`[data-tab="${index}"] .c-badges`),
    html`<span class="c-badge ${isOld ? "warning" : slot.status}">${isOld ? "上一版" : STATUS_LABELS[slot.status]}</span>${
      slot.status === "done" &&
      slot.truncated &&
      html`<span class="c-badge warning" title="输出达到长度上限，可能不完整">截断</span>`
    }${isWarning(slot) && html`<span class="c-badge warning">!</span>`}`,
  );
}

/** Everything that depends on which tab is shown. */
function showActive(): void {
  // `data-tab` is a string, hence the conversion; SOURCE matches as "-1".
  for (const tab of page.querySelectorAll<HTMLElement>(".c-tab")) {
    showPressed(tab, tab.dataset.tab === String(active));
  }
  showMeta();
  showBody();
  showActions();
}

function showMeta(): void {
  const slot = shownSlot();
  const done = slot?.status === "done" ? slot : undefined;
  const stats = done?.diff?.stats;
  // The original has no slot and so keeps this bar, which then says that it is the text to be
  // replaced.
  find(".c-meta").hidden = slot?.status === "pending" || slot?.status === "streaming";
  setMarkup(
    find(".c-metatxt"),
    html`${!slot && html`<span>将被替换的原文</span>`}${
      done?.message && html`<span class="warning">${done.message}</span>`
    }${done?.notes && html`<span class="${isWarning(done) ? "warning" : ""}">${done.notes.join(" · ")}</span>`}${
      stats &&
      html`<span>新增 ${stats.addedWords} 字 · 删除 ${stats.deletedWords} 字 · 改写 ${stats.changedLines} 处</span>`
    }`,
  );
  find(".c-seg").hidden = !done;
  for (const button of page.querySelectorAll<HTMLElement>(".c-seg button")) {
    showPressed(button, button.dataset.view === view);
  }
  const reroll = find('[data-action="reroll"]');
  // Shown for a finished or a failed candidate. In the second case `done` is undefined, which also
  // picks the retry label in the next line.
  reroll.hidden = !done && slot?.status !== "error";
  reroll.textContent = done ? "重 roll 此路" : "重试此路";
}

function showActions(): void {
  const slot = shownSlot();
  const done = slot?.status === "done";
  // Has to be a real boolean: `classList.toggle` with undefined as its second argument would flip
  // the class at each call instead of setting it.
  const warned = done && isWarning(slot);
  find<HTMLButtonElement>('[data-action="native"]').disabled = !done;
  const adopt = find<HTMLButtonElement>('[data-action="adopt"]');
  adopt.disabled = !done;
  adopt.classList.toggle("primary", !warned);
  adopt.classList.toggle("secondary", warned);
  adopt.title = warned
    ? `这条候选触发了候选守卫（${slot.notes?.join("；")}），采用前请先读一遍`
    : "采用此候选（Ctrl+Enter）";
}

/**
 * Draws the body from nothing by the state of the shown slot. The last branch serves the original,
 * a pending or streaming candidate, a finished one in text view, and a finished one that has no
 * diff yet.
 */
function showBody(): void {
  const body = find(".c-body");
  const slot = shownSlot();
  body.replaceChildren();
  if (slot?.status === "error") {
    const box = document.createElement("p");
    box.className = "c-failure";
    box.textContent = `生成失败：${slot.message || "未知错误"}`;
    body.append(box);
    // What had arrived before the failure stays readable below the reason.
    if (slot.text.trim()) body.append(drawText(slot.text));
  } else if (slot?.status === "done" && slot.diff && view === "diff") {
    body.append(drawDiff(slot.diff.rows, slot.opened));
  } else {
    // Only a missing slot falls back to the original; a candidate whose text is still empty is
    // shown empty.
    const text = drawText(slot?.text ?? original);
    text.classList.toggle("streaming", slot?.status === "streaming");
    body.append(text);
  }
}

function drawText(text: string): HTMLElement {
  const element = document.createElement("div");
  element.className = "c-text";
  appendText(element, text);
  return element;
}

/** A block for each line, so that text which streams in makes the browser lay out its last line, not all of it. */
function appendText(element: HTMLElement, text: string): void {
  // The first piece continues the last line and the others become new blocks: "c\nd" added after
  // "ab" gives "abc" and "d". In an empty element the first piece becomes a block itself. A text
  // that ends in a line break leaves an empty block, which the next piece fills.
  const [rest = "", ...lines] = text.split("\n");
  if (element.lastElementChild) element.lastElementChild.append(rest);
  else lines.unshift(rest);
  const fragment = document.createDocumentFragment();
  for (const line of lines) {
    const block = document.createElement("div");
    block.textContent = line;
    fragment.append(block);
  }
  element.append(fragment);
}

function drawDiff(rows: readonly DiffRow[], opened: ReadonlySet<number>): DocumentFragment {
  const list = document.createDocumentFragment();
  for (const item of foldRows(rows, opened)) {
    if (item.kind === "fold") list.append(drawFoldBar(item));
    else for (const line of rowLines(item.row)) list.append(drawDiffLine(line));
  }
  return list;
}

/**
 * The badges sit on the tabs and change for any candidate; the rest is redrawn only if that
 * candidate is the one shown.
 */
function refresh(index: number): void {
  showBadges(index);
  if (index !== active) return;
  followingEnd(find(".c-body"), () => {
    showMeta();
    showBody();
    showActions();
  });
}

onHostMessage<CandidatesMessage>((message) => {
  if (message.type === "init") {
    start(message);
    return;
  }
  // Messages other than init concern one candidate, and one whose index has no slot is dropped.
  const { index } = message;
  const slot = slots[index];
  if (!slot) return;
  switch (message.type) {
    case "status":
      slot.status = message.status;
      // A status message replaces these fields as a whole: what it leaves out is cleared. The text
      // is the exception and stays unless a snapshot comes along, which may also be empty.
      slot.truncated = Boolean(message.truncated);
      slot.message = message.message;
      slot.notes = message.notes?.length ? message.notes : undefined;
      slot.text = message.snapshot ?? slot.text;
      refresh(index);
      break;
    case "delta":
      // A piece that arrives before streaming was announced, or after it ended, must not alter the
      // text.
      if (slot.status !== "streaming") break;
      slot.text += message.text;
      // Only the new piece is added to the page. The `.c-text` element is already there, since
      // both refresh and showTab draw it for a streaming slot.
      if (index === active) followingEnd(find(".c-body"), () => appendText(find(".c-text"), message.text));
      break;
    case "diff":
      slot.diff = { rows: message.rows, stats: message.stats };
      // What would be adopted, which may differ from what streamed in.
      slot.text = newText(message.rows);
      // Fold numbers belong to the rows they were made from, so the old ones mean nothing for new
      // rows.
      slot.opened = new Set();
      if (index === active) view = "diff";
      refresh(index);
      // Nobody has followed this one to its end.
      if (index === active && slot.message) find(".c-body").scrollTop = 0;
  }
});

// What the author does

function showTab(index: number): void {
  // Covers digit keys without a candidate: 9 does nothing when there are three.
  if (index === active || (index !== SOURCE && !slots[index])) return;
  active = index;
  showActive();
  find(".c-body").scrollTop = 0;
  find(".c-tab.active").scrollIntoView({ block: "nearest", inline: "nearest" });
}

function adopt(): void {
  // Ctrl+Enter does not pass through the button, so its disabled state alone would not stop an
  // unfinished candidate.
  if (shownSlot()?.status === "done") post({ type: "adopt", index: active });
}

// One listener on `page` serves all buttons, including fold bars that are redrawn later. Tab and
// fold numbers arrive as strings, so "0" still counts as present.
page.addEventListener("click", ({ target }) => {
  const button = (target as Element).closest("button");
  if (!button) return;
  const { tab, view: chosen, fold, action } = button.dataset;
  if (tab) {
    showTab(Number(tab));
  } else if (chosen) {
    view = chosen === "text" ? "text" : "diff";
    showMeta();
    showBody();
  } else if (fold) {
    const opened = shownSlot()?.opened;
    // `delete` returns false if the fold was not open, and then it is opened.
    if (!opened?.delete(Number(fold))) opened?.add(Number(fold));
    showBody();
    // showBody has replaced the pressed bar with a new element, so the focus is put on the one
    // with the same number.
    find(`[data-fold="${fold}"]`).focus({ preventScroll: true });
  } else if (action === "reroll" || action === "native") {
    post({ type: action, index: active });
  } else if (action === "adopt") {
    adopt();
  }
});

document.addEventListener("keydown", (event) => {
  // Until the first init has drawn the page there is nothing for a key to act on.
  if (!page.firstChild) return;
  const { key } = event;
  if (key === "Escape") {
    // The phone's back key arrives as an Escape that nobody pressed, and back may be a slip: it asks as the button does.
    if (event.isTrusted) post({ type: "close" });
    else find('[data-action="cancel"]').click();
  } else if (key === "Enter" && (event.ctrlKey || event.metaKey)) {
    event.preventDefault();
    adopt();
  } else if (!event.ctrlKey && !event.metaKey && !event.altKey) {
    // The original cannot be rolled again. For digits one is subtracted: 1 opens slot 0, and 0
    // gives -1, which is SOURCE.
    if (key.toLowerCase() === "r" && active !== SOURCE) post({ type: "reroll", index: active });
    else if (/^\d$/.test(key)) showTab(Number(key) - 1);
  }
});

// Sent last, when the message handler and the listeners are in place to take the answer.
post({ type: "ready" });
