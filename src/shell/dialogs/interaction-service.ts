/** The one way in which the program asks the author something, or shows him that work is going on. */
import type { PanelOpener } from "../../panels/panel-bus.ts";
import type {
  ConfirmOptions,
  DiffChoice,
  DiffConfirmRequest,
  InputOptions,
  InteractionService,
  PickOptions,
  PreviewBuffer,
  ProgressOptions,
  ProgressReporter,
} from "../../platform/interaction.ts";
import { ProgressCard } from "../feedback/progress-card.ts";
import { StreamingPreview } from "../feedback/streaming-preview.ts";
import { onFirstUse } from "../first-use.ts";
import { copyToClipboard } from "./clipboard.ts";
import { SerialQueue } from "./serial-queue.ts";
import { showActionSheet, showCheckSheet, showInputDialog } from "./sheets.ts";

interface InteractionOptions {
  /** Holds every sheet, card, preview and toast. */
  mount: HTMLElement;
  bridge: Pick<PanelOpener, "openPanel" | "notify">;
  /** Too many questions were waiting, and one was dropped. */
  onOverflow?: () => void;
  /** Awaited before anything is asked. */
  onInteract?: () => Promise<void>;
  /** Awaited before a comparison opens, and after it was decided. */
  onDiffOpen?: (request: DiffConfirmRequest) => Promise<void>;
  onDiffSettled?: (request: DiffConfirmRequest, choice: DiffChoice) => Promise<void>;
}

const MAX_QUESTIONS = 3;

export function createInteractionService(options: InteractionOptions): InteractionService {
  const { mount, onInteract } = options;
  const queue = new SerialQueue(MAX_QUESTIONS, options.onOverflow);
  const cards = new ProgressCard(mount);
  const diffConfirmer = onFirstUse(async () =>
    (await import("../diff/diff-confirm.ts")).createDiffConfirmer(options.bridge),
  );
  /** Before a text is there that has to be compared: by then the network may be gone. */
  const fetchComparison = onFirstUse(async () => {
    const [{ loadPanelAssets }] = await Promise.all([import("../../panels/panel-assets.ts"), diffConfirmer()]);
    return loadPanelAssets("diff");
  });
  let openDiffs = 0;

  const inTurn = <Answer>(ask: () => Promise<Answer>) =>
    queue.run(async () => {
      await onInteract?.();
      return ask();
    });

  const choose = async <Label extends string>(
    message: string,
    items: readonly Label[],
    { level, dismissal }: ConfirmOptions & PickOptions<Label>,
  ): Promise<Label | undefined> => {
    if (!items.length) return undefined;
    const answer = await inTurn(() => showActionSheet(mount, { message, items, level }));
    if (answer === "dismissed") return dismissal;
    return answer === undefined ? undefined : items[answer];
  };

  return {
    confirm: (message, choices, options = {}) => choose(message, choices, options),

    pick: (items, title = "请选择", options = {}) => choose(title, items, options),

    async pickMany(items, title) {
      if (!items.length) return [];
      const indexes = await inTurn(() => showCheckSheet(mount, items, title));
      return indexes && items.filter((_, index) => indexes.includes(index));
    },

    input: (prompt, value, placeHolder, inputOptions: InputOptions = {}) =>
      inTurn(() => showInputDialog(mount, { prompt, value, placeHolder, ...inputOptions })),

    async withProgress<Result>(
      { title, cancellable }: ProgressOptions,
      task: (progress: ProgressReporter, signal: AbortSignal) => Promise<Result>,
    ) {
      const controller = new AbortController();
      const card = cards.show(title, cancellable ? () => controller.abort() : undefined);
      try {
        return await task({ report: (message) => card.setMessage(message) }, controller.signal);
      } finally {
        card.close();
      }
    },

    async diffConfirm(request) {
      await onInteract?.();
      await options.onDiffOpen?.(request);
      openDiffs++;
      mount.classList.add("diff-open");
      try {
        const confirmDiff = await diffConfirmer();
        const choice = await confirmDiff(request);
        await options.onDiffSettled?.(request, choice);
        return choice;
      } finally {
        openDiffs--;
        mount.classList.toggle("diff-open", openDiffs > 0);
      }
    },

    createPreview(label): PreviewBuffer {
      fetchComparison().catch(() => {});
      return new StreamingPreview(mount, label);
    },

    copyText: copyToClipboard,
  };
}
