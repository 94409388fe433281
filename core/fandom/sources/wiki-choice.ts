/** Which page of an encyclopedia is about the source work, and which of its categories hold the work's people. */

import { MOEGIRL_API } from "../../ai/settings/lookup-sources.ts";
import { splitNameParts } from "../../project/bible/person-names.ts";
import type { WikiHit } from "./wiki-api.ts";

const MIN_SCORE = 4;
const MIN_CATEGORY_SCORE = 6;
const CATEGORIES_TRIED = 3;
const LINKED_TITLES_MAX = 20;

const bare = (title: string) => splitNameParts(title).base;

/**
 * Undefined when no hit reaches 4. Snippet and genre add at most 3 together, so the title has to
 * match in some way; on a tie the earlier hit stays.
 */
export function pickWorkPage(sourceWork: string, genre: string, hits: readonly WikiHit[]): string | undefined {
  // Words of one character are dropped, as they would match by chance.
  const genreWords = genre.split(/[·/、,，\s]+/).filter((word) => word.length >= 2);
  let best: { title: string; score: number } | undefined;
  for (const { title, snippet } of hits) {
    let score = 0;
    if (title === sourceWork) score = 10;
    else if (bare(title) === sourceWork) score = 8;
    else if (title.startsWith(`${sourceWork}(`) || title.startsWith(`${sourceWork}（`)) score = 7;
    else if (title.includes(sourceWork) || (bare(title) && sourceWork.includes(bare(title)))) score = 4;
    if (/小说|漫畫|漫画|動畫|动画|游戏|遊戲|作品/.test(snippet)) score += 2;
    if (genreWords.some((word) => title.includes(word) || snippet.includes(word))) score += 1;
    if (score >= MIN_SCORE && score > (best?.score ?? 0)) best = { title, score };
  }
  return best?.title;
}

export function pickWorkCategories(sourceWork: string, categories: readonly string[]): string[] {
  const work = bare(sourceWork);
  // Every string includes the empty one, so without this each category would score 6 and pass.
  if (!work) return [];
  const score = (category: string) => {
    const isWork = category === work || bare(category.replace(/角色$/, "")) === work;
    // A category that merely speaks of people gets 5, under the 6 needed; the work's name has to
    // be in it.
    return (isWork ? 10 : category.includes(work) ? 6 : 0) + (/角色|人物/.test(category) ? 5 : 0);
  };
  return categories
    .map((category) => ({ category, score: score(category) }))
    .filter((scored) => scored.score >= MIN_CATEGORY_SCORE)
    .sort((a, b) => b.score - a.score)
    .slice(0, CATEGORIES_TRIED)
    .map(({ category }) => category);
}

/** Lists of people are members of the category, too. */
export function isPersonTitle(title: string): boolean {
  return !/(?:列表|一览|角色|人物)$/.test(title);
}

/**
 * The optional m admits the mobile host. The path ends at blanks, quotes and common Chinese marks,
 * but closing brackets and ASCII marks still come through and are cut later.
 */
const MOEGIRL_LINK_RE = new RegExp(
  `https?://m?${new URL(MOEGIRL_API).host.replaceAll(".", "\\.")}/([^\\s"'“”‘’<>，。；、]*)`,
  "gi",
);
const NAMESPACE_RE = /^(?:Category|分类|Template|模板|Special|特殊|File|文件|Help|帮助)[：:]/i;

/** Titles of the encyclopedia's pages to which a text links. */
export function moegirlTitlesFromLinks(text: string): string[] {
  // Differently written links to one page count once towards the limit.
  const titles = new Set<string>();
  for (const [, path = ""] of text.matchAll(MOEGIRL_LINK_RE)) {
    const title = titleOfPath(path);
    if (title) titles.add(title);
    if (titles.size === LINKED_TITLES_MAX) break;
  }
  return [...titles];
}

function titleOfPath(written: string): string {
  // Query and fragment go first, so that the closing marks stand at the end of what is left.
  const path = withoutClosingMarks(written.split(/[?#]/)[0] ?? "");
  if (/^(?:api|index)\.php/i.test(path)) return "";
  let title: string;
  try {
    title = decodeURIComponent(path);
  } catch {
    // A link cut off within an escape, such as %E8%B7, can't be decoded and is passed over.
    return "";
  }
  title = title.replace(/^zh(?:-(?:cn|tw|hk))?\//, "").replace(/\/{1,9}$/, "");
  // Tested after decoding and without the language prefix, so an encoded or prefixed category is
  // caught as well.
  return NAMESPACE_RE.test(title) ? "" : title.replaceAll("_", " ").trim();
}

/** What ends the sentence around a link, and the bracket around both. */
function withoutClosingMarks(path: string): string {
  let end = path.length;
  for (; end > 0; end--) {
    const last = path.charAt(end - 1);
    const opening = last === ")" ? "(" : last === "）" ? "（" : undefined;
    // A closing bracket stays if its opening one is in the path: 楚子航(龙族) is kept whole, while 路明非)
    // loses its last character.
    if (opening ? path.slice(0, end).includes(opening) : !/[.,;:!?]/.test(last)) break;
  }
  return path.slice(0, end);
}
