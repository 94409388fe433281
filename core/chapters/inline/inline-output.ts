/**
 * A chapter's reply may bring its beats, its bookkeeping and a patch for the settings along with the prose: each spares a
 * request. What was asked for is cut out before anybody sees the text, and booked once the chapter is saved.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { GenerationRequest } from "../../ai/generation/generation-types.ts";
import { canonPatchInstructions } from "../../craft/prompts/canon-patch.ts";
import { CANON_PATCH_SEPARATOR, parseCanonPatch, splitCanonPatch } from "../../project/canon/staged-patches.ts";
import { stageCanonPatch } from "../../project/canon/staged-patches-file.ts";
import type { CharacterState } from "../../project/ledgers/character-state.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { generatedProse } from "../../text/generated-prose.ts";
import { estimateTokens } from "../../text/token-budget.ts";
import { type BeatsMode, commitInlineBeats } from "../beats/chapter-beats.ts";
import type { ChapterContext } from "../context/chapter-context.ts";
import {
  buildInlineLedgerInstruction,
  commitInlineLedger,
  runChapterLedger,
  writtenUnlessMoving,
} from "../ledger/chapter-ledger.ts";
import type { ReceivedNotes } from "../ledger/due-notes.ts";
import { findInlineLedgerSeparator, splitInlineLedger } from "../ledger/ledger-reply.ts";
import { INLINE_BEATS_SEPARATOR, splitInlineBeatsOutput, twoPartOutputInstructions } from "./inline-format.ts";

interface InlineOutputOptions {
  beatsInline: boolean;
  ledgerInline: boolean;
  canonInline: boolean;
  writtenChapters: ReadonlySet<number>;
  /** The nearest earlier text: it tells whom the chapter is about. */
  recentText: string;
  /** Where the people stand when the chapter begins; as the ledger has them unless given. */
  state?: readonly CharacterState[];
}

/** For one chapter's request, its continuations and its further versions. What is booked goes to the chapter as it is then. */
export interface InlineOutputPipeline {
  /** Follows the request, which is of that context; "" when nothing is wanted beside the prose. */
  contractUser(context: Pick<ChapterContext, "knowledgeText">): string;
  /** At most. */
  extraTokens: number;
  transformOutput: NonNullable<GenerationRequest["transformOutput"]>;
  remember: NonNullable<GenerationRequest["remember"]>;
  /** The prose alone, for the copy that outlives a closed page: there nobody books the rest. */
  mirrorText(streamed: string): string;
  /** False when the reply brought none. */
  commitBeats(chapter: OutlineChapter, mode: BeatsMode): Promise<boolean>;
  /** What is still to be booked, as the reply brought it. */
  receivedNotes(): ReceivedNotes;
  /** False when some of it failed. */
  commitLedger(chapter: OutlineChapter, prose: string): Promise<boolean>;
  /** Tells whether a patch was staged. */
  commitCanonPatch(chapter: OutlineChapter): Promise<boolean>;
}

export function createInlineOutputPipeline(
  ctx: ProjectContext,
  project: Project,
  chapter: OutlineChapter,
  options: InlineOutputOptions,
): InlineOutputPipeline {
  const { beatsInline, ledgerInline, canonInline, writtenChapters, recentText, state } = options;
  const contractWith = (hasKnowledge: boolean) =>
    [
      beatsInline && twoPartOutputInstructions(),
      ledgerInline &&
        buildInlineLedgerInstruction(project, chapter, writtenChapters, { recentText, state, hasKnowledge }),
      canonInline && canonPatchInstructions({ afterLedger: ledgerInline }),
    ]
      .filter((part) => part !== false)
      .map((part) => `\n\n${part}`)
      .join("");
  const longestContract = contractWith(true);

  let beats: string[] = [];
  let ledger: string | undefined;
  let patch: string | undefined;

  const transformOutput: InlineOutputPipeline["transformOutput"] = (reply, info) => {
    let text = reply;
    if (beatsInline && (!info.continuation || INLINE_BEATS_SEPARATOR.find(text))) {
      const split = splitInlineBeatsOutput(text);
      if (!info.continuation || split.beats.length > 0) beats = split.beats;
      text = split.prose;
    }
    /** A section of a reply that was cut off may be incomplete, and is asked for again. */
    const cut = (prose: string, section: string | undefined, keep: (section: string | undefined) => void) => {
      const isFound = prose !== text;
      if (isFound) info.shellSeen = true;
      if (isFound || !info.continuation) keep(isFound && info.truncated ? undefined : section);
      text = prose;
    };
    const cutPatch = () => {
      const found = splitCanonPatch(text);
      cut(found.prose, found.patch, (section) => {
        patch = section;
      });
    };
    const cutLedger = () => {
      const found = splitInlineLedger(text);
      cut(found.prose, found.ledger, (section) => {
        ledger = section;
      });
    };
    const patchAt = canonInline ? (CANON_PATCH_SEPARATOR.find(text)?.start ?? -1) : -1;
    const ledgerAt = ledgerInline ? findInlineLedgerSeparator(text) : -1;
    // The later section first, so that each cut sees only its own.
    const cuts = [canonInline && cutPatch, ledgerInline && cutLedger];
    if (patchAt >= 0 && patchAt < ledgerAt) cuts.reverse();
    for (const cutSection of cuts) if (cutSection) cutSection();
    return generatedProse(text);
  };

  return {
    contractUser: ({ knowledgeText }) => (knowledgeText ? longestContract : contractWith(false)),
    extraTokens: estimateTokens(longestContract),
    transformOutput,
    remember: () => {
      const cutOut = { beats, ledger, patch };
      return () => {
        ({ beats, ledger, patch } = cutOut);
      };
    },
    mirrorText: (streamed) => {
      // Before its separator has arrived, beats can't be told from prose.
      const text = (beatsInline && splitInlineBeatsOutput(streamed).prose) || streamed;
      const withoutPatch = canonInline ? splitCanonPatch(text).prose : text;
      return ledgerInline ? splitInlineLedger(withoutPatch).prose : withoutPatch;
    },
    commitBeats: async (now, mode) => {
      if (!beatsInline || beats.length === 0) return false;
      await commitInlineBeats(ctx, project, now, beats, mode);
      return true;
    },
    receivedNotes: () => ({ ledger, patch }),
    commitLedger: (now, prose) =>
      ledgerInline ? commitInlineLedger(ctx, project, now, ledger, prose) : runChapterLedger(ctx, project, now, prose),
    commitCanonPatch: async ({ index, title }) => {
      if (!canonInline || patch === undefined || !(await writtenUnlessMoving(project, { index }))) return false;
      const { sections, raw, count } = parseCanonPatch(patch);
      return stageCanonPatch(ctx, project, { index, title, sections, manualText: count > 0 ? "" : raw });
    },
  };
}
