/** What the ranking desk costs while much has been collected on it. */
import { buildRankscanSession } from "../../core/market/desk/session.ts";
import { parseStoryEngines } from "../../core/market/story-engine.ts";
import { parseCharacterBible } from "../../core/market/topic/character-bible.ts";
import { parseWorldStructure } from "../../core/market/topic/world-structure.ts";
import { createPanels } from "../../src/panels/panels.ts";
import { createRankscanPanelFactory } from "../../src/shell/rankscan/rankscan-panel.ts";
import { createRankingDesk } from "../../testing/ranking-desk.ts";
import { BIBLE_REPLY, ENGINES_REPLY, WORLD_REPLY } from "../../testing/reply-samples/topic-replies.ts";
import { memoryPageStorage } from "../../testing/test-context.ts";
import { longBookTexts } from "../book.ts";
import type { Row } from "../row.ts";

/**
 * Both rows cut the book's text into the same long reports with `longReports`. One puts them on a
 * desk and times how its session is built and turned into JSON. The other fills a panel with
 * reports, story engines, characters and world, mounts it in the bench page, waits until its
 * iframe shows the report and then times a click that turns to another subject. The second row
 * needs a real document with layout.
 */
const REPORTS = 12;
const REPORT_LENGTH = 200_000;

function longReports(chapters: number) {
  const text = longBookTexts(chapters).chapters.join("\n\n");
  return Array.from({ length: REPORTS }, (_, at) => {
    // Report 3 has `at` 2 and takes characters 400,000 to 600,000. Past the end of the text
    // `slice` gives a shorter or an empty report, so twelve full ones need 2.4 million characters.
    return { title: `第 ${at + 1} 本`, text: text.slice(at * REPORT_LENGTH, (at + 1) * REPORT_LENGTH) };
  });
}

const session: Row = {
  id: "desk-session",
  title: "the workspace's text, with twelve reports of 200,000 characters",
  bound: 100,
  async prepare(chapters) {
    const { work } = await createRankingDesk({ reports: longReports(chapters) });
    // Turning the session into a string is part of the measured time.
    return { run: () => JSON.stringify(buildRankscanSession(work)) };
  },
};

const page: Row = {
  id: "desk-page",
  title: "the desk's page turns to a report of 200,000 characters",
  bound: 50,
  async prepare(chapters) {
    const mount = document.createElement("main");
    mount.style.cssText = "width: 360px; height: 740px";
    // An iframe loads only inside a document, and without layout there would be nothing to
    // measure.
    document.body.append(mount);
    const notify = { info() {}, warn() {}, error() {} };
    const storage = memoryPageStorage();
    const { views, bus } = createPanels({ overlayMount: mount, notify, storage, projectRoot: () => undefined });
    const openPanel = createRankscanPanelFactory({ bus, openParadigm: () => {} });
    const options = { label: "选题台", providerName: "DeepSeek", mode: "topic", workspace: "" } as const;
    const panel = openPanel(options, { onTask: async () => {}, onRequestClose: async () => {}, onClose() {} });
    const reports = longReports(chapters);
    // The list carries ids and titles alone. The only long text the panel gets is the first
    // report's, through `setReportDraft`.
    panel.setReports(reports.map(({ title }, at) => ({ id: `r${at}`, title, saved: false })));
    panel.setStoryEngines(parseStoryEngines(ENGINES_REPLY).candidates, [], "");
    panel.setSelectedEngine(1);
    panel.setCharacterBible(parseCharacterBible(BIBLE_REPLY), []);
    panel.setWorldStructure(parseWorldStructure(WORLD_REPLY), []);
    const { title = "", text = "" } = reports[0] ?? {};
    const flags = { truncated: false, incomplete: false, inspirations: [], dualTimeline: [] };
    panel.setReportDraft({ index: -2, title, text, ...flags });
    await views.mountMain("rankscan", mount);
    const frame = mount.querySelector("iframe");
    // The frame fills some time after mounting, so this looks every 20 ms for the first paragraph
    // of the report. There is no time limit: if the paragraph never shows, `prepare` doesn't
    // return.
    while (!frame?.contentDocument?.querySelector(".r-report p"))
      await new Promise((resolve) => setTimeout(resolve, 20));
    // Taken only after the wait, as a frame may replace its first empty document while it loads.
    // Both clicks use this one body.
    const { body } = frame.contentDocument;
    const show = async (zone: string) => {
      body.querySelector<HTMLElement>(`[data-subject="${zone}"]`)?.click();
      // Asking for the rectangle makes the browser finish style and layout at once, so the time
      // includes them and not just the click's handlers.
      return body.getBoundingClientRect();
    };
    // Turns back to "stitch", untimed, before each run. Otherwise every run after the first would
    // click the subject already shown.
    return { reset: () => show("stitch"), run: () => show("tear") };
  },
};

export const DESK_ROWS = [session, page];
