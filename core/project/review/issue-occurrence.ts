/** Where in the book a finding is to be seen. Line and character count from 0. */
export interface IssueOccurrence {
  chapter: number;
  line: number;
  character: number;
  length: number;
}
