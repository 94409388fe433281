/** Offsets of a text as lines and characters, both counted from 0, as the reading and editing views count them. */

export interface TextPosition {
  line: number;
  character: number;
}

export function lineStarts(text: string): number[] {
  const starts = [0];
  for (let i = 0; i < text.length; i++) {
    const code = text.charCodeAt(i);
    if (code === 0x0a || (code === 0x0d && text.charCodeAt(i + 1) !== 0x0a)) starts.push(i + 1);
  }
  return starts;
}

/** The last line that does not begin after the offset. */
export function positionAt(starts: readonly number[], offset: number): TextPosition {
  let low = 0;
  let high = starts.length - 1;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if ((starts[middle] ?? 0) <= offset) low = middle;
    else high = middle - 1;
  }
  return { line: low, character: offset - (starts[low] ?? 0) };
}

/** Scanners ask for hit after hit of one chapter: its lines are looked up once, not once for each hit. */
let latest = { text: "", starts: [0] };

function positionIn(text: string, offset: number): TextPosition {
  if (latest.text !== text) latest = { text, starts: lineStarts(text) };
  return positionAt(latest.starts, offset);
}

export function lineAtOffset(text: string, offset: number): number {
  return positionIn(text, offset).line;
}

export function columnAtOffset(text: string, offset: number): number {
  return positionIn(text, offset).character;
}
