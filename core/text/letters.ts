/** A text's letters and digits alone: what two notations of one thing have in common. 第3卷：沉岛 is 第3卷沉岛. */
export function lettersOf(text: string): string {
  return text.replace(/[^\p{L}\p{N}]/gu, "");
}
