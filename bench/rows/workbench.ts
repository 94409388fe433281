/** What the author waits for on the studio's page while his book is long. The bounds are a quarter of what a phone may take. */
import { BatchController } from "../../core/ai/batch/batch-controller.ts";
import { linkifyEntities } from "../../core/media/studio/chapter/entity-names.ts";
import { NAV } from "../../core/media/studio/views.ts";
import { buildEntityNameIndex, parseEntities } from "../../core/project/bible/entities.ts";
import type { LintIssue } from "../../core/project/review/check-issue.ts";
import { buildStudioState } from "../../core/studio/state/build-state.ts";
import {
  FINDINGS_MAX,
  type RelationEdge,
  type StudioMessage,
  type StudioState,
} from "../../core/studio/studio-protocol.ts";
import { openStudioPage } from "../../testing/studio-page.ts";
import { longBookTexts, openLongBook } from "../book.ts";
import type { Row } from "../row.ts";

interface Workbench {
  page: Document;
  state: StudioState;
  /** Until the page shows what it was told. */
  say(message: StudioMessage): void;
  /** Until the page shows what the press did. */
  press(selector: string, event?: string): void;
}

/**
 * Builds the state of a long book, lays the fields from `change` over it, opens the studio's page
 * with it and waits until the page has drawn. `change` replaces whole fields, not parts of them: a
 * returned `lint` takes the place of the built one.
 */
async function openWorkbench(
  chapters: number,
  change: (state: StudioState) => Partial<StudioState>,
): Promise<Workbench> {
  const { context, project } = await openLongBook({ chapters });
  const batch = new BatchController(context, () => Promise.reject(new Error("No batch runs here.")));
  const built = await buildStudioState(context, project, batch, { configured: true, source: "secret", masked: "" });
  const state = { ...built, ...change(built) };
  const studio = await openStudioPage(({ type }) => {
    // The page asks with `ready` and gets the state as its answer. `studio` has a value only once
    // `openStudioPage` has resolved, so the answer can't be given before that.
    if (type === "ready") studio.say({ type: "state", data: state });
  });
  // The page would open where the row before has left it.
  localStorage.clear();
  localStorage.setItem("novel.overviewGuide.v1", "1");
  await studio.show();
  let page: Document | null | undefined;
  // Looks again every 20 ms, and fetches the document anew each time, because a frame's first
  // empty document is replaced when its page loads. Nothing ends the waiting but a `.hero`, so a
  // state given by `change` must still let the page draw one.
  while (!page?.querySelector(".hero")) {
    await new Promise((resolve) => setTimeout(resolve, 20));
    page = document.querySelector<HTMLIFrameElement>(".panel-frame--studio")?.contentDocument;
  }
  const { body } = page;
  // Asking for a rectangle makes the browser finish styles and layout at once. Without it `say`
  // and `press` would return while that work is still to come, and the time measured would leave
  // it out.
  const layOut = () => void body.getBoundingClientRect();
  return {
    page,
    state,
    say(message) {
      studio.say(message);
      layOut();
    },
    press(selector, event = "click") {
      // The event bubbles, so listeners on an ancestor hear it too. A selector that finds nothing
      // is passed over in silence: a row needs a finding to prove that its press did something.
      body.querySelector(selector)?.dispatchEvent(new Event(event, { bubbles: true }));
      layOut();
    },
  };
}

const taps: Row = {
  id: "studio-tap",
  title: "a tap in the studio's navigation, the slowest of all sections",
  bound: 100,
  sharesBook: true,
  async prepare(chapters) {
    const { page, press } = await openWorkbench(chapters, () => ({}));
    let slowest = { ms: 0, label: "" };
    let opened = 0;
    return {
      run() {
        // Each run starts afresh. If `opened` went on counting, a second run would end at twice
        // the number of sections and the finding would fail.
        slowest = { ms: 0, label: "" };
        opened = 0;
        for (const { view, label } of NAV) {
          // Each tap is timed by itself, with its layout, since `press` returns only after that.
          const start = performance.now();
          press(`.nav-item[data-view="${view}"]`);
          const ms = performance.now() - start;
          if (ms > slowest.ms) slowest = { ms, label };
          // A section counts as opened when its own item in the navigation has become the active
          // one, not because the press returned.
          if (page.querySelector(`.nav-item.active[data-view="${view}"]`)) opened += 1;
        }
      },
      // Gives the slowest tap instead of the whole run: taps of 12, 40 and 25 ms count as 40, not
      // as 77.
      counted: () => slowest.ms,
      findings: () => [
        { text: `${opened} sections opened, ${slowest.label} the slowest`, holds: opened === NAV.length },
      ],
    };
  },
};

const board: Row = {
  id: "studio-board",
  title: "the outline's board opens",
  bound: 80,
  sharesBook: true,
  async prepare(chapters) {
    const { say } = await openWorkbench(chapters, () => ({}));
    return {
      // Leaves the outline before each run. Otherwise the second run would ask for a section that
      // is already open.
      reset: () => say({ type: "focusView", view: "docs" }),
      run: () => say({ type: "focusView", view: "outline" }),
    };
  },
};

