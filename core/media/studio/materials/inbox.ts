/** Ideas in one line each: noted at any time, ticked off when a chapter has taken them. */
import { INBOX_ITEM_MAX, type InboxItem } from "../../../project/notes/inbox.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { joinLines } from "../../../text/one-line.ts";

import { growing, parts } from "../../shared/growing-list.ts";
import { isForInputMethod } from "../../shared/input-method.ts";
import type { Feature } from "../feature.ts";
import { foldSection, isFoldOpen, setFold } from "../folds.ts";
import { actionButton } from "../frame/controls.ts";
import { panel, persist, post, redraw } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";

const FOLD_KEY = "inbox";
// The page is there again, and so is what he had not yet noted.
if (panel.idea) setFold(FOLD_KEY, true);

/**
 * The beginning of what is typed, and the ideas in it that are on their way. It leaves the field once they are in their file,
 * as a failed write would lose them. In a long book that takes a second or two, and he may be writing the next one.
 */
let sent = "";
let awaited: string[] = [];

const unsent = () => (panel.idea.startsWith(sent) ? panel.idea.slice(sent.length) : panel.idea);

export function inboxSection(): Markup {
  const items = panel.state?.inbox ?? [];
  const pending = items.filter(({ done }) => !done);
  const done = items.filter((item) => item.done);
  if (pending.length === 0 && !isFoldOpen(FOLD_KEY)) {
    return html`<section class="inbox"><button type="button" class="inbox-toggle" data-action="inbox-expand" aria-expanded="false"><span class="fold-chevron is-closed" aria-hidden="true">▾</span><span class="inbox-toggle__label">灵感速记</span><span class="inbox-toggle__meta">随手记一条，生成本章前可注入</span></button></section>`;
  }
  return html`<section class="inbox">
    <div class="inbox-head"><h2 class="inbox-title">灵感速记</h2>${pending.length === 0 && actionButton("收起", "inbox-collapse", { className: "inbox-collapse" })}</div>
    <p class="muted section-hint">随手记进 inbox.md（500 字内，Enter 记下）；「注入下次成章」会预填进生成本章的灵感弹窗。</p>
    <div class="inbox-add">
      <input class="inbox-input" type="text" maxlength="${INBOX_ITEM_MAX}" data-input="inbox-idea" placeholder="随手记一条灵感…" aria-label="灵感" autocomplete="off">
      ${actionButton("记一条", "inbox-append", { primary: true })}
    </div>
    <div${parts("ideas", [
      pending.length > 0
        ? html`<div class="inbox-list"${growing("inbox", { count: pending.length, draw: (at) => drawIdea(pending[at]) })}></div>`
        : html`<p class="section-empty">没有待办灵感。</p>`,
      done.length > 0
        ? foldSection({
            key: "inbox-done",
            label: "已完成",
            meta: done.length,
            body: () =>
              html`<div${growing("inbox done", { count: done.length, draw: (at) => drawIdea(done[at]) })}></div>`,
          })
        : html``,
    ])}></div>
  </section>`;
}

/** Ticked off, an idea is another thing to press. */
const ideaKey = (line: number, text: string, done: boolean) => `idea ${done ? "done" : "open"} ${line} ${text}`;

function drawIdea(item: InboxItem | undefined): Markup {
  if (!item) return html``;
  const { line, done, date, text } = item;
  const disabled = isResting(ideaKey(line, text, done));
  const data = { line, text };
  return html`<div class="inbox-row${done && " done"}" data-line="${line}">
    <label class="pick-hit"><input type="checkbox" data-input="inbox-toggle" data-line="${line}" data-text="${text}" aria-label="${done ? "恢复为待办" : "勾销"}：${text}" title="${done ? "恢复为待办" : "勾销（移入已完成，可恢复）"}"${done && html` checked`}${disabled && html` disabled`}></label>
    <span class="inbox-text">${text}${date && html`<small class="inbox-date">${date}</small>`}</span>
    <span class="inbox-acts">
      ${
        !done &&
        actionButton("注入下次成章", "inbox-inject", {
          className: "mini",
          disabled,
          title: "挂为下次「生成本章」的灵感（预填进灵感弹窗，可改），本条同时勾销留痕",
          data,
        })
      }
      ${actionButton("删除", "inbox-remove", { className: "mini", disabled, spokenName: `删除：${text}`, data })}
    </span>
  </div>`;
}

function append(): void {
  // As its file will have it: by that it is known when it comes back.
  const idea = joinLines(unsent());
  if (!idea) return;
  sent = panel.idea;
  awaited.push(idea);
  post({ type: "inboxAppend", text: idea });
}

/** Lines move: the text goes along, so that no other idea is meant. */
function once({ dataset }: HTMLElement, act: (idea: { line: number; text: string }) => void): void {
  const idea = { line: Number(dataset.line), text: dataset.text ?? "" };
  const isDone = panel.state?.inbox.find(({ line }) => line === idea.line)?.done === true;
  if (restAfterPress(ideaKey(idea.line, idea.text, isDone))) act(idea);
}

export function fillInbox(content: Element): void {
  const field = content.querySelector<HTMLInputElement>(".inbox-input");
  if (!field) return;
  if (awaited.length === 0 && sent) {
    panel.idea = unsent();
    sent = "";
    persist();
  }
  if (field.value !== panel.idea) field.value = panel.idea;
}

document.addEventListener("keydown", (event) => {
  if (event.key !== "Enter" || isForInputMethod(event) || !(event.target as Element).matches(".inbox-input")) return;
  event.preventDefault();
  append();
});

export const inbox: Feature = {
  actions: {
    "inbox-expand": () => {
      setFold(FOLD_KEY, true);
      redraw();
      document.querySelector<HTMLElement>(".inbox-input")?.focus();
    },
    "inbox-collapse": () => {
      setFold(FOLD_KEY, false);
      redraw();
    },
    "inbox-append": append,
    "inbox-inject": (button) => once(button, (idea) => post({ type: "inboxInject", ...idea })),
    "inbox-remove": (button) => once(button, (idea) => post({ type: "inboxRemove", ...idea })),
  },
  inputs: {
    "inbox-idea": ({ value }) => {
      panel.idea = value;
      persist();
    },
    "inbox-toggle": (box) => {
      const done = (box as HTMLInputElement).checked;
      once(box, (idea) => post({ type: "inboxToggle", ...idea, done }));
    },
  },
  messages: {
    notice: ({ level }) => {
      if (level !== "error") return;
      sent = "";
      awaited = [];
    },
  },
  stateCame({ inbox: items }) {
    if (items) awaited = awaited.filter((idea) => !items.some(({ text }) => text === idea));
  },
};
