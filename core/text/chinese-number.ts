/** Numbers as Chinese authors write them in headings: 十二, 一百零五, 两万三千. */

const DIGITS = new Map([..."零一二三四五六七八九"].map((digit, value) => [digit, value]));
DIGITS.set("〇", 0).set("两", 2);
const UNITS = new Map([
  ["十", 10],
  ["百", 100],
  ["千", 1000],
]);

/** A whole number written in digits or in numerals, never in both; null for anything else. */
export function parseChineseNumber(text: string): number | null {
  const trimmed = text.trim();
  if (trimmed === "") return null;
  if (/^[0-9]+$/.test(trimmed)) return Number(trimmed);
  let total = 0;
  let section = 0;
  let pending = 0;
  for (const character of trimmed) {
    const digit = DIGITS.get(character);
    const unit = UNITS.get(character);
    if (digit !== undefined) {
      pending = digit;
    } else if (unit !== undefined) {
      section += (pending || 1) * unit;
      pending = 0;
    } else if (character === "万") {
      total += (section + pending || 1) * 10000;
      section = 0;
      pending = 0;
    } else {
      return null;
    }
  }
  return total + section + pending;
}
