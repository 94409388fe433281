/** A revised document of the story bible: from the model's reply to the version that the author sees, and into the file. */
import type { Project } from "../../../src/platform/book/project.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { reviewChanges } from "../../ai/generation/review-changes.ts";
import { keepUnusedReply, rejectToRawFile, reportAdoptedTruncated, reportUnmatched } from "../../ai/task-reports.ts";
import { addMissingCastEntries, withoutRemovedCast } from "../../project/bible/character-cards.ts";
import { losesSynopsisSection } from "../../project/bible/storyline.ts";
import type { ShorterText } from "../../project/canon/kept-rest.ts";
import { type Keeps, keepAll, keepNone } from "../../project/canon/rest-question.ts";
import type { SectionedDoc } from "./revision-prompt.ts";
import { assessRevisionRisk } from "./revision-risk.ts";
import { mergeSectionPatchDraft, type SectionReply, unmatchedChanges } from "./section-revision.ts";
import type { ShownSections } from "./shown-sections.ts";

const WRITE_ANYWAY = "仍要写入";

export interface Revision {
  kind: SectionedDoc;
  /** What the author calls the document. */
  name: string;
  label: string;
  /** The document as it was sent. */
  current: string;
  /** The sections that the model saw; absent when it saw all of them. */
  shown: ShownSections | undefined;
  /** What a new text leaves out was to go. */
  isToShorten: boolean;
}

export interface Version {
  reply: SectionReply;
  /** False for a reply in which none could be read. */
  hasChanges: boolean;
  /** The document with its changes. */
  doc: string;
  /** People who are new in the list of the cast. */
  added: string[];
}

/** With a card comes its person's line in the list of the cast, and goes with it. One that was missing before is a change, too. */
export function versionOf(
  reply: SectionReply,
  { kind, current, shown }: Revision,
  keepsRest?: Keeps<ShorterText>,
): Version {
  const doc = mergeSectionPatchDraft(current, reply, kind, shown, keepsRest);
  const version = { reply, hasChanges: doc.trim() !== current.trim(), doc, added: [] };
  if (kind !== "characters") return version;
  return { ...version, ...addMissingCastEntries(withoutRemovedCast(current, doc), current) };
}

/** Whether the chosen version is in the document now. Else it is in a file of its own, and the author has been told. */
export async function saveVersion(
  ctx: ProjectContext,
  project: Project,
  revision: Revision,
  { reply, doc }: Version,
): Promise<boolean> {
  const { kind, name, label, current, isToShorten } = revision;
  const rawName = `revise-${kind}`;
  const keepAside = async (messageFor: (path: string) => string) => {
    await rejectToRawFile(ctx, project, rawName, doc, messageFor, label);
    return false;
  };
  const giveUp = () => keepAside((path) => `已放弃写入，${name}保持不变；修改稿原样保存到 ${path}，可核对后手动粘贴。`);
  const merge = (now: string, keepsRest: Keeps<ShorterText>) =>
    versionOf(reply, { ...revision, current: now }, keepsRest).doc;

  // What a section leaves out needs no warning here: he is asked about it.
  const warnings = assessRevisionRisk(kind, current, isToShorten ? doc : merge(current, keepAll), reply.truncated);
  if (warnings.length > 0 && !(await confirmRisk(ctx, name, warnings))) return giveUp();

  const gate = (next: string, before: string) =>
    kind === "synopsis" && losesSynopsisSection(before, next) ? "缺少约定小节" : undefined;
  const keepsRest = isToShorten ? keepNone : undefined;
  const chosen = { original: current, isChosen: true, reply: { text: doc, copy: label }, keepsRest } as const;
  const review = { kind, label, canRegenerate: false, gate, ...chosen } as const;
  const answer = await reviewChanges(ctx, project, review, merge);
  if (answer === "accept") return true;
  if (typeof answer === "object") {
    return keepAside((path) => `AI 返回的${name}缺少约定小节，未写入；原样保存到 ${path}，可修改后手动粘贴。`);
  }
  if (answer !== "unused") return giveUp();
  await keepUnusedReply(ctx, project, rawName, reply.text, name);
  return false;
}

async function confirmRisk(ctx: ProjectContext, name: string, warnings: readonly string[]): Promise<boolean> {
  const lines = warnings.map((warning) => `· ${warning}`);
  const message = [`${name}修改稿可能不完整：`, ...lines, `继续写入会覆盖现有${name}。`].join("\n");
  const options = { level: "warn", modal: true } as const;
  return (await ctx.adapter.interaction.confirm(message, [WRITE_ANYWAY, "放弃"], options)) === WRITE_ANYWAY;
}

export async function reportSaved(
  ctx: ProjectContext,
  project: Project,
  { kind, name }: Revision,
  { reply, added }: Version,
): Promise<void> {
  const { notify } = ctx.adapter;
  notifyProjectChanged();
  notify.info(`${name}已按你的要求修改。`);
  if (added.length > 0) {
    notify.info(
      `新出现的人物 ${added.join("、")} 已补进「人物总览」（定位留空），可在人物页「管理总览」里补一句话定位。`,
    );
  }
  reportAdoptedTruncated(ctx, reply.truncated);
  // By the document as it is now: a section may have gone since the request.
  const unmatched = unmatchedChanges(project.rawDocs[kind], reply, kind);
  await reportUnmatched(ctx, project, `revise-${kind}`, reply.text, unmatched);
}
