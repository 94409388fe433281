/** The workbench's page before a host that does what the test says. */

import { BatchController } from "../../core/ai/batch/batch-controller.ts";
import { emptyStudioState } from "../../core/studio/state/empty-state.ts";
import type { StudioDrafts, StudioRequest, StudioState } from "../../core/studio/studio-protocol.ts";
import { openStudioPage } from "../../testing/studio-page.ts";
import { createTestContext } from "../../testing/test-context.ts";

export interface StudioBook {
  state?: Partial<StudioState>;
  /** What the files say: of chapters by their number, of materials by their name. `null` is a chapter that can't be read. */
  texts?: Record<string, string | null>;
  drafts?: StudioDrafts;
  /** The page hears of the book when the test says `readBook`. */
  isSlow?: boolean;
}

async function openStudio({ state = {}, texts = {}, drafts, isSlow }: StudioBook) {
  const { context } = await createTestContext();
  const batch = new BatchController(context, () => Promise.reject(new Error("no batch")));
  const blank = emptyStudioState(context, batch, { configured: true, source: "secret", masked: "sk-…1234" });
  /** What the page has posted, oldest first. */
  const heard: StudioRequest[] = [];
  const readBook = () => studio.say({ type: "state", data: { ...blank, hasProject: true, title: "雨夜", ...state } });
  const studio = await openStudioPage((request) => {
    heard.push(request);
    if (request.type === "ready") {
      studio.say({ type: "drafts", data: drafts ?? null });
      if (!isSlow) readBook();
    } else if (request.type === "getChapter") {
      const { id, index } = request;
      const text = texts[index] ?? "";
      const isUnread = texts[index] === null && { isUnread: true as const };
      studio.say({ type: "chapter", id, index, text, found: text.trim() !== "", ...isUnread });
    } else if (request.type === "getMaterial") {
      studio.say({ type: "material", name: request.name, found: true, text: texts[request.name] ?? "" });
    }
  });
  await studio.show();
  return { ...studio, heard, texts, readBook };
}

declare global {
  interface Window {
    openStudio: typeof openStudio;
    host: Awaited<ReturnType<typeof openStudio>>;
  }
}
window.openStudio = openStudio;
