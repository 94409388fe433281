/** One card for all running tasks: it shows the newest, and the older ones come back as the newer end. */
import { button, element, leaveFocus } from "../elements.ts";
import { takeEdgeRoom } from "./edge-room.ts";

/**
 * The record itself is what its handle holds and searches for, so two tasks with the same title
 * stay apart.
 */
interface ProgressRecord {
  title: string;
  message: string;
  onCancel?: (() => void) | undefined;
  cancelling: boolean;
}

interface ProgressHandle {
  setMessage(text: string): void;
  close(): void;
}

interface CardElements {
  card: HTMLElement;
  title: HTMLElement;
  message: HTMLElement;
  cancel: HTMLButtonElement;
}

/** Between the card and the window's edge. */
const MARGIN_PX = 14;

export class ProgressCard {
  readonly #mount: HTMLElement;
  /**
   * Oldest first. The last one is on the card; closing it brings back the one before.
   */
  readonly #records: ProgressRecord[] = [];
  /**
   * Built when the first task comes, then kept and merely hidden between tasks, so the edge room
   * is taken once and not given back.
   */
  #elements: CardElements | undefined;

  constructor(mount: HTMLElement) {
    this.#mount = mount;
  }

  /**
   * The handle changes its own record and draws again. A message for an older task is stored
   * without showing, and appears when the newer ones have closed.
   */
  show(title: string, onCancel?: () => void): ProgressHandle {
    const record: ProgressRecord = { title, message: "", onCancel, cancelling: false };
    this.#records.push(record);
    this.#draw();
    return {
      setMessage: (text) => {
        record.message = text;
        this.#draw();
      },
      close: () => {
        const index = this.#records.indexOf(record);
        // A second close finds nothing. Without this check splice(-1, 1) would take out the newest
        // record, which belongs to another task.
        if (index < 0) return;
        this.#records.splice(index, 1);
        this.#draw();
      },
    };
  }

  #draw(): void {
    const top = this.#records.at(-1);
    document.body.classList.toggle("has-progress", top !== undefined);
    document.body.classList.toggle("has-progress-cancel", top?.onCancel !== undefined);
    // With no task and no card yet there is nothing to hide, so none is built.
    if (!top && !this.#elements) return;
    this.#elements ??= this.#build();
    const { card, title, message, cancel } = this.#elements;
    card.hidden = !top;
    if (!top) return;
    setText(title, top.title);
    setText(message, top.message);
    cancel.hidden = !top.onCancel;
    cancel.disabled = top.cancelling;
    setText(cancel, top.cancelling ? "正在取消…" : "取消");
  }

  #build(): CardElements {
    const card = element("section", "ui-progress");
    card.setAttribute("role", "status");
    card.setAttribute("aria-live", "polite");
    const title = element("p", "ui-progress__title");
    const bar = element("div", "ui-progress__bar");
    bar.setAttribute("aria-hidden", "true");
    const message = element("p", "ui-progress__message");
    // One button serves whichever task is on top, so the record is looked up at the press and not
    // when the button is made.
    const cancel = button("取消", "ui-progress__cancel", () => {
      const top = this.#records.at(-1);
      if (!top?.onCancel) return;
      top.cancelling = true;
      // Drawn before the callback runs, so the button is already disabled then. The record stays
      // on the card until its owner calls close.
      this.#draw();
      top.onCancel();
    });
    cancel.setAttribute("aria-label", "取消当前任务");
    card.append(title, bar, message, cancel);
    leaveFocus(cancel);
    this.#mount.append(card);
    // A long title takes more lines.
    takeEdgeRoom(card, "--card-room", MARGIN_PX);
    return { card, title, message, cancel };
  }
}

/** A live region is read out again whenever its text is set, changed or not. */
function setText(target: HTMLElement, text: string): void {
  if (target.textContent !== text) target.textContent = text;
}
