/** The questions that the program can ask, each drawn on the sheet frame. Every one of them is answered once. */
import { isForInputMethod } from "../../../core/media/shared/input-method.ts";
import type { InputOptions, NoticeLevel } from "../../platform/interaction.ts";
import { button, element } from "../elements.ts";
import { type CloseReason, openSheet } from "./sheet-frame.ts";

const CANCEL = "取消";
/**
 * In UTF-16 units: a label of 12 still counts as short, one of 13 gets the long class.
 */
const LONG_ACTION_LABEL = 12;
/**
 * Looks at the beginning of a label: "删除本章" matches, "确认删除" doesn't.
 */
const DESTRUCTIVE_LABEL_RE = /^(?:删除|清空|覆盖|丢弃|解散)/;

/** Draws a question; `answer` closes it. Backing out answers `dismissal`, a change of view nothing. */
function ask<Answer>(
  mount: HTMLElement,
  { label, look, dismissal }: { label: string; look: "sheet" | "dialog"; dismissal?: Answer },
  draw: (body: HTMLElement, answer: (value?: Answer) => void) => void,
): Promise<Answer | undefined> {
  return new Promise((resolve) => {
    // `sheet` is assigned further down, so nothing may answer before `openSheet` has returned.
    const answer = (value?: Answer) => {
      // Closing comes first, so the frame is out of the page before the asker goes on and perhaps
      // opens the next one. A second answer does no harm: the frame's `close` returns early and a
      // promise settles once.
      sheet.close();
      resolve(value);
    };
    // Without a `dismissal` both reasons answer undefined, and the asker can't tell them apart.
    const close = (reason: CloseReason) => answer(reason === "author" ? dismissal : undefined);
    const sheet = openSheet(mount, close, { label, classes: { dialog: `ui-${look}` } });
    draw(sheet.body, answer);
  });
}

interface ActionSheet {
  message: string;
  items: readonly string[];
  level?: NoticeLevel | undefined;
}

/** Answers the index of the chosen item. An item "取消" is the button below the others, not one of them. */
export function showActionSheet(mount: HTMLElement, { message, items, level }: ActionSheet) {
  // Keeps three outcomes apart: a number is a choice, this word a backing out, undefined a change
  // of view.
  const dismissal = "dismissed" as const;
  return ask<number | typeof dismissal>(mount, { label: message, look: "sheet", dismissal }, (body, answer) => {
    // Skipped items keep their place in the count. With ["重写", "取消", "保留"] the button below
    // answers 1 and "保留" still answers 2, while Escape answers "dismissed".
    const cancelIndex = items.findIndex(isCancel);
    body.append(messageLine(message, level));
    const list = element("div", "ui-sheet__actions");
    items.forEach((item, index) => {
      if (isCancel(item)) return;
      const action = button(item, "ui-sheet__action", () => answer(index));
      action.classList.toggle("ui-sheet__action--long", item.length > LONG_ACTION_LABEL);
      action.classList.toggle("ui-sheet__action--danger", DESTRUCTIVE_LABEL_RE.test(item));
      list.append(action);
    });
    if (list.childElementCount) body.append(list);
    body.append(button(CANCEL, "ui-sheet__cancel", () => answer(cancelIndex < 0 ? dismissal : cancelIndex)));
  });
}

function isCancel(label: string): boolean {
  return label.trim() === CANCEL;
}

/** Answers the indexes of the ticked items, in list order. */
export function showCheckSheet(mount: HTMLElement, items: readonly string[], title?: string) {
  // An empty title falls back to "选择" as the label and draws no message line.
  return ask<number[]>(mount, { label: title || "选择", look: "sheet" }, (body, answer) => {
    if (title) body.append(messageLine(title));
    const list = element("div", "ui-sheet__actions");
    const boxes = items.map((item) => {
      const row = element("label", "ui-sheet__check");
      const box = element("input", "");
      box.type = "checkbox";
      row.append(box, element("span", "", item));
      list.append(row);
      return box;
    });
    // Read when the author confirms. Ticks on the first and third item give [0, 2]; no ticks give
    // [], which differs from the undefined of a cancel.
    const ticked = () => boxes.flatMap((box, index) => (box.checked ? [index] : []));
    body.append(
      list,
      footer(() => answer(ticked()), answer),
    );
  });
}

