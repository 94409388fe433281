/** What anybody may have written about a source work, in any length: an author pastes it, or an encyclopedia sends it. */
import { trimResearchBrief } from "../../core/fandom/research-brief.ts";
import { wikitextToPlain } from "../../core/fandom/sources/wikitext.ts";
import { estimateTokens } from "../../core/text/token-budget.ts";
import type { Row } from "../row.ts";

const pastedBrief: Row = {
  id: "fandom-brief",
  title: "fit a pasted research brief of 1.1 million characters into a request",
  bound: 300,
  growth: "linear",
  prepare(chapters) {
    const facts = (name: string) =>
      Array.from({ length: chapters * 5 }, (_, i) => `- ${name}${i}：${"原作里写过的事。".repeat(4)}`).join("\n");
    const brief = ["关键设定", "关键剧情节点", "势力与阵营"]
      .map((title) => `## ${title}\n\n${facts(title)}`)
      .join("\n\n");
    let tokens = 0;
    return {
      run() {
        tokens = estimateTokens(trimResearchBrief(brief).markdown);
      },
      // The brief has to fill the room as well as fit it: a trim that returned nothing, or far too
      // little, would keep below the upper limit of 8192 tokens but fail the lower one of 8000.
      findings: () => [
        { text: `${tokens} tokens of ${brief.length} characters`, holds: tokens <= 8192 && tokens > 8000 },
      ],
    };
  },
};

const openMarks: Row = {
  id: "fandom-wikitext",
  title: "read an encyclopedia's page that opens marks and never closes them",
  bound: 200,
  prepare(chapters) {
    // One page for each mark, the mark repeated with nothing to close it. A reader that looked for
    // the end anew from each opening would walk to the end of the page each time, and its time
    // would grow with the square of the length.
    const pages = ["<!-- ", "<ref>", "<ref ", "{{", "{| ", "[[", "[http://a ", "== ", "''", "<a ", "&am"].map((mark) =>
      mark.repeat(chapters * 20),
    );
    return { run: () => pages.map(wikitextToPlain) };
  },
};

export const FANDOM_ROWS = [pastedBrief, openMarks];
