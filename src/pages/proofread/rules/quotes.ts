/** Speech in straight quotation marks. Which of two marks opens is only sure where a line comes out even. */
import { hasHan, isAsciiWord, type ProofFinding } from "./finding.ts";

export function findStraightQuotes(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  for (let at = text.indexOf('"'); at >= 0; ) {
    const start = text.lastIndexOf("\n", at) + 1;
    const next = text.indexOf("\n", at);
    const end = next < 0 ? text.length : next;
    findings.push(...findingsInLine(text.slice(start, end), start));
    at = text.indexOf('"', end);
  }
  return findings;
}

function findingsInLine(line: string, offset: number): ProofFinding[] {
  const pairs = pairQuotes(line);
  if (!pairs) return uncertainQuotes(line, offset);
  const message = "对白用了英文直引号，建议改为中文引号「“”」";
  return pairs.flatMap(([opening, closing]) =>
    [[opening, "“"] as const, [closing, "”"] as const].flatMap(([at, replacement]): ProofFinding[] => {
      const start = offset + at;
      if (line[at] !== '"') return [];
      return [{ rule: "quoteWidth", severity: "warning", message, start, end: start + 1, replacement }];
    }),
  );
}

/** A straight mark closes the speech that is open, else it opens one. Undefined where that leads to no sense. */
function pairQuotes(line: string): [opening: number, closing: number][] | undefined {
  const pairs: [number, number][] = [];
  let opening = -1;
  for (const { 0: mark, index } of line.matchAll(/["“”]/g)) {
    const isOpen = opening >= 0;
    // A program's own: print("你好"), name="林舟".
    if (mark === '"' && !isOpen && /[(=]/.test(line.charAt(index - 1))) return [];
    if (isOpen ? mark === "“" : mark === "”") return undefined;
    // 他说：" opens: the speech began in the paragraph above. And 27" is a size.
    if (mark === '"' && (isOpen ? /[：:]/ : /[0-9]/).test(line.charAt(index - 1))) return undefined;
    if (mark === '"' && isAsciiWord(line.charAt(index - 1)) && isAsciiWord(line.charAt(index + 1))) return undefined;
    if (isOpen) {
      const isStraight = mark === '"' || line[opening] === '"';
      if (isStraight && !hasHan(line.slice(opening, index))) return undefined;
      pairs.push([opening, index]);
      opening = -1;
    } else opening = index;
  }
  return opening < 0 ? pairs : undefined;
}

function uncertainQuotes(line: string, offset: number): ProofFinding[] {
  const message = "半角引号没有配对，请人工确认这句对白的引号";
  return [...line.matchAll(/"/g)].flatMap(({ index }): ProofFinding[] => {
    if (!hasHan(line.charAt(index - 1)) && !hasHan(line.charAt(index + 1))) return [];
    const start = offset + index;
    return [{ rule: "quoteWidth", severity: "info", message, start, end: start + 1 }];
  });
}