interface InputDialog extends InputOptions {
  prompt: string;
  value?: string | undefined;
  placeHolder?: string | undefined;
}

/**
 * Answers the text as it stands, untrimmed and possibly empty; undefined means that nothing was
 * confirmed.
 */
export function showInputDialog(mount: HTMLElement, options: InputDialog) {
  const { prompt, value = "", placeHolder = "", secret = false, link } = options;
  return ask<string>(mount, { label: prompt, look: "dialog" }, (body, answer) => {
    body.append(messageLine(prompt));
    // The link runs its own handler and doesn't answer the question by itself.
    if (link) body.append(button(link.label, "ui-dialog__link", link.onClick));
    const field = element("input", "ui-dialog__field");
    field.type = secret ? "password" : "text";
    field.value = value;
    field.placeholder = placeHolder;
    field.setAttribute("aria-label", prompt);
    field.autocapitalize = "off";
    field.autocomplete = "off";
    field.setAttribute("autocorrect", "off");
    field.spellcheck = false;
    field.addEventListener("keydown", (event) => {
      // While an input method composes, Enter may just confirm its letters; taking that for an
      // answer would send a half-typed text.
      if (event.key !== "Enter" || isForInputMethod(event)) return;
      event.preventDefault();
      answer(field.value);
    });
    if (secret) {
      const row = element("div", "ui-dialog__secret");
      const toggle = button("显示", "ui-dialog__reveal", () => {
        // The state is read from the field's own type, so label and field can't drift apart. What
        // was typed stays.
        const masked = field.type === "password";
        field.type = masked ? "text" : "password";
        toggle.textContent = masked ? "隐藏" : "显示";
      });
      row.append(field, toggle);
      body.append(row);
    } else body.append(field);
    body.append(footer(() => answer(field.value), answer));
    // Has to follow the appending, since an element outside the page takes no focus. It moves the
    // focus on from the dialog, where `openSheet` had put it.
    field.focus();
    // What is proposed is mostly replaced whole.
    field.select();
  });
}

interface TextAreaDialog {
  prompt: string;
  value?: string;
  placeHolder?: string;
  rows?: number;
}

/**
 * Enter makes a new line here, so the answer comes from the footer's button.
 */
export function showTextAreaDialog(mount: HTMLElement, options: TextAreaDialog) {
  const { prompt, value = "", placeHolder = "", rows = 6 } = options;
  return ask<string>(mount, { label: prompt, look: "dialog" }, (body, answer) => {
    const field = element("textarea", "ui-dialog__field");
    field.value = value;
    field.placeholder = placeHolder;
    field.rows = rows;
    field.setAttribute("aria-label", prompt);
    body.append(
      messageLine(prompt),
      field,
      footer(() => answer(field.value), answer),
    );
    field.focus();
    // Puts the cursor behind the text. Should the field have shortened line breaks, a position
    // beyond its end is clamped to the end.
    field.setSelectionRange(value.length, value.length);
  });
}

function messageLine(text: string, level: NoticeLevel = "info"): HTMLElement {
  const line = element("p", "ui-sheet__message", text);
  if (level !== "info") line.classList.add(`ui-sheet__message--${level}`);
  return line;
}

/**
 * Callers pass `answer` itself as `cancel`. The arrow around it lets no argument through, so the
 * cancel button answers undefined.
 */
function footer(confirm: () => void, cancel: () => void): HTMLElement {
  const row = element("div", "ui-sheet__footer");
  row.append(
    button("确定", "ui-sheet__confirm", confirm),
    button(CANCEL, "ui-sheet__dismiss", () => cancel()),
  );
  return row;
}
