/** Rewrites a passage of a chapter: the one that the author has marked, or the sentence that a check has found fault with. */
import { INSTRUCTION_MAX } from "../../ai/author-text.ts";
import { runRewriteSelection } from "../../checks/rewrite/rewrite-selection.ts";
import { cutToLength } from "../../text/word-count.ts";
import type { CommandArgs, CommandHost } from "./command-table.ts";
import {
  REWRITE_REASON_MESSAGES,
  type RewritePlace,
  validateRewriteIssue,
  validateRewriteSelection,
} from "./rewrite-place.ts";

/**
 * Starts with a full stop because the wish loses its own before the two are joined: "改短。" gives
 * "改短。只改这一处…", with one stop and not two.
 */
const ONLY_THIS_PLACE =
  "。只改这一处；保留原句的主语与施动者，别把句子改得读不通；不改情节、不改人物、不改上下文衔接。";

/**
 * A selection that comes ready-made is used as it is. Otherwise the passage is described by
 * chapter, range and text, and has to be found in the file first.
 */
export async function rewriteSelection({ ctx, openCandidates }: CommandHost, args: CommandArgs): Promise<void> {
  if (args.selection) {
    await runRewriteSelection(ctx, openCandidates, args.selection);
    return;
  }
  // Missing numbers and text become -1, 0 or an empty string, so the validator gives the verdict
  // and its reason.
  const {
    chapterIndex: index = 0,
    selectionStart: start = -1,
    selectionEnd: end = -1,
    selectionText: text = "",
  } = args;
  const selection = placeOrWarning(ctx, await validateRewriteSelection(ctx, { index, start, end, text }));
  if (selection) await runRewriteSelection(ctx, openCandidates, selection, undefined, { compactMenu: true });
}

/** The passage comes with the command; there is nothing to choose. */
export async function polishSelection({ ctx, openCandidates }: CommandHost, { selection }: CommandArgs): Promise<void> {
  if (!selection) return;
  await runRewriteSelection(ctx, openCandidates, selection, { mode: "polish", label: "润色选中段落" });
}

export async function rewriteIssueAt({ ctx, openCandidates }: CommandHost, args: CommandArgs): Promise<void> {
  // The limit applies to the wish alone. The fixed sentence is added later and can't be cut off by
  // a long wish.
  const wish = cutToLength(args.instruction?.trim() ?? "", INSTRUCTION_MAX);
  // A missing or blank wish ends here, before the chapter is looked at.
  if (!wish) {
    ctx.adapter.notify.warn("缺少修改要求。");
    return;
  }
  const { chapterIndex: index = 0, issueLine: line = -1, issueCharacter: character = -1 } = args;
  const { issueLength: length = 0, issueQuote: quote = "" } = args;
  const place = await validateRewriteIssue(ctx, { index, line, character, length, quote });
  const selection = placeOrWarning(ctx, place);
  if (!selection) return;
  // Most findings are whole sentences.
  const instruction = wish.replace(/。$/, "") + ONLY_THIS_PLACE;
  const action = { mode: "instruction", instruction, label: "按体检意见改这一处" } as const;
  await runRewriteSelection(ctx, openCandidates, selection, action);
}

/**
 * Both callers go on only with a selection. A refused place becomes its warning, while an
 * undefined place ends the command without one.
 */
function placeOrWarning(ctx: CommandHost["ctx"], place: RewritePlace | undefined) {
  if (place && !place.ok) ctx.adapter.notify.warn(REWRITE_REASON_MESSAGES[place.reason]);
  return place?.ok ? place.selection : undefined;
}
