/** What the author chose on the export page, remembered for each book while the program runs. */
import { bookMemory } from "../../platform/book/book-memory.ts";
import type { ExportBook, ExportRange } from "./export-book.ts";
import { sanitizeFileStem } from "./export-names.ts";
import { deriveSubmissionTags } from "./submission/tags.ts";

export interface ExportChoices {
  fileStem: string;
  range: ExportRange;
  /** Of the sample chapters in the submission package. */
  submissionRange: ExportRange;
  synopsis: string;
  tagsText: string;
}

const choicesByBook = bookMemory<ExportChoices>();

/** One record for each book, which the page changes in place. */
export function exportChoices({ root, title, premise }: ExportBook): ExportChoices {
  let choices = choicesByBook.get(root);
  if (!choices) {
    choices = {
      fileStem: sanitizeFileStem(title),
      range: "all",
      submissionRange: "first3",
      synopsis: premise.summary.trim(),
      tagsText: deriveSubmissionTags(premise).join("，"),
    };
    choicesByBook.set(root, choices);
  }
  return choices;
}
