/** The host's side of the candidates panel: holds what each candidate has become and hands on the author's choice. */
import type {
  CandidateChoice,
  CandidatePanel,
  CandidateStatus,
  CandidatesMessage,
  CandidatesRequest,
} from "../../../core/ai/candidates/candidates-protocol.ts";
import type { CandidatePanelFactory } from "../../../core/ai/host-registry.ts";
import type { TextDiff } from "../../../core/text/diff/diff-types.ts";
import { describeRewriteNotes, rewriteNotes } from "../../../core/text/diff/rewrite-notes.ts";
import { diffText } from "../../../core/text/diff/text-diff.ts";
import { failureClause } from "../../../core/text/failure-text.ts";
import { DeltaBuffer } from "../../panels/delta-buffer.ts";
import type { PanelChannel, PanelOpener } from "../../panels/panel-bus.ts";
import { forThisBuild } from "../../platform/native-build.ts";

interface CandidateSlot {
  status: CandidateStatus;
  text: string;
  truncated: boolean;
  /** Why it failed, or why it is still the version before. */
  message?: string;
  /** What the text changed beside the wording. */
  notes?: string[];
  diff?: TextDiff;
  /** While another version streams in: the one before. */
  last?: CandidateSlot | undefined;
}

interface PendingChoice {
  answer(choice: CandidateChoice): void;
  rerun(which: number | "all"): void;
}

type PanelRequest = Parameters<CandidatePanelFactory>[0];

const emptySlot = (status: CandidateStatus): CandidateSlot => ({ status, text: "", truncated: false });

class CandidatesPanelController implements CandidatePanel {
  readonly #bus: PanelOpener;
  readonly #request: PanelRequest;
  readonly #channel: PanelChannel;
  readonly #deltas: DeltaBuffer<number>;
  readonly #slots: CandidateSlot[];
  readonly #onClosed: () => void;
  #choice: PendingChoice | undefined;
  #closed = false;

  constructor(bus: PanelOpener, request: PanelRequest, onClosed: () => void) {
    this.#bus = bus;
    this.#request = request;
    this.#onClosed = onClosed;
    this.#slots = Array.from({ length: request.count }, () => emptySlot("pending"));
    this.#channel = bus.openPanel("candidates", (message) => this.handle(message));
    this.#deltas = new DeltaBuffer<number>(
      (index, text) => this.#post({ type: "delta", index, text }),
      bus.deltaScheduler,
    );
  }

  startCandidate(index: number): void {
    const slot = this.#slots[index];
    const last = slot?.status === "streaming" ? slot.last : slot;
    this.#change(index, { ...emptySlot("streaming"), last });
  }

  appendDelta(index: number, text: string): void {
    const slot = this.#slots[index];
    if (slot?.status !== "streaming") return;
    slot.text += text;
    this.#deltas.add(index, text);
  }

  finishCandidate(index: number, text: string, truncated: boolean): void {
    const { original, guard } = this.#request;
    const notes = guard ? describeRewriteNotes(rewriteNotes(original, text, guard)) : [];
    this.#change(index, {
      status: "done",
      text,
      truncated,
      diff: diffText(original, text),
      ...(notes.length > 0 && { notes }),
    });
  }

  /** The last whole version is back. Without one, what had arrived stays to be read: it is paid for. */
  failCandidate(index: number, message: string): void {
    const { text = "", last } = this.#slots[index] ?? {};
    if (last?.status === "done") {
      const why = `候选 ${index + 1} 没能重写：${failureClause(message)}。上一版还在。`;
      this.#change(index, { ...last, message: why });
    } else this.#change(index, { ...emptySlot("error"), text: text || (last?.text ?? ""), message });
  }

  waitForChoice(rerun: PendingChoice["rerun"]): Promise<CandidateChoice> {
    this.#settle({ action: "cancel" });
    if (this.#closed) return Promise.resolve({ action: "cancel" });
    return new Promise((answer) => {
      this.#choice = { answer, rerun };
      this.#pushSnapshot();
    });
  }

  dispose(): void {
    this.close();
  }

  /** Whoever still waits for a choice gets "cancel". */
  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#deltas.cancel();
    this.#channel.close();
    this.#onClosed();
    this.#settle({ action: "cancel" });
  }

  /** One message of the page; whatever doesn't fit the moment is ignored. */
  handle(message: unknown): void {
    const { type, index } = (message ?? {}) as { type?: CandidatesRequest["type"]; index?: unknown };
    const slot = typeof index === "number" ? this.#slots[index] : undefined;
    switch (type) {
      case "ready":
        this.#pushSnapshot();
        break;
      case "adopt":
        if (!this.#choice || slot?.status !== "done") break;
        this.#settle({ action: "adopt", index: index as number, text: slot.text, truncated: slot.truncated });
        this.close();
        break;
      case "reroll":
        if (slot?.status === "done" || slot?.status === "error") this.#choice?.rerun(index as number);
        break;
      case "rerollAll":
        this.#choice?.rerun("all");
        break;
      case "native":
        if (slot?.status === "done") this.#bus.notify?.info(forThisBuild("手机版候选对比已内嵌字词级高亮。"));
        break;
      case "close":
        this.close();
    }
  }

  #settle(choice: CandidateChoice): void {
    const pending = this.#choice;
    this.#choice = undefined;
    pending?.answer(choice);
  }

  #change(index: number, slot: CandidateSlot): void {
    if (this.#closed || !this.#slots[index]) return;
    this.#slots[index] = slot;
    // Streamed text must not arrive after the status that ends its stream.
    this.#deltas.flush();
    this.#postSlot(index, slot);
  }

  #postSlot(index: number, { status, text, truncated, message, notes, diff }: CandidateSlot): void {
    if (status === "pending") return;
    this.#post({
      type: "status",
      index,
      status,
      truncated,
      message,
      notes,
      ...(status !== "done" && { snapshot: text }),
    });
    if (diff) this.#post({ type: "diff", index, ...diff });
  }

  /** Everything so far, for a page that has just started. */
  #pushSnapshot(): void {
    if (!this.#bus.visible("candidates")) return;
    this.#deltas.flush();
    const { label, original, count } = this.#request;
    this.#post({ type: "init", label, original, count });
    for (const [index, slot] of this.#slots.entries()) this.#postSlot(index, slot);
  }

  #post(message: CandidatesMessage): void {
    this.#channel.post(message);
  }
}

/** Only one candidates panel is open at a time: a new one takes the place of one that still waits. */
export function createCandidatesPanelFactory(bus: PanelOpener): CandidatePanelFactory {
  let current: CandidatesPanelController | undefined;
  return (request) => {
    if (current) {
      current.close();
      bus.notify?.warn("上一个候选面板已按「取消」处理。");
    }
    // A closed panel is let go at once: it holds every candidate's text and comparison.
    current = new CandidatesPanelController(bus, request, () => {
      current = undefined;
    });
    return current;
  };
}
