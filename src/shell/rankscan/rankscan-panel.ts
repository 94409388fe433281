/**
 * The host's side of the ranking-scan panel. Pages come and go, as whenever the author looks elsewhere; what they show stays
 * here, and each new one gets it back.
 */

import { createPanelRecord } from "../../../core/market/desk/panel-record.ts";
import { readRankscanRequest } from "../../../core/market/desk/panel-requests.ts";
import type {
  RankscanMessage,
  RankscanPanel,
  RankscanPanelHandlers,
  RankscanPanelOpener,
  RankscanPanelOptions,
  RankscanRequest,
} from "../../../core/market/desk/rankscan-protocol.ts";
import { type ResearchPhase, researchReplay } from "../../../core/market/desk/research-protocol.ts";
import { stitchReplay } from "../../../core/market/desk/stitch-protocol.ts";
import { DeltaBuffer } from "../../panels/delta-buffer.ts";
import type { PanelChannel, PanelOpener } from "../../panels/panel-bus.ts";

interface RankscanPanelDeps {
  bus: PanelOpener;
  /** Lays the pattern library over the panel. */
  openParadigm(): void;
}

class RankscanPanelController {
  /** What the steps work with. */
  readonly panel: RankscanPanel;

  readonly #deps: RankscanPanelDeps;
  readonly #options: RankscanPanelOptions;
  readonly #handlers: RankscanPanelHandlers;
  readonly #deltas: DeltaBuffer<ResearchPhase>;
  #channel: PanelChannel;
  #closed = false;

  constructor(deps: RankscanPanelDeps, options: RankscanPanelOptions, handlers: RankscanPanelHandlers) {
    this.#deps = deps;
    this.#options = options;
    this.#handlers = handlers;
    this.#deltas = new DeltaBuffer(
      (phase, text) => this.#post({ type: "delta", phase, text }),
      deps.bus.deltaScheduler,
    );
    this.panel = createPanelRecord({
      post: (message) => {
        this.#deltas.flush();
        this.#post(message);
      },
      stream: (phase, text) => this.#deltas.add(phase, text),
      show: () => {
        if (!this.#closed) this.#channel = this.#openChannel();
      },
      dispose: () => this.#close(),
    });
    this.#channel = this.#openChannel();
  }

  #openChannel(): PanelChannel {
    return this.#deps.bus.openPanel("rankscan", (message) => this.handle(message));
  }

  /** One message of the page. */
  async handle(message: unknown): Promise<void> {
    if (this.#closed) return;
    const { research, stitch } = this.panel;
    const read = readRankscanRequest(message, { research, stitch, mode: this.#options.mode });
    if (read?.request?.type === "ready") {
      this.#pushSnapshot();
      return;
    }
    if (read?.refusal) this.panel.setStitchNotice(read.refusal, true);
    if (read?.request) await this.#serve(read.request);
    // Whatever came of it, the page's buttons can be used again.
    const { used, cap } = this.panel.research.budget;
    this.panel.setStitchBudget(used, cap);
  }

  async #serve(request: RankscanRequest): Promise<void> {
    switch (request.type) {
      case "ready":
        return;
      case "paradigm-open":
        this.#deps.openParadigm();
        return;
      case "close":
        await this.#handlers.onRequestClose();
        return;
      case "stitch-back":
        this.panel.setSelectedEngine(-1);
        this.panel.setStitchNotice("");
        return;
      default:
        await this.#handlers.onTask(request);
    }
  }

  /** Everything so far, for a page that has just started. */
  #pushSnapshot(): void {
    if (!this.#deps.bus.visible("rankscan")) return;
    this.#deltas.flush();
    const { research, stitch } = this.panel;
    this.#post({ type: "init", ...this.#options });
    for (const message of [...researchReplay(research), ...stitchReplay(stitch)]) this.#post(message);
  }

  /** Messages go by the panel's name: after closing they would reach the next one. */
  #post(message: RankscanMessage): void {
    if (!this.#closed) this.#channel.post(message);
  }

  #close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#deltas.cancel();
    this.#handlers.onClose();
    this.#channel.close();
  }
}

export function createRankscanPanelFactory(deps: RankscanPanelDeps): RankscanPanelOpener {
  let current: RankscanPanel | undefined;
  return (options, handlers) => {
    current?.dispose();
    current = new RankscanPanelController(deps, options, handlers).panel;
    return current;
  };
}
