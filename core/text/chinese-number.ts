/** Numbers as Chinese authors write them in headings: 十二, 一百零五, 两万三千, or digit by digit 一〇五. */

const DIGITS = new Map([..."零一二三四五六七八九"].map((digit, value) => [digit, value]));
DIGITS.set("〇", 0).set("两", 2);
const UNITS = new Map([
  ["十", 10],
  ["百", 100],
  ["千", 1000],
]);

/**
 * A number in digits or in numerals, for use inside other patterns. Its length is limited, so that none of them goes
 * through a long run of digits again from each digit.
 */
export const NUMERAL_PATTERN = "(?:[0-9]{1,15}|[两〇零一二三四五六七八九十百千]{1,15})";

/** A whole number written in digits or in numerals, never in both; null for anything else. */
export function parseChineseNumber(text: string): number | null {
  const trimmed = text.trim();
  if (trimmed === "") return null;
  if (/^[0-9]+$/.test(trimmed)) return Number(trimmed);
  const digits = [...trimmed].map((character) => DIGITS.get(character));
  if (!digits.includes(undefined)) return Number(digits.join(""));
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

/** A number of days or years. Two numerals side by side are no 23 there, but "two or three": the latter counts. */
export function parseChineseAmount(text: string): number | null {
  return parseChineseNumber(/^[一二两三四五六七八九]{2}$/.test(text) ? text.slice(1) : text);
}
