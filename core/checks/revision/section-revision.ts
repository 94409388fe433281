/** Puts the sections that a model has changed into the document as it stands. */
import { FANDOM_SECTION_TITLES } from "../../project/bible/fandom-archive.ts";
import { SYNOPSIS_SECTIONS } from "../../project/bible/storyline.ts";
import { type BoldLabelBlock, findBoldLabelBlocks, mergeBoldLabelBlocks } from "../../project/bible/volume-blocks.ts";
import { withNewLabels, withOwnLabels } from "../../project/bible/volume-labels.ts";
import { isMuchShorter, newSectionText, type ShorterText } from "../../project/canon/kept-rest.ts";
import type { Keeps } from "../../project/canon/rest-question.ts";
import {
  type CanonSectionOp,
  mergeCanonSections,
  parseCanonSectionPatches,
  updatesWithoutSection,
} from "../../project/canon/section-patches.ts";
import { withChangeHeadings } from "../../project/ledgers/change-headings.ts";
import { isRestLeftAsIs } from "../../text/left-as-is.ts";
import { splitLines } from "../../text/lines.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { withoutOwnWords } from "../../text/reply-frame.ts";
import { countWords } from "../../text/word-count.ts";
import { hasVolumeBlocks, type SectionedDoc } from "./revision-prompt.ts";
import { changesOfShown, type ShownSections } from "./shown-sections.ts";

const MAINLINE = "主线梗概";
/** These documents have the same sections in every book. One that is missing in this one comes with its first text. */
const OWN_SECTIONS: Readonly<Record<SectionedDoc, readonly string[]>> = {
  world: [],
  characters: [],
  synopsis: SYNOPSIS_SECTIONS,
  fandom: FANDOM_SECTION_TITLES,
};

/** A section in which the model tells what it has done. */
const REMARKS_RE = /^(?:本次)?(?:修改|改动|变更|调整)(?:说明|要点|摘要|总结)$/;

export interface SectionReply {
  text: string;
  /** It broke off at the output limit. */
  truncated: boolean;
  /** What the author asked for. */
  wish?: string;
}

/** The document with the reply's changes; as it was when there are none. Absent `shown` means that the model saw all of it. */
export function mergeSectionPatchDraft(
  current: string,
  draft: SectionReply,
  kind: SectionedDoc,
  shown?: ShownSections,
  keepsRest?: Keeps<ShorterText>,
): string {
  const { reply, ops: all, newLabels } = readSectionPatch(current, draft, kind);
  let ops = shown ? changesOfShown(current, all, shown) : all;
  if (kind !== "synopsis") return mergeCanonSections(current, ops, { keepsRest });
  if (ops.length === 0 && findBoldLabelBlocks(reply).length > 0) ops = [{ op: "update", name: MAINLINE, body: reply }];
  const mergeBody = (old: string, next: string) => mergeVolumes(old, next, keepsRest);
  return withNewLabels(mergeCanonSections(current, ops, { mergeBody, keepsRest }), newLabels);
}

/** Names of the changes for which the document has no section. */
export function unmatchedChanges(current: string, draft: SectionReply, kind: SectionedDoc): string[] {
  return updatesWithoutSection(current, readSectionPatch(current, draft, kind).ops);
}

function readSectionPatch(
  current: string,
  { text, truncated, wish }: SectionReply,
  kind: SectionedDoc,
): { reply: string; ops: CanonSectionOp[]; newLabels: ReadonlyMap<string, string> } {
  const written = withoutOwnWords(text, current);
  const relabelled =
    kind === "synopsis"
      ? withOwnLabels(current, written, wish)
      : { text: written, newLabels: new Map<string, string>() };
  const unfenced = withChangeHeadings(relabelled.text);
  const reply = truncated ? withoutBrokenPart(unfenced) : unfenced;
  const ops = parseCanonSectionPatches(reply)
    .filter(({ name }) => !REMARKS_RE.test(name))
    .map((op) => (op.op === "update" && OWN_SECTIONS[kind].includes(op.name) ? { ...op, op: "upsert" as const } : op));
  return { reply, ops, newLabels: relabelled.newLabels };
}

/**
 * A section or block that breaks off in its middle would replace a whole one. Without it the rest is sound; where there is
 * nothing else, the author decides.
 */
function withoutBrokenPart(reply: string): string {
  const sections = headingSpans(reply);
  const lastSection = sections.at(-1)?.start ?? 0;
  const lastBlock = findBoldLabelBlocks(reply).at(-1)?.headerStart ?? 0;
  const blocks = findBoldLabelBlocks(reply.slice(lastSection)).length;
  if (blocks > 1) return reply.slice(0, lastBlock);
  return sections.length > 1 ? reply.slice(0, lastSection) : reply;
}

/** （其余内容不变） speaks of the other blocks, which stay in any case. */
function withoutClosingRemark(blocks: string): string {
  const [last = ""] = splitLines(blocks).slice(-1);
  return isRestLeftAsIs(last) && !/[段句]/.test(last) ? blocks.slice(0, blocks.length - last.length) : blocks;
}

/** Into a text that is divided into volumes only volumes go, or a whole one. Any other section is all that was written. */
function mergeVolumes(old: string, next: string, keepsRest?: Keeps<ShorterText>): string | undefined {
  if (!hasVolumeBlocks(old)) return undefined;
  if (findBoldLabelBlocks(next).length === 0) {
    return isMuchShorter({ before: countWords(old), now: countWords(next) }) ? old : next;
  }
  const volumeText = ({ label, body }: BoldLabelBlock, text: string) =>
    newSectionText(body, text, { title: label, keepsRest });
  return mergeBoldLabelBlocks(old, withoutClosingRemark(next), volumeText) ?? old;
}
