/** Replies in a fixed form, laid out: three ways for the plot side by side, three readers one after another. */
import { element } from "../../shell/elements.ts";
import { BRANCH_FIELDS, BRANCH_NOTES_HEADING, type BranchReply, type PlotBranch, type ReviewReply } from "./replies.ts";

const CHINESE_DIGITS = ["一", "二", "三"];
/** The card has no room for the reply's own word. */
const SHORT_LABELS: Readonly<Record<string, string>> = { 后续钩子: "钩子" };

export function branchCards({ branches, notes }: BranchReply): HTMLElement {
  const list = element("div", "assistant-branch-list");
  list.append(...branches.map(branchCard));
  if (notes.length > 0) {
    const block = element("div", "assistant-branch-note");
    block.append(
      element("h4", "assistant-branch-note__title", BRANCH_NOTES_HEADING),
      ...notes.map((note) => element("p", "assistant-branch-note__line", note)),
    );
    list.append(block);
  }
  return list;
}

function branchCard(branch: PlotBranch, at: number): HTMLElement {
  const card = element("article", "assistant-branch");
  card.append(element("h4", "assistant-branch__title", `分支${CHINESE_DIGITS[at] ?? at + 1}：${branch.title}`));
  for (const [label, field] of Object.entries(BRANCH_FIELDS)) {
    if (!branch[field]) continue;
    const row = element("p", "assistant-branch__row");
    row.append(
      element("span", "assistant-branch__label", SHORT_LABELS[label] ?? label),
      element("span", "assistant-branch__value", branch[field]),
    );
    card.append(row);
  }
  return card;
}

export function reviewSections({ editor, reader, critic, fixes, summary }: ReviewReply): HTMLElement {
  const review = element("div", "assistant-review");
  const numbered = fixes.map((fix, at) => `${at + 1}. ${fix}`);
  const sections = [
    ["editor", "编辑视角", editor],
    ["reader", "读者视角", reader],
    ["critic", "杠精视角", critic],
    ["fixes", "最该改的三件事", [...numbered, ...summary]],
  ] as const;
  for (const [name, heading, lines] of sections) {
    if (lines.length === 0) continue;
    const section = element("section", `assistant-review__section assistant-review__${name}`);
    section.append(
      element("h4", "assistant-review__heading", heading),
      ...lines.map((line) => element("p", "assistant-review__line", line)),
    );
    review.append(section);
  }
  return review;
}
