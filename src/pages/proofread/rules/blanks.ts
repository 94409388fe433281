/** Blanks where Chinese has none. Those around a line belong to its layout, and are no matter for proofreading. */
import { isAsciiWord, isChinese, type ProofFinding } from "./finding.ts";

export function findStrayBlanks(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  /** End of the last line that was looked at, and whether its blanks are columns. */
  let lineEnd = -1;
  let isTable = false;
  for (const { 0: run, index: start } of text.matchAll(/[ \t　]+/g)) {
    const end = start + run.length;
    const [before, after] = [text.charAt(start - 1), text.charAt(end)];
    if (before === "" || before === "\n" || after === "" || after === "\n") continue;
    const isWide = run.includes("　");
    if (!isWide && !(isChinese(before) && isChinese(after))) continue;
    if (start > lineEnd) {
      const next = text.indexOf("\n", end);
      lineEnd = next < 0 ? text.length : next;
      isTable = hasTwoColons(text.slice(text.lastIndexOf("\n", start) + 1, lineEnd));
    }
    if (isTable) continue;
    const finding = { rule: "cjkSpace", severity: "info", replacement: "" } as const;
    if (!isWide) {
      findings.push({ ...finding, message: "中文之间多了空格，建议删掉", start, end });
      continue;
    }
    // 力量 12　敏捷 8: without the blank, a number or a foreign word runs into the next one.
    const isNeeded = isAsciiWord(before) || isAsciiWord(after);
    for (let at = start; at < end; at++) {
      if (text[at] !== "　") continue;
      const place = { start: at, end: at + 1 };
      if (isNeeded) {
        findings.push({ rule: "cjkSpace", severity: "info", message: "正文里有全角空格，请人工确认", ...place });
      } else findings.push({ ...finding, message: "正文里有全角空格，建议删掉", ...place });
    }
  }
  return findings;
}

/** "姓名：林舟  种族：人族": there the blanks keep the fields apart. */
function hasTwoColons(line: string): boolean {
  return /[：:][^：:]*[：:]/.test(line);
}
