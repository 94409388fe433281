/** How a model is asked for a part of the archive: as a planner, whose reply the program reads. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { GenerationRequest, OneShotResult } from "../ai/generation/generation-types.ts";
import { generateOnlyOneShot } from "../ai/generation/one-shot.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import type { Prompt } from "../craft/prompt.ts";
import { ROSTER_SUBFIELD_LABELS, subFieldLabel } from "../project/bible/fandom-roster.ts";
import { isAboutPerson, isNameAlone, withFieldsBelowNames, withPersonPart } from "../project/bible/person-lines.ts";
import type { Folding } from "../text/folded-lines.ts";
import { replyLines } from "../text/generated-document.ts";
import { splitLines } from "../text/lines.ts";
import { listItem, withPlainMarks } from "../text/list-marks.ts";
import { withKnownTitles, withTitlesInList } from "../text/reply-headings.ts";
import { withEntryLines } from "./replies/entry-tables.ts";
import { plainSectionTitle } from "./replies/reply-cleaning.ts";

export async function askArchivist(
  ctx: ProjectContext,
  prompt: Prompt,
  options: Omit<GenerationRequest, keyof Prompt | "baseline" | "merge" | "temperature"> & { temperature?: number },
  signal?: AbortSignal,
): Promise<OneShotResult> {
  const { temperaturePlanning: temperature } = getSettings(ctx);
  const result = await generateOnlyOneShot(ctx, { tier: "planning", temperature, ...prompt, ...options }, signal);
  return { ...result, text: archivistReply(result.text) };
}

const SECTION_TITLES = [
  ...["总体判断", "遗漏人物", "错误修正", "误收条目", "原作关键事件", "原作红线"],
  ...["原著信息", "势力与阵营", "关键设定", "关键剧情节点", "检索存疑"],
];

/** "**总体判断**：可靠" is a title, too, and what stands below it. */
const TITLE_LINE_RE = new RegExp(`^(?:- )?(${SECTION_TITLES.join("|")})(?:[：:](.*))?$`, "s");

/** The title of a section with a list below it. */
const LIST_TITLE_RE = new RegExp(
  `^\\s*(?:(?:-|\\d{1,2}\\.)\\s+)?(?:\\*\\*)?(${SECTION_TITLES.join("|")})(?:\\*\\*|[：:])*$`,
);

/** Nobody is called so: above it stands the name of an entry. */
const ABOUT_ENTRY_RE = /^(?:内容|参与者|经过|结果)\s?[：:]/;
const VERDICT_RE = /^(?:矛盾|相符|查不到)$/;

const FOLDING: Folding = {
  between: withArchivePart,
  standsAlone: (line, above) =>
    // Why an entry is corrected is no part of it.
    above.includes("｜") ? /^(?:理由|原因|说明|依据|来源|出处)\s?[：:]/.test(line) : isSubfield(line, above),
  isField: (name, below) =>
    ROSTER_SUBFIELD_LABELS.has(name) || VERDICT_RE.test(name) || isAboutPerson(below) || ABOUT_ENTRY_RE.test(below),
};

/** The parts of a correction have marks of their own. */
function withArchivePart(line: string, written: string): string {
  const part = written.replace(/^内容\s?[：:]\s?/, "");
  const [verdict = ""] = line.split(/[：｜]/, 1);
  if (VERDICT_RE.test(verdict)) return `${line.replace(/：$/, "")}｜${part}`;
  return /^(?:名单|设定|事件)[｜：][^：:]+$/.test(line) ? `${line}：${part}` : withPersonPart(line, part);
}

/** How he speaks, what he never does: such lines stay below him. */
function isSubfield(line: string, above: string): boolean {
  return subFieldLabel(line) !== null && !(above && isAboutPerson(line) && isNameAlone(above));
}

