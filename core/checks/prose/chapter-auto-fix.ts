/** Repairs a chapter of a batch before it is saved, so that an unattended night leaves less to mend. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { generateOnlyOneShot } from "../../ai/generation/one-shot.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import type { PersonaDocs } from "../../project/bible/persona-docs.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { generatedProse } from "../../text/generated-prose.ts";
import { lineSpans } from "../../text/lines.ts";
import { countWords } from "../../text/word-count.ts";
import { scanDegeneration } from "./degeneration.ts";
import { checkDialogueRatio } from "./density-rules.ts";
import type { LintOptions } from "./lint-options.ts";
import { normalizeEllipses, type ProseFix } from "./prose-fixes.ts";
import { dialogueSpans, type TextSpan } from "./speech-spans.ts";

interface AutoFixInput {
  chapter: Pick<OutlineChapter, "index" | "title">;
  /** As the author, or the batch for him, has accepted it. */
  text: string;
  lintOptions: LintOptions;
  persona: PersonaDocs;
  signal: AbortSignal;
}

/** Never fails: what can't be repaired stays as it was. */
export async function autoFixChapterLint(ctx: ProjectContext, input: AutoFixInput): Promise<ProseFix> {
  const fixed = normalizeEllipses(input.text);
  const balanced = await balanceDialogue(ctx, input, fixed.text);
  return balanced ? { text: balanced.text, notes: [...fixed.notes, ...balanced.notes] } : fixed;
}

/** Has the paragraph rewritten that does most to put the share of speech outside the author's limits. */
async function balanceDialogue(
  ctx: ProjectContext,
  { chapter, lintOptions, persona, signal }: AutoFixInput,
  text: string,
): Promise<ProseFix | undefined> {
  const imbalance = checkDialogueRatio({ text, words: countWords(text) }, lintOptions);
  if (!imbalance) return undefined;
  const isOver = imbalance.direction === "over";
  const target = heaviestParagraph(text, isOver);
  if (!target) return undefined;
  const share = `本章对白占比约 ${Math.round(imbalance.percent)}%`;
  const instruction = isOver
    ? `${share}，超过上限 ${lintOptions.dialogueMaxPercent}%。请把下面这段对白改写为以叙述为主：保留情节信息与说话要点，压缩直接引语，最多保留一两句最关键的台词。`
    : `${share}，低于下限 ${lintOptions.dialogueMinPercent}%。请把下面这段叙述改写为以对白推进的场景：让角色通过对话呈现其中的关键信息，情节走向不变。`;

  const { buildRewritePrompt, surroundingOf } = await import("../rewrite/rewrite-prompt.ts");
  const before = text.slice(0, target.start);
  const after = text.slice(target.end);
  const selectedText = text.slice(target.start, target.end);
  const request = {
    ...buildRewritePrompt({
      ...persona,
      selectedText,
      mode: "instruction",
      instruction,
      surrounding: surroundingOf(before, after),
    }),
    label: `第${chapter.index}章 ${chapter.title}（lint 定向修复）`,
    temperature: getSettings(ctx).temperaturePolish,
    tier: "cheap",
  } as const;
  const result = await generateOnlyOneShot(ctx, request, signal, false);
  const rewritten = result.ok && !result.truncated ? generatedProse(result.text) : "";
  // A polite refusal is a reply, too.
  const isProse = !scanDegeneration({ index: chapter.index, content: rewritten }).some(
    ({ severity }) => severity === "blocking",
  );
  if (!rewritten || !isProse) return undefined;
  const note = `对白占比${isOver ? "超上限" : "低于下限"}，已对目标段定向改写`;
  return { text: before + indentedLike(selectedText, rewritten) + after, notes: [note] };
}

/** Models leave out the indent of a paragraph, or give it to all but the first. */
function indentedLike(paragraph: string, rewritten: string): string {
  const indent = /^[ \t　]*/.exec(paragraph)?.[0] ?? "";
  const lines = rewritten.split("\n").map((line) => line.trim());
  return lines.map((line) => line && indent + line).join("\n");
}

/** The line with the most speech, or with the most of everything else. */
function heaviestParagraph(text: string, bySpeech: boolean): TextSpan | undefined {
  const speech = dialogueSpans(text);
  let next = 0;
  let heaviest: TextSpan | undefined;
  let most = 0;
  for (const { start, end } of lineSpans(text)) {
    while ((speech[next]?.end ?? Number.POSITIVE_INFINITY) <= start) next++;
    let spoken = 0;
    for (let at = next; (speech[at]?.start ?? end) < end; at++) {
      const { start: from = end, end: to = end } = speech[at] ?? {};
      spoken += countWords(text.slice(Math.max(start, from), Math.min(end, to)));
    }
    const weight = bySpeech ? spoken : countWords(text.slice(start, end)) - spoken;
    if (weight > most) {
      most = weight;
      heaviest = { start, end };
    }
  }
  return heaviest;
}
