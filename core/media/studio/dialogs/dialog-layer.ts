/** Shows one dialog at a time above the page. A dialog is a record that says what it shows and what its buttons do. */
import { html, type Markup, setMarkup } from "../../../text/markup.ts";
import { afterComposition } from "../../shared/composition.ts";
import { isForInputMethod } from "../../shared/input-method.ts";
import { redraw as putIn } from "../../shared/redraw.ts";
import { findSameControl } from "../../shared/same-control.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { closeMenu } from "../frame/menus.ts";
import { openOverlay } from "../frame/overlays.ts";
import { redraw, toast } from "../panel.ts";
import { forgetText, keepText, recallText } from "./kept-texts.ts";

interface DialogInput {
  lines: "one" | "many";
  maxLength: number;
  /** What the field begins with. */
  text?: string;
  /** Nothing can be sent while the text is blank. */
  required?: boolean;
  /** Where the author begins to type in a text that is there already. */
  caret?: "all" | "end";
}

export interface Dialog {
  title: string;
  hint?: string;
  input?: DialogInput;
  /** Typed text is kept under this key when the dialog closes without sending it. */
  keep?: string;
  /** What stands between the hint or the field and the buttons: rows, chips. It is drawn again after each of its actions. */
  draw?(): Markup;
  /** After the dialog was drawn: what `draw` has made gets its values. */
  drawn?(card: HTMLElement): void;
  /** Names the keys that send and close; so does every dialog with a field. */
  keyHint?: true;
  confirmLabel: string;
  cancelLabel?: string;
  danger?: { label: string; act(): void };
  submitDisabled?: boolean;
  /** False when the dialog has to stay; "keep" when the text may still be needed. */
  submit(text: string): false | "keep" | undefined;
  /** 取消 was pressed. */
  cancelled?(): void;
  /** Closed in any other way than by sending or 取消. */
  dismissed?(): void;
}

interface OpenDialog {
  dialog: Dialog;
  text: string;
  trigger: HTMLElement | undefined;
  leave(): void;
}

const layer = document.createElement("div");
layer.className = "modal-layer";
/** Belongs into the page's body once. */
export const dialogLayer: HTMLElement = layer;

let open: OpenDialog | undefined;
const waiting: (() => Dialog | undefined)[] = [];

export function openDialog(dialog: Dialog): void {
  // The button in a menu goes with the menu.
  const focused = document.activeElement as HTMLElement | null;
  const trigger =
    open?.trigger ?? (layer.contains(focused) || focused === document.body ? undefined : (focused ?? undefined));
  closeMenu();
  if (open) close();
  const initial = dialog.input?.text ?? "";
  layer.classList.add("open");
  document.body.classList.add("has-dialog");
  const text = dialog.keep ? recallText(dialog.keep, initial) : initial;
  open = { dialog, text, trigger, leave: openOverlay(dismiss, layer) };
  setMarkup(layer, drawDialog(dialog));
  const field = inputField();
  if (field) field.value = text;
  repaintDialog();
  focusFirst(field, dialog.input?.caret);
}

/** For what arrives by itself: it never takes the place of the dialog that the author works in. */
export function openWhenFree(make: () => Dialog | undefined): void {
  waiting.push(make);
  afterComposition(waiting, openNext);
}

function openNext(): void {
  while (!open && waiting.length > 0) {
    const dialog = waiting.shift()?.();
    if (dialog) openDialog(dialog);
  }
}

export function isOpen(dialog: Dialog | undefined): boolean {
  return dialog !== undefined && open?.dialog === dialog;
}

const inputField = () => layer.querySelector<HTMLInputElement | HTMLTextAreaElement>(".modal-input");

function drawDialog(dialog: Dialog): Markup {
  const { title, hint, input, cancelLabel = "取消", danger, confirmLabel } = dialog;
  return html`<div class="modal-overlay" data-action="modal-backdrop">
    <section class="modal-card" role="dialog" aria-modal="true" aria-labelledby="modal-title">
      <h2 class="modal-title" id="modal-title">${title}</h2>
      ${hint && html`<p class="modal-hint">${hint}</p>`}
      ${input && drawInput(input)}
      <div class="modal-extra"></div>
      <div class="modal-actions">
        ${(input || dialog.keyHint) && html`<span class="modal-key-hint">Ctrl+Enter 提交 · Esc 取消</span>`}
        ${actionButton(cancelLabel, "modal-cancel")}
        ${danger && actionButton(danger.label, "modal-danger", { className: "secondary danger" })}
        ${actionButton(confirmLabel, "modal-submit", { primary: true, title: "Ctrl+Enter 提交" })}
      </div>
    </section>
  </div>`;
}

function drawInput({ lines, maxLength }: DialogInput): Markup {
  return lines === "one"
    ? html`<input class="modal-input" type="text" maxlength="${maxLength}" placeholder="在这里输入…" aria-labelledby="modal-title" autocomplete="off">`
    : html`<textarea class="modal-input" maxlength="${maxLength}" placeholder="在这里输入…" aria-labelledby="modal-title" rows="6"></textarea>`;
}

