/** Ways back and sideways: premises of other engines, two versions side by side, and steps back with what was learned. */

import { cutToLength } from "../../text/word-count.ts";
import type { StoryEngine } from "../story-engine.ts";
import { compareEnginesAb, comparePremisesAb } from "../topic/ab-comparison.ts";
import { authorVerdicts, refreshSelfCheck } from "./engine-steps.ts";
import type { RankscanWork } from "./rankscan-work.ts";
import { devPackText } from "./references.ts";
import { PREMISE_VERSION_LIMIT } from "./session.ts";
import type { AbKind, RevertTarget, StitchState } from "./stitch-protocol.ts";

/** One for each engine: the latest. */
export function addPremiseVersion(work: RankscanWork, engine: StoryEngine, text: string): void {
  // The engine's older entry goes and the new one joins at the end: with versions for engines 1
  // and 2, a new text for 1 leaves the order 2, 1.
  const others = work.versions.filter(({ engineIndex }) => engineIndex !== engine.index);
  // The id comes from a running count and not from the list's length, so a replaced version never
  // hands its id to its successor. If pv1 is replaced by pv2, a page still asking for pv1 is told
  // that it is gone.
  work.premiseVersionSeq++;
  const version = {
    id: `pv${work.premiseVersionSeq}`,
    label: `引擎「${engine.title || `候选 ${engine.index}`}」`,
    engineIndex: engine.index,
    engineTitle: engine.title,
    text,
  };
  // Newest entries are at the end, so the cut takes the oldest.
  work.versions = [...others, version].slice(-PREMISE_VERSION_LIMIT);
  // The message for this also drops the A/B result, which may rest on a text just replaced.
  work.panel.setPremiseVersions(work.versions);
}

export function compareAb({ panel, versions }: RankscanWork, kind: AbKind, a: string, b: string): void {
  if (kind === "engine") {
    // Engine numbers arrive as strings, so "3" finds the candidate with index 3. Equal picks give
    // the same object, which the identity check below relies on; missing ones are sorted out
    // first, as two of them would also be equal.
    const [one, other] = [a, b].map((id) => panel.stitch.candidates.find(({ index }) => String(index) === id));
    if (!one || !other) panel.setStitchNotice("选两个还在候选里的引擎再对比。", true);
    else if (one === other) panel.setStitchNotice("A/B 要选两个不同的引擎。", true);
    else panel.setAbResult({ kind, comparison: compareEnginesAb(one, other), b });
    return;
  }
  const [one, other] = [a, b].map((wanted) => versions.find(({ id }) => id === wanted));
  if (!one || !other) panel.setStitchNotice("创作要求版本已变，重新选两条再对比。", true);
  else if (one === other) panel.setStitchNotice("A/B 要选两个不同的版本。", true);
  else {
    const comparison = comparePremisesAb(one.text, other.text, { a: one.label, b: other.label });
    panel.setAbResult({ kind, comparison, b });
  }
}

const ADOPT = "采用这一版";
/** The label has quotation marks of its own. */
const quoted = (label: string) => `「${label.replaceAll("「", "『").replaceAll("」", "』")}」`;

/**
 * Everything that would make the switch pointless or impossible is checked before the author is
 * asked: the version is listed, its engine is still a candidate, and the text differs from the
 * current premise.
 */
export async function adoptPremiseVersion(work: RankscanWork, id: string): Promise<void> {
  const { ctx, panel } = work;
  const version = work.versions.find((known) => known.id === id);
  const { candidates, premiseText } = panel.stitch;
  if (!version) panel.setStitchNotice("这一版已经不在列表里了，重新生成后再试。", true);
  else if (!candidates.some(({ index }) => index === version.engineIndex)) {
    panel.setStitchNotice("这一版对应的引擎已不在候选里（可能换过一批），无法采用。", true);
  } else if (version.text === premiseText) panel.setStitchNotice("这一版就是当前创作要求，不用再采用。", true);
  else {
    const { label, engineIndex, text } = version;
    // The label 引擎「甲」 appears here as 「引擎『甲』」, so the outer marks stay distinct.
    const question = `采用${quoted(label)}会切到候选 ${engineIndex}，并清空红队/开发包/开篇验证（人物设定与已写正文不受影响）。继续？`;
    const answer = await ctx.adapter.interaction.confirm(question, [ADOPT, "取消"], { level: "warn", modal: true });
    if (answer !== ADOPT) {
      panel.setStitchNotice("已取消，当前创作要求未改动。");
      return;
    }
    // The engine must be set before the text: selecting drops all work made from an engine, the
    // premise included, and would wipe a text set earlier. The greenlight precheck and rubric go
    // too, so the self check is refreshed afterwards.
    panel.setSelectedEngine(engineIndex);
    panel.setPremisePreview(text, []);
    refreshSelfCheck(work);
    panel.setStitchNotice(`已采用${quoted(label)}：红队/开发包/开篇验证已清空，需要时重新生成。`);
  }
}

