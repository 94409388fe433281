/** The sections of the checks centre: each with what was found, or with one line that says why there is nothing. */
import type { CommandId } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { growing } from "../../shared/growing-list.ts";
import { commandButton } from "../frame/controls.ts";

interface NothingFound {
  nothing: string;
  actions: readonly Markup[];
}

/** In place of findings: what the section would need to have some. */
export const nothingFound = (nothing: string, ...actions: readonly Markup[]): NothingFound => ({ nothing, actions });

type Part = Markup | NothingFound;

const isNothing = (part: Part): part is NothingFound => "nothing" in part;

interface ChecksSection {
  title: string;
  /** How many findings; nothing is shown for none. */
  count?: number;
  extras?: readonly (Markup | false)[];
  /** What makes the findings; offered where there are none. */
  start?: readonly [label: string, command: CommandId];
  body: Part | readonly Part[];
}

export function checksSection({ title, count = 0, extras = [], start, body }: ChecksSection): Markup {
  const shown = extras.filter((extra) => extra !== false);
  const parts: readonly Part[] = [body].flat();
  const empty = parts.find(isNothing);
  const { lead, rest } = inShort(empty?.nothing ?? "", start?.[0]);
  const drawNothing = ({ actions }: NothingFound) =>
    html`<div class="checks-empty"><span class="checks-lead">${lead}</span>${actions}${start && commandButton(...start, { className: "secondary checks-empty-cta" })}</div>`;
  return html`<section class="checks-section${empty && " is-compact"}">
    <div class="checks-section-head"><h3 class="checks-title">${title}</h3>${count > 0 && html`<span class="checks-count">${formatThousands(count)}</span>`}${shown.length > 0 && html`<span class="checks-acts">${shown}</span>`}${rest && html`<details class="checks-why"><summary aria-label="了解这项体检怎么做">?</summary><p>${rest}</p></details>`}</div>
    ${parts.map((part) => (isNothing(part) ? drawNothing(part) : part))}
  </section>`;
}

/** A rest shorter than this isn't worth a press of its own. */
const REST_MINIMUM = 40;

/** The first sentence, and what waits behind the "?". The button stands below the text, not in the bar that it speaks of. */
function inShort(text: string, startLabel: string | undefined): { lead: string; rest: string } {
  const said = startLabel ? text.replace(/点顶栏「[^」]*」/, `点下方「${startLabel}」`) : text;
  const end = said.indexOf("。") + 1;
  const rest = said.slice(end);
  return end > 0 && rest.length >= REST_MINIMUM ? { lead: said.slice(0, end), rest } : { lead: said, rest: "" };
}

/** The bubble lies over what stands below it, and goes with the next press elsewhere. */
document.addEventListener("click", ({ target }) => {
  for (const why of document.querySelectorAll<HTMLDetailsElement>(".checks-why[open]")) {
    if (!why.contains(target as Node)) why.open = false;
  }
});

export const hint = (text: string): Markup => html`<p class="cs-hint">${text}</p>`;

/** Findings of one severity. Of very many the page has only the first. */
export function issueGroup<Issue>(
  key: string,
  label: string,
  total: number,
  issues: readonly Issue[],
  draw: (issue: Issue) => Markup,
): Markup {
  if (issues.length === 0) return html``;
  const drawAt = (at: number) => {
    const issue = issues[at];
    return issue === undefined ? html`` : draw(issue);
  };
  return html`<div class="cs-group">
    ${label && html`<h4 class="cs-group-title">${label}<span>${formatThousands(total)}</span></h4>`}
    <div${growing(`issues ${key} ${label}`, { count: issues.length, draw: drawAt })}></div>
    ${total > issues.length && html`<p class="cs-rest">先列出 ${formatThousands(issues.length)} 条，处理后会补上其余的。</p>`}
  </div>`;
}

/** Two groups by weight, as most checks have them. */
export function severityGroups<Issue extends { severity: string }, Severity extends string>(
  key: string,
  labels: readonly (readonly [severity: Severity, label: string])[],
  { issues, totals }: { issues: readonly Issue[]; totals: Readonly<Record<Severity, number>> },
  draw: (issue: Issue) => Markup,
): Markup[] {
  return labels.map(([severity, label]) =>
    issueGroup(
      key,
      label,
      totals[severity],
      issues.filter((issue) => issue.severity === severity),
      draw,
    ),
  );
}

export const WARNING_GROUPS = [
  ["warning", "警告"],
  ["info", "信息"],
] as const;

export const severityWord = (severity: string): string => (severity === "warning" ? "警告" : "信息");
