/**
 * The pattern library as six files to read and edit. The cards are drawn once and changed in place: what has been typed
 * stays until it is saved or the author gives it up, whatever happens to the other files.
 */
import type { ParadigmFile, ParadigmMessage, ParadigmRequest } from "../../market/paradigm/paradigm-protocol.ts";
import { normalizeNewlines } from "../../text/lines.ts";
import { html, setMarkup } from "../../text/markup.ts";
import { isComposing } from "../shared/composition.ts";
import { confirmButton } from "../shared/confirm-button.ts";
import { onHostMessage, openPageChannel } from "../shared/page-channel.ts";
import { find, page } from "../shared/page-elements.ts";

/**
 * The box holds what the author sees and `stored` what the host last sent. Unsaved typing is
 * nothing but a difference between the two, so no separate flag has to be kept in step.
 */
interface Card {
  element: HTMLDetailsElement;
  box: HTMLTextAreaElement;
  /** As the file was when it last came. */
  stored: string;
}

const channel = openPageChannel();
const post = (request: ParadigmRequest) => channel.postMessage(request);
const cards = new Map<string, Card>();

setMarkup(
  page,
  html`
    <header class="p-head">
      <div class="p-names"><h1>范式库</h1><p class="p-total"></p></div>
      <button type="button" class="p-close secondary" title="关闭" aria-label="关闭">✕</button>
    </header>
    <main class="p-body">
      <p class="p-note">范式库在选题开发与开发包生成时参考，跨书累积、越拆越厚。文件位置：<span class="p-dir"></span></p>
      <div class="p-tools"><button type="button" class="primary" data-action="rebuild">从已有拆书报告重建</button></div>
      <p class="p-notice" role="status" hidden></p>
      <div class="p-files"></div>
    </main>`,
);

const isUnsaved = ({ box, stored }: Card) => box.value !== stored;
/**
 * The last function looks through the cards at the moment it is called, so it sees typing done
 * after the button was set up.
 */
const close = confirmButton(
  find(".p-close"),
  "有修改还没保存，再点一次就关闭",
  () => post({ type: "close" }),
  () => [...cards.values()].some(isUnsaved),
);

function showFiles(files: readonly ParadigmFile[], dir: string): void {
  const total = files.reduce((sum, { count = 0 }) => sum + count, 0);
  find(".p-total").textContent = `拆书沉淀 · 共 ${total} 条 · 不注入正文`;
  find(".p-dir").textContent = dir;
  const list = find(".p-files");
  // The map has to be emptied together with the list. A card left in it would count as known in
  // the next snapshot, and its element would not be appended again.
  if (files.length === 0) {
    cards.clear();
    setMarkup(list, html`<p class="p-note">还没有条目：拆一本书后保存报告，或点上面的「从已有拆书报告重建」。</p>`);
    return;
  }
  // With no cards yet, the list may still hold the note about an empty library, which must go
  // before the first card is appended.
  if (cards.size === 0) list.replaceChildren();
  for (const file of files) {
    const known = cards.get(file.id);
    const card = known ?? drawCard(file, list);
    // A textarea reports its line breaks as plain \n, so the file's text is brought to one form
    // before the two are compared. Otherwise an untouched box could count as changed.
    const text = normalizeNewlines(file.text);
    // This must be worked out before `stored` is replaced. With stored "a" and box "b", an
    // incoming "c" leaves "b" standing and still unsaved, while an incoming "b" means the save has
    // landed and the card folds. A new card has "" on both sides, so it is filled.
    const isKept = isUnsaved(card) && card.box.value !== text;
    card.stored = text;
    if (!isKept) {
      if (card.box.value !== text) card.box.value = text;
      card.element.open = false;
    }
    const { count = 0, crossBook = 0 } = file;
    // The counts are refreshed for a kept card too, since they describe the file and not the box.
    setMarkup(card.element.querySelector(".p-meta") as Element, html`${count} 条 · 跨书 ${crossBook}`);
  }
}

function drawCard({ id, title }: ParadigmFile, list: HTMLElement): Card {
  const holder = document.createElement("div");
  setMarkup(
    holder,
    html`<details class="p-card">
      <summary><span class="p-title">${title}</span><span class="p-meta"></span></summary>
      <textarea rows="10" spellcheck="false" aria-label="${title}"></textarea>
      <div class="p-actions">
        <button type="button" class="primary" data-action="save" data-id="${id}">保存</button>
        <button type="button" class="secondary" data-action="clear" data-id="${id}">清空本类</button>
      </div>
    </details>`,
  );
  const element = holder.firstElementChild as HTMLDetailsElement;
  const box = element.querySelector("textarea") as HTMLTextAreaElement;
  const card: Card = { element, box, stored: "" };
  const clear = element.querySelector('[data-action="clear"]') as HTMLButtonElement;
  // The click listener on the page has no branch for "clear", so the request goes out from this
  // callback alone. Making `stored` equal to the box lets the host's next snapshot replace the
  // text instead of being held off as unsaved typing.
  confirmButton(clear, "清空这一类的全部条目？此操作不可撤销。", () => {
    // What stands in the box is given up with the file.
    card.stored = box.value;
    rest(clear);
    post({ type: "clear", id });
  });
  cards.set(id, card);
  list.append(element);
  return card;
}

/** Until the host has answered. */
function rest(button: HTMLButtonElement): void {
  button.disabled = true;
}

onHostMessage<ParadigmMessage>((message) => {
  switch (message.type) {
    case "snapshot":
      showFiles(Array.isArray(message.files) ? message.files : [], message.dir ?? "");
      break;
    case "notice": {
      const notice = find(".p-notice");
      notice.textContent = typeof message.message === "string" ? message.message : "";
      notice.hidden = notice.textContent === "";
      break;
    }
    // An unknown message leaves here, before the buttons are woken, because it answers no request.
    default:
      return;
  }
  // A snapshot or a notice wakes every resting button, whichever request it answers.
  for (const button of page.querySelectorAll<HTMLButtonElement>("button:disabled")) button.disabled = false;
});

page.addEventListener("click", ({ target }) => {
  const button = (target as Element).closest<HTMLButtonElement>("[data-action]");
  const { action, id = "" } = button?.dataset ?? {};
  if (!button || button.disabled) return;
  if (action === "rebuild") {
    rest(button);
    post({ type: "rebuild" });
  }
  const card = cards.get(id);
  if (action === "save" && card) {
    rest(button);
    // `stored` stays as it is until a snapshot comes, so after a save that failed the card still
    // counts as unsaved.
    post({ type: "save", id, text: card.box.value });
  }
});

// Escape takes the same way as the close button, question included. During text composition the
// key belongs to the input method.
document.addEventListener("keydown", ({ key }) => {
  if (key === "Escape" && !isComposing()) close.press();
});

// Sent last, so that the message listener is in place when the answer comes.
post({ type: "ready" });
