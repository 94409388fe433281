/** Where in the book a finding is to be seen. */
import { columnAtOffset, lineAtOffset } from "../../text/positions.ts";

/** Line and character count from 0. */
export interface IssueOccurrence {
  chapter: number;
  line: number;
  character: number;
  length: number;
}

/** A chapter as scanners read it. */
export interface ChapterText {
  index: number;
  content: string;
}

export function occurrenceAt({ index, content }: ChapterText, start: number, length: number): IssueOccurrence {
  return { chapter: index, line: lineAtOffset(content, start), character: columnAtOffset(content, start), length };
}