// Before and after a revision, only to look at

export function showPremiseDiff(work: RankscanWork): Promise<void> {
  const { revision, premiseV1Text, premiseText } = work.panel.stitch;
  // An empty string means that there is something to compare; showDiff takes any other text as the
  // error to show. A previous text of nothing but spaces counts as none.
  const missing = revision && premiseV1Text.trim() ? "" : "还没有可对比的两版创作要求：先跑一次红队修订。";
  return showDiff(work, "创作要求", premiseV1Text, premiseText, missing);
}

export function showPackDiff(work: RankscanWork): Promise<void> {
  const { devRevision, devPackPrevious } = work.panel.stitch;
  const missing = devRevision && devPackPrevious.trim() ? "" : "还没有可对比的两版开发包：先点「根据红队修改」。";
  // The newer side is built from the pack as it stands now; only the older side is kept as text.
  return showDiff(work, "开发包", devPackPrevious, devPackText(work), missing);
}

async function showDiff(
  { ctx, panel }: RankscanWork,
  subject: string,
  baseline: string,
  modified: string,
  missing: string,
): Promise<void> {
  if (missing) {
    panel.setStitchError(missing);
    return;
  }
  const label = `选题开发 · ${subject} v1 → v2`;
  await ctx.adapter.interaction.diffConfirm({ label, baseline, modified, readonly: true });
}

// Steps back

const TO_STRUCTURE = "回退到结构";
const FEEDBACK_MAX = 1000;

/**
 * Going back to the premise drops just the opening test and trial, so it happens without a
 * question. Going back to the structure also drops world, pack review, premise and greenlight, and
 * therefore needs a confirmation.
 */
export async function revertStitchStage(work: RankscanWork, target: RevertTarget): Promise<void> {
  const { ctx, panel } = work;
  if (target === "premise") {
    // Collected before the revert, which clears the reader's opinion, the verdict and the trial
    // that it is made from.
    const feedback = collectPremiseFeedback(panel.stitch);
    const next = feedback ? "读者/体检反馈已记下；下一轮「红队/修订」会逐条回应。" : "可改完创作要求后再重新验证。";
    const notice = `已回到创作要求：开篇验证与试写结果已清空${feedback ? "，" : "；"}${next}`;
    panel.revertStitch(target, feedback, notice);
    return;
  }
  const question = "回退到结构会清空世界/结构、创作要求与开篇验证（人物圣经保留）。继续？";
  const options = { level: "warn", modal: true } as const;
  if ((await ctx.adapter.interaction.confirm(question, [TO_STRUCTURE, "取消"], options)) !== TO_STRUCTURE) {
    panel.setStitchNotice("已取消回退，未改动。");
    return;
  }
  // Taken out before the revert, because that drops the rubric holding them; they are handed to
  // the self check afterwards.
  const verdicts = authorVerdicts(panel.stitch.greenlightRubric);
  const notice = "已回到结构：世界/结构、创作要求与验证已清空（人物圣经保留）。重做世界/结构后，再重新生成创作要求。";
  // No feedback goes along, since the premise it would speak of is dropped as well.
  panel.revertStitch(target, "", notice);
  // The engine is the same, and so is what he thinks of it.
  refreshSelfCheck(work, verdicts);
}

/** What readers and checks had against the premise, for the next revision. */
function collectPremiseFeedback(state: Readonly<StitchState>): string {
  const { readerSimulation: reader, openingVerdict: verdict, greenlight, trialResult: trial } = state;
  const lines: string[] = [];
  // A reader who would stop takes the place of the failed verdict, so at most one of these two
  // lines is written. Greenlight and trial add theirs independently.
  if (reader?.willContinue === "no") {
    const quit = reader.quit && `；可能弃书：${reader.quit}`;
    lines.push(`读者模拟判断「不会追」：${reader.reason || "未给理由"}${quit}`);
  } else if (verdict && !verdict.ok) {
    lines.push(`开篇验证未通过：${verdict.warnings.slice(0, 4).join("；")}`);
  }
  if (greenlight?.verdict === "red") {
    // Without crash points the join is empty, and the clause that names them falls away.
    const points = greenlight.crashPoints.slice(0, 3).join("；");
    lines.push(`故事医生红灯：${greenlight.reason || "未给理由"}${points && `；最可能写崩：${points}`}`);
  }
  if (trial && !trial.ok) lines.push(`第 1 章试写门：${trial.gate}`);
  // With no objections the text is empty, and the caller then words its notice without mentioning
  // feedback.
  return cutToLength(lines.join("\n"), FEEDBACK_MAX);
}
