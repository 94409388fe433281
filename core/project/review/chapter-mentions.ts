/** Reports on the book name its chapters by number, in lists and in the middle of a sentence. */

/** Further apart, two numbers are no range but a slip. */
const RANGE_MAX = 200;

/** The chapters that a text names, such as 第3章、第7~9章, each once. */
export function parseChapterList(text: string): number[] {
  const chapters = new Set<number>();
  const closedUp = text
    .replace(/\s+/g, " ")
    .replace(/ ?([~～—–至到-]) ?/g, "$1")
    .replace(/第 /g, "第")
    .replace(/ 章/g, "章");
  for (const piece of closedUp.split(/[、,，;； ]/)) {
    const [, from, to = from] = /^第?([0-9]+)章?(?:[~～—–至到-]第?([0-9]+)章?)?$/.exec(piece) ?? [];
    const [first, last] = [Number(from), Number(to)];
    if (!(first <= last && last - first <= RANGE_MAX)) continue;
    for (let chapter = first; chapter <= last; chapter++) if (chapter > 0) chapters.add(chapter);
  }
  return [...chapters];
}

/** Not 原作第3章 or 《青灯录》第3章: those are another book's. */
const MENTION_RE = /(?<!原[作著]|》)第([0-9]+(?:[、~～—-][0-9]+)*)章/g;

/** The report with its chapters by their new numbers. What it quotes is the book's own text, and stays. */
export function renumberMentions(report: string, numbers: ReadonlyMap<number, number | null>): string {
  return report.replace(/^(?!- 引文：).*$/gm, (line) =>
    line.replace(MENTION_RE, (whole, list: string) => {
      const old = parseChapterList(list);
      const now = old.flatMap((chapter) => (numbers.has(chapter) ? (numbers.get(chapter) ?? []) : chapter));
      if (now.length === old.length && now.every((chapter, at) => chapter === old[at])) return whole;
      return now.length > 0 ? `第${listOf(now)}章` : "已删的章";
    }),
  );
}

/** 3、7~9 */
function listOf(chapters: readonly number[]): string {
  const runs: [first: number, last: number][] = [];
  for (const chapter of chapters) {
    const run = runs.at(-1);
    if (run?.[1] === chapter - 1) run[1] = chapter;
    else runs.push([chapter, chapter]);
  }
  return runs.map(([first, last]) => (first === last ? first : `${first}~${last}`)).join("、");
}
