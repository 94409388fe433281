/** A model's changes to the sections of a document on their way into it. */
import type { Project } from "../../../src/platform/book/project.ts";
import type { DiffChoice } from "../../../src/platform/interaction.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import {
  askWhetherToKeep,
  type Keeps,
  keepAll,
  keepNone,
  questionOnShorter,
} from "../../project/canon/rest-question.ts";
import { type DocumentReview, reviewDocument } from "./document-generation.ts";

export interface ChangesReview extends Omit<DocumentReview, "isSeen"> {
  original: string;
  /** The author has chosen them beside it, and saw it without the text that they leave out. */
  isChosen?: true;
  /** What is to become of that text, where he needn't be asked. */
  keepsRest?: Keeps<ShorterText> | undefined;
}

/**
 * Asks the author what is to become of the old text that the changes leave out, shows him what he hasn't seen yet, and writes
 * it. `merge` makes the new document. Answers "unused" when he keeps all of his text, and the changes tell nothing new, or when
 * what he has chosen finds no place any more.
 */
export async function reviewChanges(
  ctx: ProjectContext,
  project: Project,
  { original, isChosen, keepsRest: known, ...review }: ChangesReview,
  merge: (document: string, keepsRest: Keeps<ShorterText>) => string,
): Promise<DiffChoice | "unused" | { problem: string }> {
  const answer = known ?? (await askAboutRest(ctx, original, merge));
  // Who closes the question gives up the version that he has chosen. If he has chosen none, the comparison is still to come.
  const keepsRest = answer ?? (isChosen ? undefined : keepAll);
  if (!keepsRest) return "reject";

  const withoutRest = merge(original, keepNone);
  const isSeen = isChosen === true && merge(original, keepsRest) === withoutRest;
  let isUnused = false;
  /** A device may say that it has failed when this stands in the file. */
  let made: string | undefined;
  const choice = await reviewDocument(ctx, project, { ...review, original, isSeen }, (document) => {
    const next = merge(document, keepsRest);
    const isChange = withoutRest !== original || merge(document, keepNone) !== document;
    isUnused = isChange && next === document && document !== made;
    if (next !== document) made = next;
    return next;
  });
  return choice === "accept" && isUnused ? "unused" : choice;
}

/** Nothing when the author closes the question. */
export function askAboutRest(
  ctx: ProjectContext,
  original: string,
  merge: (document: string, keepsRest: Keeps<ShorterText>) => string,
): Promise<Keeps<ShorterText> | undefined> {
  return askWhetherToKeep<ShorterText>(ctx, (keepsRest) => merge(original, keepsRest), questionOnShorter);
}
