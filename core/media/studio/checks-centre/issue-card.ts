/** How findings look, wherever they are shown, and what can be done with every one of them. */
import type { IssueOccurrence } from "../../../project/review/issue-occurrence.ts";
import type { MentionedChapter } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";
import { postCommand, requireSaved, requireSavedWith } from "../commands.ts";
import type { Feature } from "../feature.ts";
import { isFoldOpen } from "../folds.ts";
import { actionButton } from "../frame/controls.ts";
import { post } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";

interface IssueCard {
  /** Gives the card its colour. */
  level: string;
  badge: string;
  kind?: string | Markup;
  tag?: string;
  actions?: readonly (Markup | false | undefined)[];
  title?: string;
  quote?: string;
  message?: string;
  advice?: string;
  places?: Markup | readonly Markup[];
}

export function issueCard(card: IssueCard): Markup {
  const { level, badge, kind, tag, actions = [], title, quote, message, advice, places } = card;
  const shown = actions.filter((action) => action !== false && action !== undefined);
  return html`<article class="cs-card ${level}">
    <div class="cs-head"><span class="cs-sev">${badge}</span>${kind && html`<span class="cs-kind">${kind}</span>`}${tag && html`<span class="cs-tag">${tag}</span>`}${shown.length > 0 && html`<span class="cs-acts">${shown}</span>`}</div>
    ${title && html`<h4 class="cs-title">${title}</h4>`}
    ${quote && html`<blockquote class="cs-quote">${quote}</blockquote>`}
    ${message && html`<p class="cs-message">${message}</p>`}
    ${advice && html`<p class="cs-advice">${advice}</p>`}
    ${places && html`<div class="cs-places">${places}</div>`}
  </article>`;
}

const mini = { className: "mini" };

export function miniButton(label: string, action: string, data: Record<string, string | number | undefined>): Markup {
  return actionButton(label, action, { ...mini, data });
}

export function ignoreButton(id: string): Markup {
  return actionButton("忽略", "cs-ignore", { ...mini, disabled: isResting(`ignore ${id}`), data: { issue: id } });
}

export function unignoreButton(id: string): Markup {
  return actionButton("取消忽略", "cs-unignore", {
    ...mini,
    disabled: isResting(`unignore ${id}`),
    data: { issue: id },
  });
}

export function jumpButton(label: string, { chapter, line, character, length }: IssueOccurrence): Markup {
  return actionButton(label, "cs-jump", { ...mini, data: { index: chapter, line, character, length } });
}

/** `className` makes it part of a sentence. */
export function chapterJump(chapter: number, label = `第${chapter}章`, className = "mini"): Markup {
  const data = { index: chapter, line: 0, character: 0, length: 0 };
  return actionButton(label, "cs-jump", { className, title: `打开第 ${chapter} 章`, data });
}

/** Those that can be looked up; the others are still to be written. */
export const writtenChapters = (chapters: readonly MentionedChapter[]): Markup[] =>
  chapters.flatMap(({ index, written }) => (written ? [chapterJump(index)] : []));

/** As many as a finding usually has. A word of the author's list may stand in a thousand places: the others stay folded. */
const PLACES_SHOWN = 8;

export function placeButtons(id: string, places: readonly IssueOccurrence[]): Markup {
  const draw = (at: number) => {
    const place = places[at];
    return place ? jumpButton(`第${place.chapter}章 · 第${place.line + 1}行`, place) : html``;
  };
  // One more takes no more room than the button that would hide it.
  if (places.length <= PLACES_SHOWN + 1) return html`${places.map((_, at) => draw(at))}`;
  const key = `places ${id}`;
  const isOpen = isFoldOpen(key);
  const count = isOpen ? places.length : PLACES_SHOWN;
  return html`<span class="cs-all-places"${growing(key, { count, draw })}></span>${miniButton(isOpen ? "收起" : `再看 ${places.length - PLACES_SHOWN} 处`, "ignored-toggle", { key })}`;
}

/** Nothing to mend where the finding names no passage, or no way to mend it. */
export function fixButton(place: IssueOccurrence | undefined, quote: string, instruction: string): Markup | false {
  if (!place || place.length <= 0 || !instruction.trim()) return false;
  const { chapter: index, line, character, length } = place;
  return miniButton("修这条", "cs-fix", { index, line, character, length, quote: quote || undefined, instruction });
}

const placeOf = ({ dataset }: HTMLElement) => ({
  index: Number(dataset.index),
  line: Number(dataset.line),
  character: Number(dataset.character),
  length: Number(dataset.length),
});

export const findingActions: Feature = {
  actions: {
    "cs-jump": (button) => post({ type: "openAt", ...placeOf(button) }),
    // The host turns the finding's mark around: a second press would take the first one back.
    "cs-ignore": ({ dataset: { issue = "" } }) => {
      if (restAfterPress(`ignore ${issue}`, `unignore ${issue}`)) post({ type: "ignoreIssue", issueId: issue });
    },
    "cs-unignore": ({ dataset: { issue = "" } }) => {
      if (restAfterPress(`unignore ${issue}`, `ignore ${issue}`)) post({ type: "ignoreIssue", issueId: issue });
    },
    "cs-fix": (button) => {
      const { index, line, character, length } = placeOf(button);
      if (!requireSaved({ index })) return;
      postCommand("novel.rewriteIssueAt", {
        chapterIndex: index,
        issueLine: line,
        issueCharacter: character,
        issueLength: length,
        issueQuote: button.dataset.quote ?? "",
        instruction: button.dataset.instruction ?? "",
      });
    },
    "cs-rule-fix": ({ dataset: { from = "", to = "" } }) => {
      if (requireSavedWith(from)) postCommand("novel.fixNameDriftAll", { replaceFrom: from, replaceTo: to });
    },
  },
};
