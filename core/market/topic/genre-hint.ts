/** The author's constraints and what reports say of other books are free text, in which genre words are looked for. */

const REFUSAL_RE = /^别|不(?:要|写|走|想|带|含|搞|碰)|没有|拒绝|避[免开]|禁止|讨厌/;

/** The text without what it refuses: "都市异能，不要言情" asks for no romance. */
export function wantedGenre(hint: string): string {
  let isRefusing = false;
  return hint.replace(/([、/]?)[^\s\p{P}\p{S}]+/gu, (whole, listMark: string) => {
    const piece = whole.slice(listMark.length);
    // A list goes on refusing: "不要言情、甜宠".
    isRefusing = REFUSAL_RE.test(piece) || (isRefusing && listMark !== "" && !/^[要写走只]/.test(piece));
    return isRefusing ? "" : whole;
  });
}
