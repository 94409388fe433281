/** The genre templates that a new book can start from: those that come with the program, and any the author adds. */
import { type GenreTemplate, parseGenreTemplate } from "../../../core/project/bible/genre-template.ts";
import { compareChinese } from "../../../core/text/collation.ts";
import { collapseBlanks } from "../../../core/text/one-line.ts";
import { truncateWithEllipsis } from "../../../core/text/word-count.ts";
import type { ProjectContext } from "../platform-adapter.ts";
import { ASSET_TEMPLATES_DIR } from "../project-layout.ts";
import { joinPath } from "../store-paths.ts";

/** The built-in ones, in the order in which they are offered. */
const GENRE_TEMPLATE_ORDER = [
  "xuanhuan.md",
  "dushi.md",
  "xihuan.md",
  "wuxianliu.md",
  "yanqing.md",
  "yanqing-emotion.md",
  "niandai.md",
  "guyan.md",
];

const BLURB_LENGTH = 8;

/** None when they can't be read: a book can do without. */
export async function listGenreTemplates({ adapter: { fs }, assetRoot }: ProjectContext): Promise<GenreTemplate[]> {
  if (!assetRoot) return [];
  const folder = joinPath(assetRoot, ASSET_TEMPLATES_DIR);
  try {
    const entries = await fs.readDir(folder);
    const names = entries
      .filter(({ name, isDirectory }) => !isDirectory && name.endsWith(".md"))
      .map(({ name }) => name);
    const texts = await Promise.all(names.sort(byDisplayOrder).map((name) => fs.readFile(joinPath(folder, name))));
    return texts.flatMap((text) => parseGenreTemplate(text) ?? []);
  } catch {
    return [];
  }
}

function byDisplayOrder(a: string, b: string): number {
  const place = (name: string) => GENRE_TEMPLATE_ORDER.indexOf(name) + 1 || Number.POSITIVE_INFINITY;
  return place(a) === place(b) ? compareChinese(a, b) : place(a) - place(b);
}

/** What the author chooses from. */
export function genreTemplatePickItems(
  templates: readonly GenreTemplate[],
): { label: string; template: GenreTemplate }[] {
  return templates.map((template) => {
    const short = truncateWithEllipsis(collapseBlanks(template.blurb), BLURB_LENGTH);
    return { label: short ? `${template.name} · ${short}` : template.name, template };
  });
}