/** Shows what the dialog's own part says by now. The field isn't touched. */
export function repaintDialog(): void {
  const extra = layer.querySelector(".modal-extra");
  const card = layer.querySelector<HTMLElement>(".modal-card");
  if (!open || !extra || !card) return;
  const { dialog } = open;
  putIn(extra, dialog.draw ? [dialog.draw()] : []);
  dialog.drawn?.(card);
  showSubmit();
}

function showSubmit(): void {
  const button = layer.querySelector<HTMLButtonElement>('[data-action="modal-submit"]');
  if (!button || !open) return;
  const { dialog, text } = open;
  button.disabled = dialog.submitDisabled === true || (dialog.input?.required === true && !text.trim());
}

function focusFirst(field: HTMLInputElement | HTMLTextAreaElement | null, caret: DialogInput["caret"]): void {
  const first = field ?? layer.querySelector<HTMLElement>(".modal-extra input") ?? submitButton();
  first?.focus();
  if (field && caret === "all") field.select();
  else if (field && caret === "end") field.setSelectionRange(field.value.length, field.value.length);
}

const submitButton = () => layer.querySelector<HTMLButtonElement>('[data-action="modal-submit"]');

/** The text that the author has typed; the dialog's own actions may change it. */
export function setDialogText(change: (text: string) => string): void {
  const field = inputField();
  if (!open || !field) return;
  open.text = change(open.text).slice(0, open.dialog.input?.maxLength);
  field.value = open.text;
  field.focus();
  showSubmit();
}

/** Takes the dialog off the screen and gives the focus back to where it came from, or to what stands there now. */
function close(): void {
  if (!open) return;
  const { trigger, leave } = open;
  open = undefined;
  leave();
  layer.replaceChildren();
  layer.classList.remove("open");
  document.body.classList.remove("has-dialog");
  if (!trigger) return;
  requestAnimationFrame(() => {
    if (open) return;
    const control = trigger.isConnected ? trigger : findSameControl(trigger, document);
    control?.focus({ preventScroll: true });
  });
}

/** What was typed has reached its place. */
export function closeDialog(): void {
  if (open?.dialog.keep) forgetText(open.dialog.keep);
  close();
  openNext();
}

function keepTyped(isSent = false, typed = open): void {
  if (!typed?.dialog.keep) return;
  const { keep, input } = typed.dialog;
  const initial = input?.text ?? "";
  // The field may begin empty the next time, though what was sent came to nothing.
  keepText(keep, isSent && typed.text === initial ? "" : initial, typed.text);
}

/** For a dialog that is being sent: brings its text back, should that come to nothing. */
export function keeperOfSent(): () => void {
  const sent = open;
  return () => {
    // He has opened it again already, and begun anew or not.
    if (sent?.dialog.keep && open?.dialog.keep === sent.dialog.keep) {
      if (open.text === (open.dialog.input?.text ?? "")) setDialogText(() => sent.text);
    } else keepTyped(true, sent);
  };
}

function dismiss(): void {
  const dialog = open?.dialog;
  keepTyped();
  close();
  dialog?.dismissed?.();
  openNext();
}

function cancel(): void {
  const dialog = open?.dialog;
  keepTyped();
  close();
  dialog?.cancelled?.();
  openNext();
}

function submit(): void {
  if (!open || submitButton()?.disabled) return;
  const { dialog } = open;
  const text = open.text.trim();
  const most = dialog.input?.maxLength ?? 0;
  // What the field began with may be longer than it lets him type: the host would cut off the end of it.
  if (text.length > most && most > 0) {
    toast(`最多 ${most} 字，现在有 ${text.length} 字：请先删短再提交。`, { level: "error" });
    return;
  }
  const result = dialog.submit(text);
  // The dialog may have opened another in its place.
  if (result === false || open?.dialog !== dialog) return;
  if (result === "keep") {
    keepTyped(true);
    close();
    openNext();
  } else closeDialog();
  redraw();
}

layer.addEventListener("input", ({ target }) => {
  if (!open || target !== inputField()) return;
  open.text = (target as HTMLInputElement).value;
  showSubmit();
});

layer.addEventListener("keydown", (event) => {
  if (event.key !== "Enter" || isForInputMethod(event)) return;
  // Enter alone sends a field of one line.
  if (!event.ctrlKey && !event.metaKey && !(event.target as Element).matches("input.modal-input")) return;
  event.preventDefault();
  submit();
});

export const dialogActions: Feature["actions"] = {
  "modal-submit": submit,
  "modal-cancel": cancel,
  "modal-danger": () => {
    const act = open?.dialog.danger?.act;
    close();
    act?.();
    openNext();
  },
  // A slip beside the card must not close it.
  "modal-backdrop": () => {},
};
