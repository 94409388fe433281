/** Opens the workbench's page before a host that does what the test says. */
import type { BrowserContextOptions, Frame, Page } from "playwright-core";
import { beforeAll } from "vitest";
import type { ChapterState, StudioMessage, StudioRequest, VolumeState } from "../core/studio/studio-protocol.ts";
import { DESKTOP, useBrowser } from "./browser.ts";
import { bundleForPage } from "./page-bundle.ts";
import type { StudioBook } from "./pages/studio-host-page.ts";

export const STUDIO_PHONE: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
  reducedMotion: "reduce",
};

/** An outline of one volume. */
export function outline(
  count: number,
  change: (chapter: ChapterState) => Partial<ChapterState> = () => ({}),
): VolumeState[] {
  const chapters = Array.from({ length: count }, (_, at): ChapterState => {
    const chapter = { index: at + 1, id: `chapter${String(at + 1).padStart(2, "0")}`, title: `雨${at + 1}` };
    const rest = { summary: "", fidelity: "", purpose: "", hook: "", written: true, words: 3 } as const;
    return { ...chapter, ...rest, ...change({ ...chapter, ...rest }) };
  });
  return [{ title: "第一卷", brief: "", inspiration: "", summarized: false, chapters }];
}

interface Studio {
  page: Page;
  studio: Frame;
  say(message: StudioMessage): Promise<void>;
  heard<Type extends StudioRequest["type"]>(type: Type): Promise<Extract<StudioRequest, { type: Type }>[]>;
  view(name: string): Promise<void>;
}

type OpenStudio = (
  book?: StudioBook,
  device?: BrowserContextOptions,
  prepare?: (page: Page) => Promise<unknown>,
) => Promise<Studio>;

export function useStudio(): { openStudio: OpenStudio } {
  const browser = useBrowser();
  let script = "";
  beforeAll(async () => {
    script = await bundleForPage("e2e/pages/studio-host-page.ts");
  });
  return {
    async openStudio(book = {}, device = DESKTOP, prepare) {
      const page = await browser.open(device, "download.html");
      await page.evaluate(() => localStorage.setItem("novel.overviewGuide.v1", "1"));
      await prepare?.(page);
      await page.setContent(
        '<!doctype html><html lang="zh-CN"><meta name="viewport" content="width=device-width, initial-scale=1"><body>',
      );
      await page.addScriptTag({ content: script });
      await page.evaluate(async (wanted) => {
        window.host = await window.openStudio(wanted);
      }, book);
      const frame = await page.locator(".panel-frame--studio").elementHandle();
      const studio = (await frame?.contentFrame()) as Frame;
      await studio.locator(".view-title").waitFor();
      const say = (message: StudioMessage) => page.evaluate((sent) => window.host.say(sent), message);
      return {
        page,
        studio,
        say,
        heard: async (type) =>
          (await page.evaluate(
            (wanted) => window.host.heard.filter((request) => request.type === wanted),
            type,
          )) as never,
        view: (view) => say({ type: "focusView", view }),
      };
    },
  };
}

export const openChapter = ({ say }: Studio, index: number) =>
  say({ type: "revealLocation", id: "", index, line: 0, character: 0, length: 0 });
