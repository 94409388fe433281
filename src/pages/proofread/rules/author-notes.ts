/** Words to the reader that don't belong into the text. Whether they go is the author's decision. */
import type { ProofFinding } from "./finding.ts";

/** 求推荐信的人排成了长队: that is told, not asked. */
const NOTE_RE =
  /^(?:(?:作者的话|作者话|作者有话说|PS|P\.S\.)(?:[:：\s]|$)|求(?:收藏|推荐|月票|订阅|打赏|追读)(?![的信人家者号品]))/i;

export function findAuthorNotes(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  for (let start = 0; start < text.length; ) {
    const next = text.indexOf("\n", start);
    const end = next < 0 ? text.length : next;
    let first = start;
    while (" \t　".includes(text.charAt(first)) && first < end) first++;
    if ("作求Pp".includes(text.charAt(first)) && first < end && NOTE_RE.test(text.slice(first, end))) {
      const message = "正文里夹了作者附言/求票话术，投稿与平台发布前建议删掉";
      findings.push({ rule: "authorNote", severity: "warning", message, start: first, end });
    }
    start = end + 1;
  }
  return findings;
}
