/** How a model is asked for a part of the archive: as a planner, whose reply the program reads. */
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { GenerationRequest, OneShotResult } from "../ai/generation/generation-types.ts";
import { generateOnlyOneShot } from "../ai/generation/one-shot.ts";
import { getSettings } from "../ai/settings/settings-model.ts";
import type { Prompt } from "../craft/prompt.ts";
import { replyLines } from "../text/generated-document.ts";
import { splitLines } from "../text/lines.ts";
import { withKnownTitles } from "../text/reply-headings.ts";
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

/** The reply as it was asked for: its readers know sections by their titles, entries by their dash, parts by "｜" alone. */
export function archivistReply(reply: string): string {
  const lines = replyLines(reply).map((line) =>
    /^-? ?(?:名单|设定|事件|矛盾|相符|查不到)\s*\|/.test(line) ? line.replace(/\s*\|\s*/g, "｜") : line,
  );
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
    if (/[｜|]/.test(opening)) return `${opening}${kind}｜${text.includes("｜") ? text : text.replace(/[：:]/, "｜")}`;
    if (isCorrection) return `${opening}${kind}｜${text.replace(NAME_BEFORE_BAR_RE, "$1：")}`;
    return /^[^：:]{1,30}[：:]/.test(text) ? `${opening}${text}` : line;
  });
  return lines.join("\n");
}

/** "1. 楚子航：会长", "- （2）诺诺：师姐" */
function bulletedEntry(line: string): string {
  return line.replace(/^(?:- )?[（(]?[0-9]{1,2}[.、．)）]\s*(?=[^0-9\s：:｜][^：:｜]{0,29}[：:｜])/, "- ");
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
