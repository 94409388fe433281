/**
 * The screen on which ideas arrive. Its parts are drawn once and changed in place: a reader in the middle of the list stays
 * there, whatever he does with an idea.
 */
import type {
  BrainstormItem,
  BrainstormMessage,
  BrainstormRequest,
  BrainstormStatus,
  ItemMark,
} from "../../planning/brainstorm/brainstorm-protocol.ts";
import { html, type Markup, setMarkup } from "../../text/markup.ts";
import { confirmButton } from "../shared/confirm-button.ts";
import { followingEnd } from "../shared/follow-end.ts";
import { onHostMessage, openPageChannel } from "../shared/page-channel.ts";
import { find, page } from "../shared/page-elements.ts";

/** A single longer text is no idea, but a reply that could not be taken apart. */
const UNPARSED_CHARS = 400;
/**
 * How long a copy button shows that it has copied, in milliseconds.
 */
const COPIED_MS = 1500;

/**
 * `done` is blank because `showState` shows the number of ideas instead.
 */
const BADGES: Readonly<Record<BrainstormStatus, string>> = {
  idle: "等待",
  streaming: "生成中…",
  done: "",
  error: "失败",
};

/**
 * Ties each mark to the request that leads to it: `showMark` finds the button by `action` and then
 * gives it the text in `done`.
 */
const MARKS: Readonly<Record<ItemMark, { action: "adoptVolume" | "inject"; label: string; done: string }>> = {
  adopted: { action: "adoptVolume", label: "采纳为卷灵感", done: "已采纳为卷灵感 ✓" },
  injected: { action: "inject", label: "注入下次成章", done: "已注入 ✓" },
};

type Options = Extract<BrainstormMessage, { type: "init" }>;

const channel = openPageChannel();
const post = (request: BrainstormRequest) => channel.postMessage(request);

/**
 * Unset until `init` arrives. Until then other messages and the Escape key are ignored, since
 * there is no screen to change.
 */
let options: Options | undefined;
let status: BrainstormStatus = "idle";
let truncated = false;
let failure = "";
/**
 * The whole text so far, kept beside the page so that `showBody` can draw it again.
 */
let streamText = "";
let items: readonly BrainstormItem[] = [];
/** What has been done with them. */
const marked: Readonly<Record<ItemMark, Set<number>>> = { adopted: new Set(), injected: new Set() };
let disarmReroll = () => {};

/**
 * Draws the frame once. The later functions look up its parts by class and replace just their
 * contents.
 */
function start(message: Options): void {
  options = message;
  setMarkup(
    page,
    html`
      <header class="b-head"><strong class="b-title">${message.label}</strong><span class="b-badges"></span></header>
      <main class="b-body" tabindex="0"></main>
      <footer class="b-actions">
        <span class="b-hint">结果不落盘；采纳 / 注入 / 复制后此面板保持打开</span>
        <button type="button" class="secondary" data-action="reroll">换一批</button>
        <button type="button" class="secondary" data-action="close" title="关闭（Esc）">关闭</button>
      </footer>`,
  );
  const reroll = find<HTMLButtonElement>('[data-action="reroll"]');
  disarmReroll = confirmButton(reroll, "确认换一批？当前清单将被丢弃", () => post({ type: "reroll" })).disarm;
}

/**
 * Runs after a change of status and after new ideas, because the badge shows their number. A
 * half-given confirmation to reroll is withdrawn, so that it can't discard a batch the reader has
 * not yet seen.
 */
function showState(): void {
  const isDone = status === "done";
  setMarkup(
    find(".b-badges"),
    html`<span class="b-badge ${status}" role="status">${isDone ? `${items.length} 条候选` : BADGES[status]}</span>${
      isDone && truncated && html`<span class="b-badge truncated" title="输出达到长度上限，可能不完整">截断</span>`
    }`,
  );
  disarmReroll();
  find<HTMLButtonElement>('[data-action="reroll"]').disabled = status === "streaming";
}

/**
 * Replaces the whole body, and with it the buttons, so the marks have to be put back from
 * `marked`. It also moves the view, to the end while text streams in and otherwise to the top, and
 * is therefore not called for a mere repeat of a status.
 */
function showBody(): void {
  const body = find(".b-body");
  setMarkup(body, status === "streaming" ? html`<div class="b-stream">${streamText}</div>` : drawResult());
  for (const kind of ["adopted", "injected"] as const) for (const index of marked[kind]) showMark(kind, index);
  body.scrollTop = status === "streaming" ? body.scrollHeight : 0;
}

/**
 * An error comes first and still shows the ideas there are. A single idea of 401 characters gets
 * the note that it could not be taken apart; one of 400 does not.
 */
function drawResult(): Markup {
  const cards = items.map(drawCard);
  if (status === "error") return html`<p class="b-failure">生成失败：${failure || "未知错误"}</p>${cards}`;
  if (status === "idle") return html`<p class="b-note">正在准备……</p>`;
  if (items.length === 0) return html`<p class="b-failure">未产出任何候选，点「换一批」重试。</p>`;
  const isUnparsed = items.length === 1 && (items[0]?.text.length ?? 0) > UNPARSED_CHARS;
  return html`${isUnparsed && html`<p class="b-note">未能解析成清单，原样展示；点「换一批」重新生成。</p>`}${cards}`;
}

