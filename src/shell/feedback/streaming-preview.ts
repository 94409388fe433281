/**
 * Shows a model's text while it streams in. Only the pieces that arrived since the last frame are drawn; a collapsed
 * preview draws nothing and keeps everything.
 */
import { formatThousands } from "../../../core/text/number-format.ts";
import { countWords } from "../../../core/text/word-count.ts";
import { DeltaBuffer } from "../../panels/delta-buffer.ts";
import { frameScheduler } from "../../panels/schedulers.ts";
import type { PreviewBuffer } from "../../platform/interaction.ts";
import { button, element, leaveFocus } from "../elements.ts";
import { takeEdgeRoom } from "./edge-room.ts";

/**
 * Less than this from the end still counts as being at the end.
 */
const NEAR_BOTTOM_PX = 40;
/** Between the button that stands for the preview and what lies below it. */
const PILL_MARGIN_PX = 16;
/** Characters after which finished lines are set apart. */
const BLOCK_LENGTH = 2000;
/**
 * Gives each title an id of its own; with a shared one, aria-labelledby of a second preview would
 * find the first one's heading.
 */
let previews = 0;

/**
 * A piece goes into the kept texts and the word count at once. While the preview is visible it
 * also goes through the delta buffer to the page; while it is collapsed only the counts are
 * refreshed, and restoring writes the page anew from the kept texts.
 */
export class StreamingPreview implements PreviewBuffer {
  readonly #label: string;
  /**
   * Every piece in order of arrival, drawn or not. Both text() and restoring are built from it.
   */
  readonly #texts: string[] = [];
  readonly #deltas = new DeltaBuffer<"body">((_, text) => this.#draw(text), frameScheduler);
  readonly #startedAt = Date.now();
  readonly #clock: ReturnType<typeof setInterval>;
  /**
   * Added up piece by piece, so no update has to count the whole text again.
   */
  #words = 0;
  #visible = true;
  #waiting = true;
  #closed = false;
  /**
   * Set while a refresh of the counts is scheduled for a collapsed preview; many pieces within one
   * frame share it.
   */
  #cancelCounts: (() => void) | undefined;

