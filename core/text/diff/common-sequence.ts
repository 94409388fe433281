/** The longest common subsequence of two lists, as the steps that lead from the old list to the new one. */

export type SequenceStep = "equal" | "delete" | "insert";

/** Where several ways are equally long, old entries leave before new ones come. Costs old × new cells. */
export function sequenceSteps(old: readonly string[], next: readonly string[]): SequenceStep[] {
  const ids = new Map<string, number>();
  const idOf = (text: string) => {
    const known = ids.get(text);
    if (known !== undefined) return known;
    ids.set(text, ids.size);
    return ids.size - 1;
  };
  const a = Int32Array.from(old, idOf);
  const b = Int32Array.from(next, idOf);
  const width = b.length + 1;
  const table = new Int32Array((a.length + 1) * width);
  const cell = (index: number) => table[index] as number;
  for (let i = 1; i <= a.length; i++) {
    const row = i * width;
    const id = a[i - 1];
    for (let j = 1; j <= b.length; j++) {
      const at = row + j;
      table[at] = id === b[j - 1] ? cell(at - width - 1) + 1 : Math.max(cell(at - width), cell(at - 1));
    }
  }
  const steps: SequenceStep[] = [];
  let i = a.length;
  let j = b.length;
  while (i > 0 || j > 0) {
    const at = i * width + j;
    if (i > 0 && j > 0 && a[i - 1] === b[j - 1]) {
      steps.push("equal");
      i--;
      j--;
    } else if (i > 0 && (j === 0 || cell(at - width) >= cell(at - 1))) {
      steps.push("delete");
      i--;
    } else {
      steps.push("insert");
      j--;
    }
  }
  return steps.reverse();
}
