/** Long explanations fold behind one line: whoever knows them already reads on without them. */

const EXPLANATIONS = [
  { selector: "p.muted", minimum: 72, summary: "使用说明" },
  { selector: ".cs-hint", minimum: 110, summary: "判定规则" },
  { selector: ".set-desc", minimum: 110, summary: "说明" },
] as const;

/** One that ends its part of the page stays, unless it is this long: below it nothing is waiting. */
const CLOSING_MINIMUM = 110;

export function foldExplanations(root: ParentNode): void {
  const selectors = EXPLANATIONS.map(({ selector }) => selector).join();
  for (const element of root.querySelectorAll<HTMLElement>(selectors)) {
    const rule = EXPLANATIONS.find(({ selector }) => element.matches(selector));
    const length = element.textContent?.trim().length ?? 0;
    if (!rule || length < rule.minimum || (length < CLOSING_MINIMUM && !element.nextElementSibling)) continue;
    // The bands of the checks centre say what a result does and doesn't mean: that stays in view.
    if (element.closest(".help-fold, .checks-band")) continue;
    const fold = document.createElement("details");
    fold.className = "help-fold";
    const summary = document.createElement("summary");
    summary.textContent = rule.summary;
    element.replaceWith(fold);
    fold.append(summary, element);
  }
}
