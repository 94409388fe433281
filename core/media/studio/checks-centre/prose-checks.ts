/** What rules can find in the prose itself: text gone wrong, phrases of a machine, slips of the pen, a flat curve. */
import {
  DEGENERATION_KIND_LABELS,
  LINT_RULE_LABELS,
  PACING_RULE_LABELS,
  PHRASE_RULE_LABELS,
} from "../../../project/review/check-labels.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import type { Markup } from "../../../text/markup.ts";
import { openReviseVolume } from "../dialogs/volume-dialogs.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { post } from "../panel.ts";
import { isResting, restAfterPress } from "../resting.ts";
import { checksSection, hint, nothingFound, severityGroups, severityWord, WARNING_GROUPS } from "./checks-section.ts";
import { chapterJump, fixButton, ignoreButton, issueCard, miniButton, placeButtons } from "./issue-card.ts";

/** Who can mend it. */
const PHRASE_REVIEW_LABELS = { mechanical: "可机械改写", semantic: "需人工判断" } as const;

/** Rules about a whole chapter name no passage that could be mended. */
const CHAPTER_RULES: ReadonlySet<string> = new Set([
  ...["dialogueRatio", "wordCountOver"],
  ...["adverbDensity", "exclaimDensity", "ellipsisDensity"],
]);
/** What is missing, or what the model refused, nobody can write but the author. */
const AUTHOR_KINDS: ReadonlySet<string> = new Set(["truncated", "refusal"]);

/**
 * Degeneration and phrase findings are graded blocking or advisory, while the card's colours go by
 * error and warning. Lint and pacing findings pass their severity to the card untranslated.
 */
const levelOf = (severity: string) => (severity === "blocking" ? "error" : "warning");

/** The rules are worth reading while there are findings; without any, the section is one line. */
function proseSection(
  title: string,
  rules: string,
  total: number,
  groups: Markup[],
  quiet: string,
  extras: Markup[] = [],
) {
  // With findings, the rules stand as a hint above the groups. Without any, they are appended to
  // the quiet sentence, so `quiet` must end in a way that lets `rules` follow directly.
  const body = total > 0 ? [hint(rules), ...groups] : nothingFound(`${quiet}${rules}`);
  return checksSection({ title, count: total, extras, body });
}

/**
 * Groups the findings by whether they block or merely advise. The message doubles as the
 * instruction for the fix, so its wording reaches the rewriting command as well as the reader.
 */
export function degenerationSection({ degeneration }: StudioState): Markup {
  return proseSection(
    "退化检测",
    "纯本地、零 token：复读（整句 ≥3 次 / 相邻行逐字相同）、截断（章末没有句末标点）、占位拒绝（作为 AI / 此处省略）、工程词泄漏（细纲 / 本章任务）。对话行与短句默认豁免；拦截项会在「存入正文」前再问一次，确认是正文用词可「忽略」。",
    degeneration.total,
    severityGroups(
      "degeneration",
      [
        ["blocking", "拦截"],
        ["advisory", "提示"],
      ],
      degeneration,
      ({ id, kind, severity, quote, message, occurrences }) => {
        // Decides the tag and the fix button together, so that they can't contradict each other. A
        // "truncated" finding is tagged 需人工判断 and has no fix button; a kind outside the set is
        // tagged 可机械改写 and has one, provided its first occurrence covers some text.
        const isForAuthor = AUTHOR_KINDS.has(kind);
        return issueCard({
          level: levelOf(severity),
          badge: severity === "blocking" ? "拦截" : "提示",
          kind: DEGENERATION_KIND_LABELS[kind] ?? kind,
          tag: PHRASE_REVIEW_LABELS[isForAuthor ? "semantic" : "mechanical"],
          actions: [!isForAuthor && fixButton(occurrences[0], quote, message), ignoreButton(id)],
          quote,
          message,
          places: placeButtons(id, occurrences),
        });
      },
    ),
    "本地规则未发现退化硬伤；这不代表逻辑、人设没问题（那要靠 AI 体检与你自己读一遍）。",
  );
}

/**
 * Here each finding brings its own `review`, which is looked up for the label and also decides on
 * the fix button; no set of kinds is consulted. Allowing a phrase differs from ignoring the
 * finding: the first sends the quoted text, the second the finding's id.
 */
