/**
 * Notes what happened in a saved chapter, so that later ones know: its recap, where people stand, who knows what, and the
 * clues it touched. Nothing here stops the command that wrote the chapter. Whatever fails is said, and its ledger stays.
 */
import { currentChapters, listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import { saveRecapEntry, updateProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { baseName, chapterIndexFromFileName } from "../../../src/platform/store-paths.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { LEDGER_SECTION_LABELS, type LedgerSection } from "../../craft/prompts/ledger-formats.ts";
import { castEntryNames, parseCastOverview } from "../../project/bible/cast-overview.ts";
import { deathRecords, withDeathsOfChapter, withReturnsOfChapter } from "../../project/bible/entities.ts";
import { withoutNameNote } from "../../project/bible/person-names.ts";
import { characterCardNames, splitDocCards } from "../../project/bible/setting-cards.ts";
import { writeKnowledgeChapter } from "../../project/knowledge/ledger-file.ts";
import {
  applyStateChanges,
  type CharacterState,
  isDeath,
  isReturn,
  parseCharacterState,
  parseStateChanges,
  type StateChange,
  showsLife,
  updatesWithoutPerson,
  withLivingStatus,
} from "../../project/ledgers/character-state.ts";
import {
  applyForeshadowUpdates,
  closedWithoutEntry,
  parseForeshadowUpdates,
} from "../../project/ledgers/foreshadow-edits.ts";
import {
  foreshadowNamedInPlan,
  formatForeshadowForReview,
  pickForeshadowForReview,
} from "../../project/ledgers/foreshadow-lines.ts";
import {
  readLastStateChange,
  stateTextBefore,
  writeLastStateChange,
} from "../../project/ledgers/last-state-change-file.ts";
import { ledgerEditedSinceSnapshot, writeLedgerSnapshot } from "../../project/ledgers/ledger-tracking-file.ts";
import { nameKey, nameOnRecord } from "../../project/ledgers/name-keys.ts";
import { capSummaryBytes, parseRecapReply } from "../../project/ledgers/recap.ts";
import { withWhoseEnd } from "../../project/ledgers/whose-end.ts";
import type { OutlineChapter } from "../../project/outline/outline-model.ts";
import { failureText } from "../../text/failure-text.ts";
import { characterRoster, isStateOfChapter, stateAtStart } from "../latest-state.ts";
import { knowledgeBefore } from "./knowledge-boundary.ts";
import {
  buildChapterLedgerPrompt,
  buildForeshadowScanPrompt,
  buildRecapPrompt,
  buildStatePatchPrompt,
  type LedgerMaterial,
  renderInlineLedgerInstruction,
} from "./ledger-prompts.ts";
import {
  diagnoseLedgerFormat,
  type LedgerFormatFault,
  type LedgerSections,
  parseLedgerSections,
} from "./ledger-reply.ts";
import { maybeGenerateVolumeSummary } from "./volume-summary.ts";

const CHAPTER_LEDGER_MAX_TOKENS = 2048;
/** For a section that has to be asked for by itself. */
const SECTION_MAX_TOKENS = 1024;
/** Of the clues that a chapter is checked for. */
const LEDGER_SCAN_TOKENS = 800;
const LEDGER_CATEGORY = "章后记账";

type Chapter = { index: number; title: string; id?: string | undefined };

/** One chapter's bookkeeping: who asks, for which book and chapter, and the text that was saved. */
interface Booking {
  ctx: ProjectContext;
  project: Project;
  chapter: Chapter;
  prose: string;
  /** Where they stood when it began. */
  state: readonly CharacterState[];
  material: LedgerMaterial;
}

/**
 * Which chapters have a text; undefined while this one's number is on the move. The ledgers know a chapter by the number in its
 * file's name, and these follow the outline's text before the next task: until then its notes would pass for another one's.
 */
export async function writtenUnlessMoving(
  project: Project,
  { index }: Pick<Chapter, "index">,
): Promise<Set<number> | undefined> {
  const files = currentChapters(project, await listChapters(project));
  const isMoving = files.some(({ id, index: now, path }) => {
    const old = chapterIndexFromFileName(baseName(path));
    return id !== "" && old !== now && (old === index || now === index);
  });
  return isMoving ? undefined : new Set(files.flatMap((file) => (file.content.trim() ? file.index : [])));
}

/** Asks for the notes of a chapter whose text is saved. False when some of them failed or have to wait: they are still due. */
export async function runChapterLedger(
  ctx: ProjectContext,
  project: Project,
  chapter: Chapter,
  prose: string,
): Promise<boolean> {
  const written = await writtenUnlessMoving(project, chapter);
  if (!written) return false;
  const isBooked =
    prose.trim() === "" || (await runCombinedLedger(await openBooking(ctx, project, chapter, prose, written)));
  await maybeGenerateVolumeSummary(ctx, project, chapter, written);
  return isBooked;
}

/** The same for notes that came behind the prose, or should have. */
export async function commitInlineLedger(
  ctx: ProjectContext,
  project: Project,
  chapter: Chapter,
  ledger: string | undefined,
  prose: string,
): Promise<boolean> {
  if (!prose.trim()) return true;
  const written = await writtenUnlessMoving(project, chapter);
  if (!written) return false;
  const booking = await openBooking(ctx, project, chapter, prose, written);
  if (!ledger) ctx.adapter.notify.warn(`第${chapter.index}章未随正文输出章后记账，已回退独立记账。`);
  const isBooked = await (ledger
    ? applyLedgerSections(booking, parseLedgerSections(ledger))
    : runCombinedLedger(booking));
  await maybeGenerateVolumeSummary(ctx, project, chapter, written);
  return isBooked;
}

/** `texts` tell whom the chapter is about: before it is written its plan, afterwards the chapter itself. */
function ledgerMaterial(
  project: Project,
  { index }: Pick<Chapter, "index">,
  written: ReadonlySet<number>,
  texts: readonly string[],
  state: readonly CharacterState[],
): LedgerMaterial {
  const { entities, foreshadow } = project;
  const named = foreshadowNamedInPlan(foreshadow, index, texts.join("\n"));
  const clues = pickForeshadowForReview(foreshadow, index, LEDGER_SCAN_TOKENS, named);
  return {
    previousState: isStateOfChapter(written, index) ? characterRoster(state, entities, texts) : undefined,
    scanIndex: formatForeshadowForReview(clues, index),
  };
}

interface InlineLedgerOptions {
  /** The nearest earlier text. */
  recentText?: string;
  /** Where the people stand when the chapter begins. */
  state?: readonly CharacterState[] | undefined;
  /** The request says who knows what. */
  hasKnowledge?: boolean;
}

/** What the request for a chapter says of the notes that are to follow its prose. */
export function buildInlineLedgerInstruction(
  project: Project,
  chapter: OutlineChapter,
  written: ReadonlySet<number>,
  { recentText = "", state = project.state, hasKnowledge = false }: InlineLedgerOptions = {},
): string {
  const { title, purpose = "", hook = "", summary } = chapter;
  const texts = [[title, purpose, hook, summary].join("\n"), recentText];
  return renderInlineLedgerInstruction(ledgerMaterial(project, chapter, written, texts, state), hasKnowledge);
}

async function openBooking(
  ctx: ProjectContext,
  project: Project,
  chapter: Chapter,
  prose: string,
  written: ReadonlySet<number>,
): Promise<Booking> {
  const state = await stateAtStart(project, chapter);
  return { ctx, project, chapter, prose, state, material: ledgerMaterial(project, chapter, written, [prose], state) };
}

async function runCombinedLedger(booking: Booking): Promise<boolean> {
  const { ctx, project, chapter, prose, material } = booking;
  const knowledge = await knowledgeBefore(project, chapter.index, prose);
  const prompt = buildChapterLedgerPrompt({ ...chapter, text: prose }, material, knowledge);
  const options = { retryOnTruncate: true, category: LEDGER_CATEGORY };
  try {
    const reply = await runCheapTask(ctx, prompt, CHAPTER_LEDGER_MAX_TOKENS, options);
    if (!reply) return true;
    const sections = parseLedgerSections(reply.text);
    if (isCutOff(reply) && sections.last) delete sections[sections.last];
    return await applyLedgerSections(booking, sections);
  } catch (error) {
    ctx.adapter.notify.warn(`第${chapter.index}章章后记账失败：${failureText(error, "未知错误")}`);
    return false;
  }
}

/** Books each section, and asks for those that are missing. */
async function applyLedgerSections(booking: Booking, sections: LedgerSections): Promise<boolean> {
  const { ctx, chapter, material } = booking;
  const hasClues = material.scanIndex !== "";
  const { recap, state, knowledge, foreshadow } = sections;
  const isEmpty = recap === undefined && state === undefined && knowledge === undefined;
  if (isEmpty && (!hasClues || foreshadow === undefined)) {
    ctx.adapter.notify.warn(`第${chapter.index}章章后记账输出格式异常，已回退为分段生成。`);
  }
  let isBooked = true;
  const book = async (section: LedgerSection, action: () => Promise<void>) => {
    try {
      await action();
    } catch (error) {
      isBooked = false;
      const reason = failureText(error, "未知错误");
      ctx.adapter.notify.warn(`第${chapter.index}章章后记账（${LEDGER_SECTION_LABELS[section]}）失败：${reason}`);
    }
  };
  await book("recap", () => (recap === undefined ? runRecapFallback(booking) : saveRecapReply(booking, recap)));
  await book("state", () =>
    state === undefined ? runStatePatchFallback(booking) : applyStatePatchReply(booking, state),
  );
  if (knowledge !== undefined) {
    const { fs, root } = booking.project;
    await book("knowledge", () => writeKnowledgeChapter(fs, root, chapter.index, knowledge));
  }
  if (hasClues) {
    await book("foreshadow", () =>
      foreshadow === undefined ? runForeshadowFallback(booking) : applyForeshadowReply(booking, foreshadow),
    );
  }
  return isBooked;
}

/** One section's own request; `failure` names what didn't come about. */
async function askForSection({ ctx, chapter }: Booking, failure: string, ask: () => Promise<void>): Promise<void> {
  try {
    await ask();
  } catch (error) {
    ctx.adapter.notify.warn(`第${chapter.index}章${failure}：${failureText(error, "未知错误")}`);
  }
}

/** Names what a chapter has changed of things that are in no ledger. */
function warnUnmatched(ctx: ProjectContext, where: string, names: readonly string[]): void {
  if (names.length === 0) return;
  const places = names.length > 1 ? `这 ${names.length} 处` : "这处";
  ctx.adapter.notify.warn(`${where}没有「${names.join("」「")}」，${places}没有写入。`);
}

// The recap

export async function saveRecapReply(
  { ctx, project, chapter }: Pick<Booking, "ctx" | "project" | "chapter">,
  reply: string,
): Promise<void> {
  const { notify } = ctx.adapter;
  const { index, title } = chapter;
  const recap = parseRecapReply(reply.trim());
  if (!recap.summary) {
    notify.warn(`第${index}章前情提要生成失败：模型没有返回内容。`);
    return;
  }
  const { summary, truncated, originalBytes, bytes } = capSummaryBytes(recap.summary);
  if (truncated) {
    notify.warn(
      `第${index}章前情提要超出 3072 字节上限（原文 ${originalBytes} 字节），已截到 ${bytes} 字节。逐章记录只需保留会影响后续连续性的变化。`,
    );
  }
  await saveRecapEntry(project, { index, title, summary, weight: recap.weight });
}

function runRecapFallback(booking: Booking): Promise<void> {
  const { ctx, chapter, prose } = booking;
  return askForSection(booking, "前情提要生成失败", async () => {
    const prompt = buildRecapPrompt({ ...chapter, text: prose });
    const reply = await runCheapTask(ctx, prompt, SECTION_MAX_TOKENS, { category: LEDGER_CATEGORY });
    if (reply) await saveRecapReply(booking, reply.text);
  });
}

// The people

const STATE_FORMAT_FAULTS: Record<LedgerFormatFault, string> = {
  "heading-level": "小节标题用了三级标题，应写成「## 更新：姓名」，本次未更新。",
  "collapsed-bullets": "条目被折叠成单行，应写成「## 更新：姓名」小节并在下面逐行写「- 标签：值」，本次未更新。",
  "no-entry-lines": "小节里没有可解析的「- 标签：值」行，本次未更新。",
};

async function applyStatePatchReply(booking: Booking, reply: string): Promise<void> {
  const { ctx, project, chapter, prose, state, material } = booking;
  const changes = withWhoseEnd(parseStateChanges(reply.trim()), { ...project, state });
  const fault = changes.length > 0 ? undefined : diagnoseLedgerFormat(reply);
  if (fault) {
    ctx.adapter.notify.warn(`第${chapter.index}章人物状态更新：${STATE_FORMAT_FAULTS[fault]}`);
    return;
  }
  // Of an early chapter that is written anew nobody knows what the later ones say.
  const isLatest = material.previousState !== undefined;
  const returned = isLatest ? returnedPeople(booking, changes) : [];
  if (isLatest) await saveStateChanges(booking, changes, returned);
  // Only a section that says something says who lives.
  if (!reply.trim()) return;
  // Where the notes also tell of a 皇帝（新帝）, later ones call him 皇帝.
  const followed = new Set(changes.flatMap((change) => (isDeath(change) ? [] : withoutNameNote(change.name))));
  const deaths = changes.filter((change) => isDeath(change) && !followed.has(change.name));
  const dead = deaths.flatMap(({ name, isOfAnother }) => (isOfAnother ? [] : (nameOnRecord(state, name) ?? [])));
  const others = deaths.flatMap(({ name, isOfAnother }) => (isOfAnother ? name : []));
  const names = returned.map(({ name }) => name);
  await updateProjectDoc(project, "entities", (text) => {
    const now = isLatest ? withReturnsOfChapter(text, names, chapter.index, prose) : text;
    return withDeathsOfChapter(now, dead, chapter.index, others);
  });
}

/** Those of the changes that tell of somebody who was thought dead, or who bears a dead man's name. */
function returnedPeople({ project, chapter }: Booking, changes: readonly StateChange[]): StateChange[] {
  const recordOf = deathRecords(project.entities, chapter.index);
  return changes.filter((change) => {
    const record = recordOf(change.name);
    if (isDeath(change)) return false;
    return isReturn(change) || record === "back" || (record === "dead" && showsLife(change));
  });
}

async function saveStateChanges(
  { ctx, project, chapter }: Booking,
  changes: readonly StateChange[],
  returned: readonly StateChange[],
): Promise<void> {
  const last = await readLastStateChange(project);
  let before = "";
  await updateProjectDoc(project, "state", (text) => {
    before = stateTextBefore(last, project, chapter, text);
    return applyStateChanges(before, withNewcomers(before, changes, returned, project), project.entities);
  });
  const after = project.rawDocs.state;
  const living = changes.filter((change) => !isDeath(change));
  const strangers = updatesWithoutPerson(after, living, project.entities);
  warnUnmatched(ctx, `第${chapter.index}章人物状态更新：名单里`, strangers);
  if (after === before) return;
  await writeLastStateChange(project, { id: chapter.id ?? "", index: chapter.index, before, after });
}

/**
 * Models update whom they know from the cast, though nothing has been noted of him yet, or who is back from the dead: that
 * begins his entry. In an empty ledger every update does.
 */
function withNewcomers(
  ledger: string,
  changes: readonly StateChange[],
  returned: readonly StateChange[],
  project: Project,
): StateChange[] {
  const strangers = new Set(updatesWithoutPerson(ledger, changes, project.entities));
  const cast = [
    ...parseCastOverview(project.characters).flatMap(castEntryNames),
    ...splitDocCards(project.characters).cards.flatMap(characterCardNames),
  ];
  const known = new Set(cast.map(nameKey));
  const isBegun = parseCharacterState(ledger).length > 0;
  return changes.map((change) => {
    const name = change.name.trim();
    const isBack = returned.includes(change);
    const told = isBack ? withLivingStatus(change) : change;
    if (!strangers.has(name) || (isBegun && !known.has(nameKey(name)) && !isBack)) return told;
    return { ...told, op: "add", fields: told.fields.filter(({ value }) => value.trim()) };
  });
}

function runStatePatchFallback(booking: Booking): Promise<void> {
  const { ctx, chapter, prose, material } = booking;
  return askForSection(booking, "人物状态更新失败", async () => {
    const prompt = buildStatePatchPrompt({ ...chapter, text: prose }, material.previousState);
    const options = { retryOnTruncate: true, category: LEDGER_CATEGORY };
    const reply = await runCheapTask(ctx, prompt, SECTION_MAX_TOKENS, options);
    if (!reply) return;
    if (!isCutOff(reply)) return applyStatePatchReply(booking, reply.text);
    const size = reply.usage ? `，本次输出 ${reply.usage.completionTokens} token` : "";
    ctx.adapter.notify.warn(
      `第${chapter.index}章人物状态更新被输出上限截断${size}，已保留原状态未覆盖。补丁只含本章变化的人物，正常远小于输出上限：若反复出现，请检查单次输出上限配置是否与所用模型的输出上限一致。`,
    );
  });
}

// The clues

async function applyForeshadowReply({ ctx, project, chapter }: Booking, reply: string): Promise<void> {
  const { notify } = ctx.adapter;
  const { index } = chapter;
  const updates = parseForeshadowUpdates(reply.trim());
  if (updates.length === 0) {
    if (diagnoseLedgerFormat(reply)) {
      notify.warn(`第${index}章伏笔台账核对：没有按「- 提及/铺垫/回收/废弃：标题」一行一条解析出条目，本次未更新。`);
    }
    return;
  }
  let before = "";
  let after = "";
  await updateProjectDoc(project, "foreshadowing", (text) => {
    before = text;
    after = applyForeshadowUpdates(text, updates, index);
    return after;
  });
  warnUnmatched(ctx, `第${index}章伏笔台账核对：台账里`, closedWithoutEntry(before, updates));
  const isHandEdited = await ledgerEditedSinceSnapshot(project, before);
  if (after !== before) {
    await writeLedgerSnapshot(project, { ledgerText: after, chapter: index });
    if (isHandEdited) {
      notify.info("伏笔台账被你手改过：本次只更新了埋/收状态，你写的标题与内容原样保留（快照已对齐）。");
    }
  } else if (isHandEdited) {
    notify.warn(
      `第${index}章的伏笔补丁没对上台账里的条目（你可能改过标题），本次没有更新。在检查中心「台账同步」里按当前台账重建快照后，后续章节会按新标题继续对账。`,
    );
  }
}

function runForeshadowFallback(booking: Booking): Promise<void> {
  const { ctx, chapter, prose, material } = booking;
  return askForSection(booking, "伏笔台账更新失败", async () => {
    const prompt = buildForeshadowScanPrompt({ ...chapter, text: prose }, material.scanIndex);
    const reply = await runCheapTask(ctx, prompt, SECTION_MAX_TOKENS, { category: "台账提取" });
    if (reply) await applyForeshadowReply(booking, reply.text);
  });
}