const findings: Row = {
  id: "studio-findings",
  title: "a change arrives in the checks centre, ten findings a chapter",
  bound: 25,
  sharesBook: true,
  async prepare(chapters) {
    const issue = (at: number): LintIssue => {
      const occurrences = [{ chapter: at + 1, line: at % 90, character: 0, length: 4 }];
      return {
        id: `lint:${at}`,
        severity: "warning",
        rule: "longSentence",
        message: `一句话写了 ${at} 个字。`,
        occurrences,
      };
    };
    const total = chapters * 10;
    // A list of `FINDINGS_MAX` findings that starts at `from`, as if all before it were mended.
    // With 2000 chapters `lint(0)` counts 20,000 and `lint(3)` starts at `lint:3` and counts
    // 19,997.
    const lint = (from: number): StudioState["lint"] => {
      const issues = Array.from({ length: FINDINGS_MAX }, (_, at) => issue(from + at));
      return { issues, ignored: [], total: total - from, totals: { warning: total - from, info: 0 } };
    };
    const { say } = await openWorkbench(chapters, () => ({ lint: lint(0) }));
    say({ type: "focusView", view: "checks" });
    let mended = 0;
    // Each run moves the list on by one: the first finding goes, a new one comes in at the end and
    // the totals fall by one. The message carries `lint` alone, not the rest of the state.
    return { run: () => say({ type: "state", data: { lint: lint(++mended) } }) };
  },
};

const relations: Row = {
  id: "studio-relations",
  title: "a tap on one of 300 people in the graph",
  bound: 12,
  sharesBook: true,
  async prepare(chapters) {
    const { page, say, press } = await openWorkbench(chapters, ({ charactersRoster }) => {
      const names = charactersRoster.map(({ name }) => name);
      const edges = names.map((from, at): RelationEdge => {
        // Spreads the edges over the graph: with 300 names, 0 leads to 1, 1 to 8 and 50 to 51 (351
        // less 300). As 7 and 300 share no divisor, everybody is the target of exactly one edge,
        // and nobody of his own.
        return { from, to: names[(at * 7 + 1) % names.length] ?? from, label: "旧识", mutual: false };
      });
      return { relations: { nodes: names.map((name) => ({ name, hasCard: true })), edges } };
    });
    say({ type: "focusView", view: "characters" });
    // The order matters: the section must be open before its tab can be pressed, and the graph
    // drawn before its people are read below.
    press('[data-tab="graph"]');
    const people = [...page.querySelectorAll<SVGElement>(".rg-node")].map(({ dataset }) => dataset.name);
    let tapped = 0;
    return {
      // Starts with the second person and comes round to the first after the last, so each tap
      // moves the focus to somebody else. With an empty graph the selector would match nothing and
      // the finding would fail.
      run: () => press(`.rg-node[data-name="${people[++tapped % people.length]}"]`),
      findings: () => [{ text: "somebody is in focus", holds: page.querySelector(".rg-node.focus") !== null }],
    };
  },
};

const search: Row = {
  id: "studio-material-search",
  title: "one more key in the search over 5 million characters of materials",
  bound: 12,
  sharesBook: true,
  async prepare(chapters) {
    const { page, say, press } = await openWorkbench(chapters, ({ materials }) => {
      // Every material gets an equal share: of ten, each is filled to 500,000 characters, a text
      // of 1,000 by repeating it 500 times. `repeat` drops fractions, so a share may fall a little
      // short. No text may be empty, as the count would be infinite and `repeat` would throw.
      const length = 5_000_000 / materials.length;
      return { materials: materials.map((item) => ({ ...item, text: item.text.repeat(length / item.text.length) })) };
    });
    say({ type: "focusView", view: "materials" });
    const field = page.querySelector<HTMLInputElement>(".material-search");
    if (!field) throw new Error("There is no search.");
    let key = 0;
    return {
      run() {
        // Setting a value from a script fires no event, so `input` is sent by hand below. The
        // growing number makes each search text a new one.
        field.value = `没有这句话${++key}`;
        press(".material-search", "input");
      },
      findings: () => [{ text: "nothing found", holds: page.querySelector(".material-empty.show") !== null }],
    };
  },
};

const wholeBook: Row = {
  id: "studio-long-material",
  title: "a material as long as the book is drawn",
  bound: 400,
  sharesBook: true,
  async prepare(chapters) {
    const text = longBookTexts(chapters).chapters.join("\n\n");
    const { page, say, press } = await openWorkbench(chapters, () => ({}));
    say({ type: "focusView", view: "materials" });
    press(".material-main");
    const name = page.querySelector(".view-title")?.textContent ?? "";
    let edits = 0;
    let arrived: object;
    return {
      // The long text is put together here, outside the measured run. Its first line changes from
      // 第1稿 to 第2稿 and so on, so no run brings the text that the page already shows.
      reset() {
        arrived = { type: "material", name, found: true, text: `第${++edits}稿\n\n${text}` };
      },
      // Without the way between host and page: here only the drawing counts.
      run() {
        page.defaultView?.__deliver?.(arrived);
        // This run goes round `say`, so it has to ask for the layout itself.
        page.body.getBoundingClientRect();
      },
      findings: () => [{ text: "its beginning is there", holds: page.querySelectorAll(".md > p").length > 100 }],
    };
  },
};

const names: Row = {
  id: "studio-names",
  title: "the names in a chapter, of a thousand that the book knows",
  bound: 10,
  growth: "none",
  prepare(chapters) {
    const { chapters: texts, document } = longBookTexts(chapters);
    const known = buildEntityNameIndex(parseEntities(document("entities.md")));
    // Fills up to a thousand names: with 12 known, 988 are made up, from 无名0 to 无名987. Should the
    // book know more than a thousand, the negative length counts as zero and nothing is added.
    const others = Array.from({ length: 1000 - known.length }, (_, at) => ({ name: `无名${at}`, title: "" }));
    const draw = linkifyEntities([...known, ...others]);
    // Draws the first chapter, however long the book is. The names are prepared once above, which
    // is why the time may not grow with the book.
    return { run: () => draw?.(texts[0] ?? "") };
  },
};

export const WORKBENCH_ROWS = [taps, board, findings, relations, search, wholeBook, names];