/**
 * The index is the idea's place in `items` and is what goes back to the host with a request, so
 * cards and list must keep the same order.
 */
function drawCard({ text, pros, cons, note }: BrainstormItem, index: number): Markup {
  const { withProsCons = false, allowVolumeAdopt = false, allowInject = false } = options ?? {};
  const action = (name: BrainstormRequest["type"], label: string) =>
    html`<button type="button" class="secondary" data-action="${name}" data-index="${index}">${label}</button>`;
  return html`<article class="b-card${!allowVolumeAdopt && !allowInject && " short"}">
    <div class="b-text">${text}</div>
    ${note && html`<p class="b-warning">${note}</p>`}
    ${
      withProsCons &&
      (pros || cons) &&
      html`<dl class="b-sides">${pros && html`<div class="pros"><dt>利</dt><dd>${pros}</dd></div>`}${
        cons && html`<div class="cons"><dt>弊</dt><dd>${cons}</dd></div>`
      }</dl>`
    }
    <div class="b-cardactions">${allowVolumeAdopt && action("adoptVolume", MARKS.adopted.label)}${
      allowInject && action("inject", MARKS.injected.label)
    }${action("copy", "复制")}</div>
  </article>`;
}

function showMark(kind: ItemMark, index: number): void {
  const { action, done } = MARKS[kind];
  const button = page.querySelector<HTMLButtonElement>(`[data-action="${action}"][data-index="${index}"]`);
  // There may be no such button, for instance while text streams in. The mark is not lost: it
  // stays in `marked` until the cards are drawn.
  if (!button) return;
  button.disabled = true;
  button.classList.add("marked");
  button.textContent = done;
}

/**
 * Marks are kept by index, so those of the old list would land on the wrong ideas in a new one.
 */
function setItems(list: readonly BrainstormItem[]): void {
  items = list;
  marked.adopted.clear();
  marked.injected.clear();
}

/** What was pressed and came to nothing can be pressed again; what was done stays so. */
function releaseButtons(): void {
  for (const button of page.querySelectorAll<HTMLButtonElement>(".b-card button:not(.marked)")) {
    button.disabled = false;
    if (button.dataset.action === "copy") button.textContent = "复制";
  }
}

onHostMessage<BrainstormMessage>((message) => {
  if (message.type === "init") {
    start(message);
    return;
  }
  if (!options) return;
  switch (message.type) {
    case "status": {
      // Has to be worked out before the fields below are overwritten. An empty `failure` is
      // compared as `undefined`, so a second `done` without a message counts as the same. Such a
      // repeat frees the buttons and leaves the body, and the reader's place in it, alone.
      // Streaming is excepted because a snapshot has to be drawn.
      const isSame = message.status === status && status !== "streaming" && message.message === (failure || undefined);
      status = message.status;
      truncated = message.truncated ?? truncated;
      failure = message.message ?? "";
      if (status === "streaming") {
        truncated = false;
        streamText = message.snapshot ?? "";
        // No snapshot means that a new batch begins, so the old ideas go.
        if (message.snapshot === undefined) setItems([]);
      }
      showState();
      if (isSame) releaseButtons();
      // The ideas of a finished batch come with the next message.
      else if (status !== "done") showBody();
      break;
    }
    case "delta":
      // Outside of streaming there is no `.b-stream` to add to, so late pieces are dropped.
      if (status !== "streaming") break;
      streamText += message.text;
      // Adds just the new piece rather than drawing the body again with every delta.
      followingEnd(find(".b-body"), () => find(".b-stream").append(message.text));
      break;
    case "items":
      setItems(message.items);
      showState();
      showBody();
      break;
    case "mark":
      // Remembered first, so that a later redraw shows the mark as well.
      marked[message.kind].add(message.index);
      showMark(message.kind, message.index);
  }
});

// One listener on the page also serves cards that are drawn later. The reroll button passes
// through without effect, as `confirmButton` handles it.
page.addEventListener("click", ({ target }) => {
  const button = (target as Element).closest<HTMLButtonElement>("button");
  const action = button?.dataset.action;
  if (!button || button.disabled || !action) return;
  if (action === "close") {
    post({ type: "close" });
    return;
  }
  if (action !== "adoptVolume" && action !== "inject" && action !== "copy") return;
  const index = Number(button.dataset.index);
  // Blocked at once against a second press. Adopting and injecting stay blocked until the host
  // sends a mark or repeats its status; copying frees itself after `COPIED_MS`.
  button.disabled = true;
  if (action === "copy") {
    button.textContent = "已复制 ✓";
    setTimeout(() => {
      button.textContent = "复制";
      button.disabled = false;
    }, COPIED_MS);
  }
  post({ type: action, index });
});

document.addEventListener("keydown", ({ key }) => {
  if (key === "Escape" && options) post({ type: "close" });
});

// Comes last, when the listeners are in place, so that the `init` it asks for can't be missed.
post({ type: "ready" });
