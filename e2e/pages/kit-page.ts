/**
 * Put into the application's page by a test: its dialogs, notices and panels, without a feature that uses them. The
 * layers stand where the application has its own.
 */
import { createPanels } from "../../src/panels/panels.ts";
import { createBrainstormPanelFactory } from "../../src/shell/brainstorm/brainstorm-panel.ts";
import { createCandidatesPanelFactory } from "../../src/shell/candidates/candidates-panel.ts";
import { createInteractionService } from "../../src/shell/dialogs/interaction-service.ts";
import { showTextAreaDialog } from "../../src/shell/dialogs/sheets.ts";
import { ToastStack } from "../../src/shell/feedback/toast-stack.ts";
import { createParadigmPanelFactory } from "../../src/shell/paradigm/paradigm-panel.ts";
import { MemoryFileStore } from "../../testing/memory-file-store.ts";

const mount = document.createElement("div");
document.body.append(mount);
const toasts = new ToastStack(mount);
const { bus } = createPanels({
  overlayMount: document.querySelector(".app-overlay-host") ?? document.body,
  notify: toasts,
  storage: localStorage,
  projectRoot: () => undefined,
});

/** Of the pattern library: the application keeps its own. */
const library = new MemoryFileStore();

const kit = {
  toasts,
  library,
  openParadigm: createParadigmPanelFactory(bus, { fs: library }, toasts),
  interaction: createInteractionService({
    mount,
    bridge: bus,
    onOverflow: () => toasts.warn("操作太频繁，请稍候。"),
  }),
  openBrainstorm: createBrainstormPanelFactory(bus),
  openCandidates: createCandidatesPanelFactory(bus),
  askForText: (prompt: string) => showTextAreaDialog(mount, { prompt }),
};

declare global {
  interface Window {
    kit: typeof kit;
  }
}

window.kit = kit;
