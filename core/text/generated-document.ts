/**
 * The document that a model's reply holds. Models open with a polite line, put a fence around the whole, and set headings
 * and labels in bold: the author would find all that in his files, and no reader of ours knows a label with stars.
 */
import { withoutFenceLines } from "./code-fence.ts";
import { splitLines } from "./lines.ts";

export function generatedDocument(reply: string): string {
  const lines = splitLines(withoutFenceLines(reply)).map((line) => (/^#{1,6}\s/.test(line) ? withoutBold(line) : line));
  const first = lines.findIndex((line) => /^##?\s/.test(line));
  return lines.slice(Math.max(0, first)).join("\n").trim();
}

/** The same for a reply that holds the sections alone: the document keeps the title that it has. */
export function generatedSections(reply: string, current: string): string {
  const text = generatedDocument(reply);
  const title = /^#\s[^\r\n]*/.exec(current.trimStart())?.[0].trimEnd();
  return title && !/^#\s/.test(text) ? `${title}\n\n${text}` : text;
}

/** The same for a document made of field lines. Stars within a value are somebody's, and stay. */
export function generatedLedger(reply: string): string {
  return plainLines(generatedDocument(reply)).join("\n");
}

/** The lines of a reply that lists changes, one a line: fences and stars would become part of a name or a value. */
export function replyLines(reply: string): string[] {
  return splitLines(withoutBold(withoutFenceLines(reply)));
}

/** The lines of a reply or a report for whoever looks for headings and labels in them: neither has stars. */
export function plainLines(text: string): string[] {
  return splitLines(text).map((line) => (/^#{1,6}\s/.test(line) ? withoutBold(line) : withPlainLabel(line)));
}

function withPlainLabel(line: string): string {
  const [, bullet, label, value] = /^([-*]\s*)\*\*([^*：:]+)(?:\*\*[：:]|[：:]\*\*)(.*)$/s.exec(line) ?? [];
  return label === undefined ? line : `${bullet}${label}：${value}`;
}

export function withoutBold(text: string): string {
  return text.replaceAll("**", "");
}
