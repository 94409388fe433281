/** The limits of the style lint, as the author has set them; 0 or false switches a rule off. */
import { getSettings } from "../../ai/settings/settings-model.ts";

export interface LintOptions {
  pairing: boolean;
  repetition: boolean;
  longSentenceChars: number;
  longRunChars: number;
  longRunCount: number;
  monotoneRunCount: number;
  monotoneSpreadChars: number;
  longParagraphChars: number;
  adverbPerKilo: number;
  exclaimPerKilo: number;
  ellipsisPerKilo: number;
  dialogueMaxPercent: number;
  dialogueMinPercent: number;
  wordCountOverPercent: number;
  targetWordsPerChapter: number;
}

/** Stored results are recognised by the text of this record, so its members keep their order. */
export function lintOptionsFromConfig(ctx: Parameters<typeof getSettings>[0]): LintOptions {
  const settings = getSettings(ctx);
  return {
    pairing: settings.lintPairing,
    repetition: settings.lintRepetition,
    longSentenceChars: settings.lintLongSentenceChars,
    longRunChars: settings.lintLongRunChars,
    longRunCount: settings.lintLongRunCount,
    monotoneRunCount: settings.lintMonotoneRunCount,
    monotoneSpreadChars: settings.lintMonotoneSpreadChars,
    longParagraphChars: settings.lintLongParagraphChars,
    adverbPerKilo: settings.lintAdverbPerKilo,
    exclaimPerKilo: settings.lintExclaimPerKilo,
    ellipsisPerKilo: settings.lintEllipsisPerKilo,
    dialogueMaxPercent: settings.lintDialogueMaxPercent,
    dialogueMinPercent: settings.lintDialogueMinPercent,
    wordCountOverPercent: settings.lintWordCountOverPercent,
    targetWordsPerChapter: settings.targetWordsPerChapter,
  };
}
