/** The panel host with a device in memory, on a page of its own: what the browser tests of the panels drive. */
import { SettingsController } from "../../core/ai/settings/settings-controller.ts";
import type { PanelAssets } from "../../src/panels/panel-assets.ts";
import { PanelBus } from "../../src/panels/panel-bus.ts";
import type { PanelId } from "../../src/panels/panel-ids.ts";
import { PanelViewManager } from "../../src/panels/panel-view-manager.ts";
import { createPanels } from "../../src/panels/panels.ts";
import { createCandidatesPanelFactory } from "../../src/shell/candidates/candidates-panel.ts";
import { createTestContext, type TestContextOptions } from "../../testing/test-context.ts";

function layer(pointerEvents: string): HTMLElement {
  const element = document.createElement("div");
  element.style.cssText = `position: fixed; inset: 0; pointer-events: ${pointerEvents}`;
  return element;
}
const main = layer("auto");
const overlays = layer("none");
document.body.replaceChildren(main, overlays);

/** The real panels, with the settings screen behind its channel. */
async function openDesk(options: TestContextOptions = {}) {
  const { context, notices, author } = await createTestContext({ storage: localStorage, ...options });
  const { notify, config, kv } = context.adapter;
  const panels = createPanels({ overlayMount: overlays, notify, storage: localStorage, projectRoot: () => undefined });
  const channel = panels.bus.openPanel("settings", (message) => controller.handleMessage(message));
  const controller = new SettingsController(context, (answer) => channel.post(answer));
  return { ...panels, config, kv, notices, author, openCandidates: createCandidatesPanelFactory(panels.bus) };
}

const BARE_PAGE = `
  window.received = [];
  window.addEventListener("message", (event) => window.received.push(event.data));
`;

/** A host whose panels all show the same bare page; `load` decides when and whether its text arrives. */
function openBareDesk(
  load: (id: PanelId) => Promise<PanelAssets> = async (title) => ({ title, cssTexts: [], jsText: BARE_PAGE }),
) {
  const notices: string[] = [];
  const notify = { error: (text: string) => void notices.push(text) };
  const views = new PanelViewManager({ overlayMount: overlays, loadAssets: load, notify });
  const { deliver, onOpenView, destroyView, isVisible } = views;
  return { views, notices, bus: new PanelBus({ deliver, onOpenView, destroyView, isVisible }) };
}

/** Everything that the bare page of a panel has received. */
function received(id: PanelId): unknown[] {
  const frame = document.querySelector<HTMLIFrameElement>(`.panel-frame--${id}`);
  return (frame?.contentWindow as { received?: unknown[] } | null | undefined)?.received ?? [];
}

const kit = { main, overlays, openDesk, openBareDesk, received };

declare global {
  interface Window {
    panelKit: typeof kit;
    desk: Awaited<ReturnType<typeof openDesk>>;
  }
}
window.panelKit = kit;
