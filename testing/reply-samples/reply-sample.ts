/** A reply as a model gives it when it follows its prompt, and the record that our reader makes of it. */

export interface ReplySample {
  /** The prompt's name in the library, with what sets this variant apart. */
  name: string;
  prompt: string;
  /** What the reader looks for. While these words stand in the prompt, the sample still belongs to it. */
  fixedWords: readonly string[];
  reply: string;
  read(reply: string): unknown;
  record: unknown;
  /** The author is told to ask again when the headings came on another level. */
  needsHeadingLevel?: true;
}
