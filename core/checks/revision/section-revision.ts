/** Puts the sections that a model has changed into the document as it stands. */
import { FANDOM_SECTION_TITLES } from "../../project/bible/fandom-archive.ts";
import { SYNOPSIS_SECTIONS } from "../../project/bible/storyline.ts";
import { findBoldLabelBlocks, mergeBoldLabelBlocks } from "../../project/bible/volume-blocks.ts";
import { withNewLabels, withOwnLabels } from "../../project/bible/volume-labels.ts";
import {
  type CanonSectionOp,
  mergeCanonSections,
  parseCanonSectionPatches,
  updatesWithoutSection,
} from "../../project/canon/section-patches.ts";
import { withChangeHeadings } from "../../project/ledgers/change-headings.ts";
import { headingSpans } from "../../text/markdown-sections.ts";
import { withoutOwnWords } from "../../text/reply-frame.ts";
import { hasVolumeBlocks, type RevisableDoc } from "./revision-prompt.ts";
import { changesOfShown, type ShownSections } from "./shown-sections.ts";

const MAINLINE = "主线梗概";
/** These documents have the same sections in every book. One that is missing in this one comes with its first text. */
const OWN_SECTIONS: Readonly<Record<Exclude<RevisableDoc, "outline">, readonly string[]>> = {
  world: [],
  characters: [],
  synopsis: SYNOPSIS_SECTIONS,
  fandom: FANDOM_SECTION_TITLES,
};
/** A text shorter than this share of the old one is a part of it, not a new version. */
const WHOLE_SHARE = 0.6;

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
  kind: Exclude<RevisableDoc, "outline">,
  shown?: ShownSections,
): string {
  const { reply, ops: all, newLabels } = readSectionPatch(current, draft, kind);
  let ops = shown ? changesOfShown(current, all, shown) : all;
  const { wish } = draft;
  if (kind !== "synopsis") return mergeCanonSections(current, ops, { wish });
  if (ops.length === 0 && findBoldLabelBlocks(reply).length > 0) ops = [{ op: "update", name: MAINLINE, body: reply }];
  return withNewLabels(mergeCanonSections(current, ops, { mergeBody: mergeStorylineBody, wish }), newLabels);
}

/** Names of the changes for which the document has no section. */
export function unmatchedChanges(
  current: string,
  draft: SectionReply,
  kind: Exclude<RevisableDoc, "outline">,
): string[] {
  return updatesWithoutSection(current, readSectionPatch(current, draft, kind).ops);
}

function readSectionPatch(
  current: string,
  { text, truncated, wish }: SectionReply,
  kind: Exclude<RevisableDoc, "outline">,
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

/** Blocks go into the blocks that are there. Where either side has none, only a whole text may take the old one's place. */
function mergeStorylineBody(old: string, next: string): string {
  const isDivided = hasVolumeBlocks(old);
  const hasBlocks = findBoldLabelBlocks(next).length > 0;
  if (isDivided && hasBlocks) return mergeBoldLabelBlocks(old, next) ?? old;
  if (!isDivided && !hasBlocks) return next;
  return next.trim().length >= old.trim().length * WHOLE_SHARE ? next : old;
}
