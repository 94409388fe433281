/**
 * A chapter's number changes whenever the outline does; its id never does. The id stands in a marker, an HTML comment
 * at the end of the chapter's heading in "outline.md" and on the first line of its own file.
 */

const CHAPTER_ID_LENGTH = 8;
const CHAPTER_ID_ALPHABET = "abcdefghijklmnopqrstuvwxyz0123456789";

const CHAPTER_ID_RE = /^[a-z0-9]{8}$/;
/** Markers with other ids are read too, so that an id is only ever replaced on purpose. */
const MARKER = "<!--\\s*cid:([A-Za-z0-9_-]{1,32})\\s*-->";
const FILE_MARKER_RE = new RegExp(`^\\uFEFF?(?:[ \\t]*\\r?\\n)*[ \\t]*${MARKER}[ \\t]*(?:\\r?\\n|$)`);
const HEADING_MARKER_RE = new RegExp(`^${MARKER}$`);
const MAX_DRAWS = 100;

export function isChapterId(value: unknown): value is string {
  return typeof value === "string" && CHAPTER_ID_RE.test(value);
}

export function newChapterId(used: Iterable<string> = [], random: () => number = Math.random): string {
  const taken = used instanceof Set ? (used as ReadonlySet<string>) : new Set(used);
  for (let draw = 0; draw < MAX_DRAWS; draw++) {
    let id = "";
    while (id.length < CHAPTER_ID_LENGTH) id += CHAPTER_ID_ALPHABET[Math.floor(random() * CHAPTER_ID_ALPHABET.length)];
    if (!taken.has(id)) return id;
  }
  throw new Error("无法生成不冲突的章节 id：已用集合异常");
}

function marker(id: string): string {
  return `<!-- cid:${id} -->`;
}

/** Reads the marker line that opens a chapter file; `body` is everything after it. */
export function readChapterIdMarker(fileText: string): { id: string; body: string } | undefined {
  const match = FILE_MARKER_RE.exec(fileText);
  return match?.[1] ? { id: match[1], body: fileText.slice(match[0].length) } : undefined;
}

export function stripChapterIdMarker(fileText: string): string {
  return readChapterIdMarker(fileText)?.body ?? fileText;
}

/** The text with exactly one marker line in front. */
export function withChapterIdMarker(id: string, fileText: string): string {
  const body = stripChapterIdMarker(fileText.replace(/^\uFEFF/, "")).replace(/^(?:[ \t]*\r?\n)+/, "");
  return `${marker(id)}\n${body}`;
}

/** Takes the id marker off the end of a heading line; `id` is "" when there is none. */
export function readHeadingChapterId(line: string): { text: string; id: string } {
  // Looked for from the end: an open-ended pattern would be slow on long lines.
  const end = line.trimEnd();
  const start = end.endsWith("-->") ? end.lastIndexOf("<!--") : -1;
  const id = start >= 0 ? HEADING_MARKER_RE.exec(end.slice(start))?.[1] : undefined;
  return id ? { text: line.slice(0, start).trimEnd(), id } : { text: line, id: "" };
}

/** An outline or a report as people read it, line by line: ids stand behind headings or on a line of their own. */
export function withoutHeadingIds(text: string): string {
  return text.replace(/(?:^| )<!-- cid:[a-z0-9]{8} -->$/gm, "");
}

export function withHeadingChapterId(line: string, id: string): string {
  return `${readHeadingChapterId(line).text.trimEnd()} ${marker(id)}`;
}
