/** Free text that the author adds to a request is cut before it is used, so that a pasted book cannot fill a prompt. */

/** Longest instruction, in characters. */
export const INSTRUCTION_MAX = 4000;
/** Longest inspiration text, in characters. */
export const INSPIRATION_MAX = 2000;