  readonly #region = element("section", "ui-preview ui-preview--waiting");
  readonly #status = element("span", "ui-preview__status");
  readonly #statusText = element("span", "", "起笔中");
  readonly #count = element("span", "ui-preview__count");
  readonly #jump = button("回到最新 ↓", "ui-preview__jump", () => {
    this.#scrollToEnd();
    this.#body.focus({ preventScroll: true });
  });
  /**
   * Whoever works by key has the focus moved to the pill, since the button he pressed disappears.
   * After a press by mouse the focus is left alone.
   */
  readonly #hide = button("收起", "ui-preview__hide", () => this.#collapse(this.#hide.matches(":focus-visible")));
  readonly #body = element("pre", "ui-preview__body");
  /** The text behind the last block. */
  readonly #open = element("span");
  readonly #empty = element("div", "ui-preview__empty");
  readonly #hint = element("p", "ui-preview__hint", "正在准备第一段…");
  readonly #pill = button("", "ui-preview-pill", () => this.#restore());
  /**
   * Fields are set up in the order they are written, so this has to stay below the pill that it
   * observes.
   */
  readonly #giveRoomBack = takeEdgeRoom(this.#pill, "--pill-room", PILL_MARGIN_PX);

  /**
   * The region must be in the document before the body flag is set, because the flag is found by a
   * query over the document.
   */
  constructor(mount: HTMLElement, label: string) {
    this.#label = label;
    this.#build();
    mount.append(this.#region, this.#pill);
    this.#updateCounts();
    this.#syncBodyFlag();
    this.#clock = setInterval(() => this.#updateHint(), 1000);
  }

  /**
   * Pieces that come after close are still kept and counted, so text() returns them too, but
   * nothing is drawn.
   */
  append(text: string): void {
    if (!text) return;
    this.#texts.push(text);
    this.#words += countWords(text);
    if (this.#closed) return;
    if (this.#waiting && this.#words > 0) this.#markStarted();
    if (this.#visible) this.#deltas.add("body", text);
    else this.#cancelCounts ??= frameScheduler(() => this.#updateCounts());
  }

  text(): string {
    return this.#texts.join("");
  }

  /**
   * May be called repeatedly. The kept texts survive it, so text() still works afterwards. The
   * region is removed before the flag is set, or the query would find it and count it as open.
   */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#visible = false;
    clearInterval(this.#clock);
    this.#deltas.cancel();
    this.#cancelCounts?.();
    this.#region.remove();
    this.#pill.remove();
    this.#giveRoomBack();
    this.#syncBodyFlag();
  }

  /**
   * Drops the texts as well; text() then returns an empty string.
   */
  dispose(): void {
    this.close();
    this.#texts.length = 0;
  }

  #build(): void {
    const title = element("h2", "ui-preview__title", this.#label);
    title.id = `ui-preview-title-${++previews}`;
    title.title = this.#label;
    this.#region.setAttribute("aria-labelledby", title.id);

    const dot = element("span", "ui-preview__dot");
    dot.setAttribute("aria-hidden", "true");
    this.#status.setAttribute("role", "status");
    this.#status.setAttribute("aria-live", "polite");
    this.#status.append(dot, this.#statusText);
    this.#jump.setAttribute("aria-label", "回到最新生成内容");
    this.#jump.hidden = true;
    this.#hide.setAttribute("aria-label", "收起预览，生成在后台继续");
    this.#hide.title = "收起预览（生成继续）";
    const header = element("header", "ui-preview__head");
    header.append(title, this.#status, this.#count, this.#jump, this.#hide);

    this.#body.append(this.#open);
    this.#body.tabIndex = 0;
    this.#body.setAttribute("role", "region");
    this.#body.setAttribute("aria-label", "生成的正文");
    this.#body.setAttribute("aria-busy", "true");
    this.#body.addEventListener("scroll", () => {
      this.#jump.hidden = this.#nearBottom();
    });
    this.#body.addEventListener("keydown", (event) => {
      // The focus is inside the body that is about to be hidden, so it goes to the pill.
      if (event.key === "Escape") this.#collapse(true);
    });

    this.#empty.append(element("span", "ui-preview__mark"), element("p", "", "正在起笔…"), this.#hint);
    this.#region.append(header, this.#body, this.#empty);
    this.#pill.hidden = true;
    leaveFocus(this.#hide);
    leaveFocus(this.#pill);
  }

  /**
   * Whether to follow is measured before writing. At 30 px from the end, a piece that adds 60 px
   * would make it 90, and the view would stop following although the author had not scrolled.
   */
  #draw(text: string): void {
    const follow = this.#nearBottom();
    this.#write(text);
    if (follow) this.#scrollToEnd();
    else this.#jump.hidden = false;
    this.#updateCounts();
  }

  /**
   * With every piece the browser lays out the whole block that it joins. So finished lines go into blocks of their own,
   * and the end of a long text costs no more than its beginning.
   */
  #write(text: string): void {
    // The position after the last line break, or 0 without one. With 1950 characters open and a
    // break that ends at 60, 2010 reaches the limit: all up to the break becomes a block, and the
    // rest starts the open part anew. A long line without a break stays open until one comes.
    const lineEnd = text.lastIndexOf("\n") + 1;
    if (lineEnd > 0 && (this.#open.textContent ?? "").length + lineEnd >= BLOCK_LENGTH) {
      const block = element("div");
      block.append(...this.#open.childNodes, text.slice(0, lineEnd));
      this.#open.before(block);
      this.#open.append(text.slice(lineEnd));
    } else this.#open.append(text);
  }

  #markStarted(): void {
    this.#waiting = false;
    clearInterval(this.#clock);
    this.#region.classList.remove("ui-preview--waiting");
    this.#empty.hidden = true;
    this.#statusText.textContent = "生成中";
    this.#updateCounts();
  }

  #updateHint(): void {
    const seconds = Math.floor((Date.now() - this.#startedAt) / 1000);
    this.#hint.textContent = seconds < 2 ? "正在准备第一段…" : `已等待 ${seconds} 秒 · 首字可能稍慢`;
  }

  /**
   * Clears the scheduled refresh first, so that the next piece to a collapsed preview can schedule
   * another.
   */
  #updateCounts(): void {
    this.#cancelCounts = undefined;
    const count = this.#waiting ? "等待首字" : `${formatThousands(this.#words)} 字`;
    if (this.#count.textContent === count) return;
    const spoken = this.#waiting ? count : `已生成 ${count}`;
    this.#count.hidden = this.#waiting;
    this.#count.textContent = count;
    this.#count.setAttribute("aria-label", spoken);
    this.#pill.textContent = `${count} · 预览 · ${this.#label}`;
    // Whoever speaks to his device says what he reads.
    this.#pill.setAttribute("aria-label", `${this.#pill.textContent}，展开生成预览`);
    this.#pill.title = `${this.#label} · ${spoken}`;
  }

  #collapse(focusPill: boolean): void {
    if (!this.#visible) return;
    this.#visible = false;
    // What was not drawn yet is kept; coming back draws the whole text.
    this.#deltas.cancel();
    // The cancelled draw would have brought the counts up to date, so it is done here.
    this.#updateCounts();
    this.#region.hidden = true;
    this.#syncBodyFlag();
    this.#pill.hidden = false;
    // Comes after the pill is shown, since a hidden element can't take the focus.
    if (focusPill) this.#pill.focus();
  }

  #restore(): void {
    // Read before the pill is hidden, because hiding it may lose the focus.
    const hadFocus = document.activeElement === this.#pill;
    this.#visible = true;
    this.#pill.hidden = true;
    this.#region.hidden = false;
    this.#syncBodyFlag();
    // The open part is emptied and the old blocks are dropped first; otherwise the whole text
    // would be added behind what was drawn before.
    this.#open.textContent = "";
    this.#body.replaceChildren(this.#open);
    this.#write(this.text());
    this.#scrollToEnd();
    this.#updateCounts();
    if (hadFocus) this.#hide.focus();
  }

  #nearBottom(): boolean {
    const { scrollHeight, scrollTop, clientHeight } = this.#body;
    // With 1000 px of text, scrolled by 570 in a window of 400, 30 px remain below: near enough.
    return scrollHeight - scrollTop - clientHeight < NEAR_BOTTOM_PX;
  }

  #scrollToEnd(): void {
    this.#body.scrollTop = this.#body.scrollHeight;
    this.#jump.hidden = true;
  }

  /** Other surfaces make room while any preview is open. */
  #syncBodyFlag(): void {
    // Asks the document and not this preview's own state, since another one may still be open when
    // this one closes.
    document.body.classList.toggle("has-preview", document.querySelector(".ui-preview:not([hidden])") !== null);
  }
}