export function phraseSection({ phrase }: StudioState): Markup {
  const { total, whitelistCount } = phrase;
  // Once something is on the list, its size is told. Until then the same place explains what the
  // button does.
  const allowed =
    whitelistCount > 0 ? `已豁免 ${whitelistCount} 段。` : "「豁免此句」会把这一句写进项目级豁免清单，重扫后不再提示。";
  return proseSection(
    "句式模板（AI 腔）",
    `纯本地、零 token，按句式模板而非词表命中：负向翻转（不是…而是…）、not-is 反向定义、否认排比、预告式结尾（高置信）与抽象总结、破折号补偿、微动作复读等（建议）。对话行默认豁免；同一条每章最多报 3 处。${allowed}零命中只代表没有可机械判定的句式问题，不代表逻辑/人设没问题。`,
    total,
    severityGroups(
      "phrase",
      [
        ["blocking", "高置信"],
        ["advisory", "建议"],
      ],
      phrase,
      ({ id, rule, review, severity, quote, message, advice, occurrences }) =>
        issueCard({
          level: levelOf(severity),
          badge: severity === "blocking" ? "高置信" : "建议",
          kind: `${PHRASE_RULE_LABELS[rule] ?? rule} · ${PHRASE_REVIEW_LABELS[review]}`,
          actions: [
            review === "mechanical" && fixButton(occurrences[0], quote, message),
            actionButton("豁免此句", "cs-phrase-whitelist", {
              className: "mini",
              disabled: isResting(`allow phrase ${quote}`),
              data: { text: quote },
            }),
            ignoreButton(id),
          ],
          quote,
          message,
          advice,
          places: placeButtons(id, occurrences),
        }),
    ),
    "未发现句式层命中。",
  );
}

/**
 * Rules about a whole chapter get no fix button, though they can still be ignored. The others are
 * mended at their first occurrence only, even when the card lists several places.
 */
export function lintSection({ lint }: StudioState): Markup {
  return proseSection(
    "行文 lint",
    "扫描纯本地、不耗 token。",
    lint.total,
    severityGroups("lint", WARNING_GROUPS, lint, ({ id, rule, severity, message, occurrences }) => {
      // The label is shown on the card and also opens the instruction, as in label：message,
      // because lint findings are sent without a quote and the position alone names the passage. A
      // rule without a label goes by its own name.
      const label = LINT_RULE_LABELS[rule] ?? rule;
      return issueCard({
        level: severity,
        badge: severityWord(severity),
        kind: label,
        tag: PHRASE_REVIEW_LABELS.mechanical,
        actions: [!CHAPTER_RULES.has(rule) && fixButton(occurrences[0], "", `${label}：${message}`), ignoreButton(id)],
        message,
        places: placeButtons(id, occurrences),
      });
    }),
    "本地规则未发现行文问题（或规则已在设置中关闭）；这不代表读感与节奏没问题。",
  );
}

/**
 * These findings concern the plan and not a passage, so they carry a chapter instead of
 * occurrences, and their button opens the dialog for revising a volume. A chapter of 0 gives no
 * jump button. When nothing is found, `hasBeats` tells a sound curve from an outline that has no
 * beats to examine.
 */
export function pacingSection({ pacing }: StudioState): Markup {
  return proseSection(
    "情绪曲线 lint",
    "看节拍结构、不看文笔：与 AI 评审的「爽点与期待感」互补。",
    pacing.total,
    severityGroups("pacing", WARNING_GROUPS, pacing, ({ id, rule, severity, message, chapter }) =>
      issueCard({
        level: severity,
        badge: severityWord(severity),
        kind: PACING_RULE_LABELS[rule] ?? rule,
        tag: PHRASE_REVIEW_LABELS.mechanical,
        actions: [miniButton("按提议优化", "cs-pacing-fix", { issue: id, message }), ignoreButton(id)],
        message,
        places: chapter > 0 ? chapterJump(chapter) : [],
      }),
    ),
    pacing.hasBeats
      ? "本地规则未发现情绪曲线结构问题（或规则已在设置中关闭）；这不代表章节不好看。"
      : "细纲还没有节拍标注。在细纲节拍行尾加「｜ 爽点」「｜ 低谷」后，此处自动扫描连续爽点无回落、全卷无低谷与低谷距反弹过远；扫描纯本地、不耗 token。",
    [actionButton("打开大纲", "nav", { className: "mini", data: { view: "outline" } })],
  );
}

/**
 * The pacing action relies on the shape of the finding's id: split at the colons, `a:b:3` yields 3
 * and opens the volume at index 2. Whoever changes how these ids are built must change this too.
 */
export const proseChecks: Feature = {
  actions: {
    "cs-phrase-whitelist": ({ dataset: { text = "" } }) => {
      // The key holds the sentence and not the finding's id, so two findings that quote the same
      // sentence rest together after one press. It must stay equal to the key in `phraseSection`.
      if (restAfterPress(`allow phrase ${text}`)) post({ type: "phraseWhitelist", text });
    },
    // The finding's id names its volume third, counted from 1.
    "cs-pacing-fix": ({ dataset: { issue = "", message = "" } }) =>
      openReviseVolume(Number(issue.split(":")[2]) - 1, message),
  },
};