/** "**绝不**" above a list: without this word its lines would ask for what they forbid. */
function withListedLimits(lines: readonly string[]): string[] {
  let isBelow = false;
  return lines.map((line) => {
    const [, limit] = /^(?:#{1,6}\s?)?\**(必须|绝不)\**[：:]?\**$/.exec(line) ?? [];
    if (limit) isBelow = true;
    else if (line.trim() && listItem(line) === undefined) isBelow = false;
    if (limit) return `- ${limit}：`;
    return isBelow ? `  ${line}` : line;
  });
}

const BARE_ENTRY_RE = /^\p{L}[^：:，。！？]{0,30}[：:]\s*\S/u;

/** "沈青禾：青灯观弟子" above an indented list about her is an entry like the others, though none has a dash. */
function withListedNames(lines: readonly string[]): readonly string[] {
  const isBare = lines.some((line, at) => BARE_ENTRY_RE.test(line) && /^\s+-\s/.test(lines[at + 1] ?? ""));
  return isBare ? lines.map((line) => (BARE_ENTRY_RE.test(line) ? `- ${line}` : line)) : lines;
}

/** The reply as it was asked for: its readers know sections by their titles, entries by their dash, parts by "｜" alone. */
export function archivistReply(reply: string): string {
  const written = splitLines(withEntryLines(withPlainMarks(reply)));
  const listed = withListedNames(withTitlesInList(written, (_, below) => isAboutPerson(below)));
  const titled = withListedLimits(splitLines(withFieldsBelowNames(listed.join("\n")))).map((line) =>
    line.replace(LIST_TITLE_RE, "## $1"),
  );
  const lines = replyLines(titled.join("\n"), FOLDING);
  const sections = lines.map((line) => bulletedEntry(line).replace(TITLE_LINE_RE, "## $1\n$2"));
  return withPlainKinds(withKnownTitles(sections.join("\n"), SECTION_TITLES));
}

const KIND_RE =
  /^((?:- ?)?(?:(?:矛盾|相符|查不到)\s?[｜|])?)\s?(?:【(名单|设定|事件)】|(名单|设定|事件)(?=\s?[：:｜|]))[\s：:｜|]{0,4}(?=[^\s：:｜|])(.*)$/s;
/** A name, with what stands in brackets behind it, in front of another bar. */
const NAME_BEFORE_BAR_RE = /^([^：:｜（(]+(?:[（(][^（()）]*[）)])?)｜(?=.)/s;

/** "【名单】楚子航：会长" and "名单｜楚子航｜会长" are the correction "名单｜楚子航：会长". An entry needs no word for what it is. */
function withPlainKinds(reply: string): string {
  let isCorrection = false;
  const lines = splitLines(reply).map((line) => {
    const title = plainSectionTitle(line);
    if (title !== null) isCorrection = title === "错误修正" || title === "误收条目";
    const [, opening = "", bracketed, bare = "", written = ""] = KIND_RE.exec(line) ?? [];
    if (!written) return line;
    const kind = bracketed ?? bare;
    const text = written.replace(/\s*[|｜]\s*/g, "｜");
    // A verdict has a bar between all its parts.
    const verdict = opening.replace(/\s?[｜|]/, "｜");
    if (verdict.endsWith("｜")) return `${verdict}${kind}｜${text.includes("｜") ? text : text.replace(/[：:]/, "｜")}`;
    if (isCorrection) return `${opening}${kind}｜${text.replace(NAME_BEFORE_BAR_RE, "$1：")}`;
    return /^[^：:]{1,30}[：:]/.test(text) ? `${opening}${text}` : line;
  });
  return lines.join("\n");
}

/** "1. 楚子航：会长", "- （2）诺诺：师姐", "3. 路明非——新生" */
function bulletedEntry(line: string): string {
  return line.replace(/^(?:- )?\d{1,2}\.\s*(?=[^0-9\s：:｜][^：:｜]{0,29}(?:[：:｜]|——))/, "- ");
}

/** The reply, where the author has not cancelled: that ends the whole pass, so it is thrown. */
export function unlessCancelled(result: OneShotResult): OneShotResult {
  if (result.error?.kind === "aborted") throw result.error;
  return result;
}

/** Names as examples in a notice: the first few, and whether there are more. */
export function exampleNames(names: readonly string[], most = 3): string {
  const examples = names.slice(0, most).map((name) => `「${name}」`);
  return examples.join("、") + (names.length > most ? " 等" : "");
}
