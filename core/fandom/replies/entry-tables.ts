/** Entries, corrections and verdicts that a model gives as the rows of a table, as the lines that were asked for. */
import { type TableCell, withoutTables } from "../../text/reply-tables.ts";

const VERDICT_RE = /^(?:矛盾|相符|查不到)$/;
const KIND_RE = /^【?(?:原作|关键|人物)*(名单|人物|设定|事件)】?$/;
/** Why an entry is corrected, and what it said before, is no part of it. */
const ASIDE_RE = /理由|原因|依据|来源|出处|证据|说明|备注|^(?:问题|原(?!作|著)|草稿|旧|现有|修改前|修正前|错误)/;
const CORRECTED_RE = /修正|更正|正确|改为|修改后/;

export function withEntryLines(reply: string): string {
  return withoutTables(reply, entryLines);
}

function entryLines(row: readonly TableCell[]): string[] {
  const cells = row.map(({ label, value }) => ({ label, value: value.replaceAll("**", "").trim() }));
  const take = (pattern: RegExp) => {
    const at = cells.findIndex(({ value }) => pattern.test(value));
    return at < 0 ? "" : (cells.splice(at, 1)[0]?.value ?? "");
  };
  const verdict = take(VERDICT_RE);
  // 人物 may be an entry's own name where nothing else is told of it.
  const kind = cells.length > 1 || verdict ? (KIND_RE.exec(take(KIND_RE))?.[1] ?? "").replace("人物", "名单") : "";
  const [name, ...about] = cells;
  if (!name) return [];
  const isCorrected = about.some(({ label }) => CORRECTED_RE.test(label));
  if (!verdict && !kind && !isCorrected) return listedEntry(name.value, about);
  const told = about.filter(({ label, value }) => !ASIDE_RE.test(label) && !/^(?:无|[-—/]+)$/.test(value));
  // Without another column, 说明 is what the entry should say; of a contradiction it may be the reason alone.
  const explained = verdict ? undefined : about.find(({ label }) => label === "说明");
  const text = (told.find(({ label }) => CORRECTED_RE.test(label)) ?? told[0] ?? explained)?.value ?? "";
  const parts = [verdict, kind, name.value].filter(Boolean).join("｜");
  return [`- ${parts}${text && (verdict ? "｜" : "：")}${text}`];
}

/** What is told of somebody stands below him, under its label. */
function listedEntry(name: string, [first, ...others]: readonly TableCell[]): string[] {
  const isRemark = ({ label }: TableCell) => /^(?:备注|说明|存疑)$/.test(label);
  const remarks = others.filter(isRemark).map(({ value }) => (/^（.*）$/.test(value) ? value : `；${value}`));
  const fields = others.filter((cell) => !isRemark(cell)).map(({ label, value }) => `  - ${label}：${value}`);
  return [`- ${name}${first ? `：${first.value}${remarks.join("")}` : ""}`, ...fields];
}
