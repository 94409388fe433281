/** How the replies of topic development are read: labelled pieces, several to a line or one line each. */

/** Shorter than any sentence that happens to hold a colon. */
const LABEL_MAX_LENGTH = 12;

export interface LabelledValue {
  /** Without the remarks in brackets; "" for a piece without a label. */
  label: string;
  value: string;
}

export function splitSemicolons(text: string): string[] {
  return text
    .split(/[；;]/)
    .map((piece) => piece.trim())
    .filter(Boolean);
}

/** "目标：进城；冲突：城门已落锁" as pairs. Pieces without a label or a value are left out. */
export function inlineLabelPairs(text: string): LabelledValue[] {
  return splitSemicolons(text).flatMap((piece) => {
    const separator = piece.search(/[：:—]/);
    const label = piece.slice(0, Math.max(0, separator)).trim();
    const value = piece
      .slice(separator)
      .replace(/^(?:[：:]|—{1,2})/, "")
      .trim();
    const bare = withoutBrackets(label);
    return label.length <= LABEL_MAX_LENGTH && bare && value ? [{ label: bare, value }] : [];
  });
}

/** Every list line of the text; one without a colon is a value alone. */
export function labelledListLines(lines: readonly string[]): LabelledValue[] {
  return lines.flatMap((line) => {
    const text = line.trim();
    if (!/^[-*]/.test(text)) return [];
    const content = text.slice(1).trim();
    const colon = content.search(/[：:]/);
    if (colon < 0) return [{ label: "", value: content }];
    return [{ label: withoutBrackets(content.slice(0, colon)), value: content.slice(colon + 1).trim() }];
  });
}

export function findLabelValue(pairs: readonly LabelledValue[], wanted: RegExp, unwanted?: RegExp): string {
  const found = pairs.find(({ label, value }) => value && wanted.test(label) && !unwanted?.test(label));
  return found?.value ?? "";
}

function withoutBrackets(label: string): string {
  return label.replace(/[（(][^）)]*[）)]/g, "").trim();
}
