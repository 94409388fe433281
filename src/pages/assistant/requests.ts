/** The three things that the assistant does: it answers, lays out ways for the plot, and has a chapter read by three. */
import { unsavedTexts } from "../../../core/studio/writing/drafts.ts";
import { NUMERAL_PATTERN, parseChineseNumber } from "../../../core/text/chinese-number.ts";
import { headByTokens } from "../../../core/text/token-budget.ts";
import { chapterWordCount } from "../../platform/book/chapter-cache.ts";
import type { Project } from "../../platform/book/project.ts";
import { findProjectAt } from "../../platform/book/project-loader.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { AssistantAttachment } from "../../shell/router/found-places.ts";
import { numberedChapters } from "../book-chapters.ts";
import { getBookSearchIndex } from "../search/book-index.ts";
import type { HistoryTurn } from "./conversation.ts";
import {
  buildAssistantReviewPrompt,
  buildBookQaPrompt,
  buildPlotBranchPrompt,
  type PromptSource,
  withoutCitations,
} from "./prompts.ts";
import { type AssistantReply, type RequestOptions, runAssistantRequest, stoppedUnsent } from "./run-request.ts";
import { assembleSources, buildCanonSources, numberSources } from "./sources/assemble-sources.ts";
import {
  chapterLabel,
  chapterSource,
  loadChapterAttachment,
  type RetrievedSource,
  readAssistantChapter,
  searchQuestionKeywords,
  wordFinder,
} from "./sources/chapter-sources.ts";
import { collectKnownNames, nameBehindCard, namesInTexts } from "./sources/known-names.ts";
import { extractQuestionKeywords, wordsToSeek } from "./sources/question-keywords.ts";

const ANSWER_TOKENS = 1200;
const BRANCHES_TOKENS = 1800;
const REVIEW_TOKENS = 2000;
/** In tokens. */
const REVIEWED_CHAPTER_MAX = 4500;

const NAMED_CHAPTER_RE = new RegExp(`第\\s*(${NUMERAL_PATTERN})\\s*章`, "g");

const QUESTION_REFUSALS = {
  noKey: "未配置 API Key，无法使用 AI 问答。",
  busy: "另一个任务正在进行中，请等它结束后再提问。",
};
const TASK_REFUSALS = {
  noKey: "未配置 API Key，无法使用 AI 推演与评审。",
  busy: "另一个任务正在进行中，请等它结束后再试。",
};

interface QuestionOptions extends RequestOptions {
  history?: readonly HistoryTurn[];
  attachment?: AssistantAttachment | undefined;
  /** What the book is searched for, where the question itself doesn't say it. */
  about?: string;
}

interface AssistantAnswer extends AssistantReply {
  /** What the book was searched for. */
  terms: string[];
  termMisses: string[];
  /** The book holds nothing to answer from, and nobody was asked. */
  noSources: boolean;
}

export async function answerBookQuestion(
  ctx: ProjectContext,
  root: string,
  question: string,
  { history = [], attachment, about = question, ...options }: QuestionOptions = {},
): Promise<AssistantAnswer> {
  if (!question.trim()) throw new Error("问题不能为空。");
  const stopped = () => ({ ...stoppedUnsent(), terms: [], termMisses: [], noSources: false });
  const project = await requireProject(ctx, root);
  if (options.signal?.aborted) return stopped();

  const index = await getBookSearchIndex(ctx, root);
  if (options.signal?.aborted) return stopped();
  const asked = about.replaceAll(NAMED_CHAPTER_RE, " ");
  const keywords = extractQuestionKeywords(asked, collectKnownNames(project), wordFinder(index));
  const terms = [...new Set(keywords.map((keyword) => nameBehindCard(project.characters, keyword)))];
  const discussed = attachment ?? (await chapterAskedAbout(ctx, root, question));
  // A passage says what he means; of a whole chapter he may mean anything.
  const passage = discussed?.excerpt === undefined ? [] : [discussed.text];
  const saidBefore = about ? [...history.slice(-2).map(({ text }) => withoutCitations(text)), ...passage] : [];
  const words = wordsToSeek(asked, saidBefore, namesInTexts(project));
  const found = await searchQuestionKeywords(index, terms, words, discussed);
  if (options.signal?.aborted) return stopped();
  const attached = discussed?.text.trim() ? await attachedSource(project, discussed) : undefined;
  if (options.signal?.aborted) return stopped();
  const retrieved = await assembleSources(project, { keywords: terms, attached, found });
  const search = { terms, termMisses: found.misses };

  const bookTitle = project.meta.title;
  if (retrieved.length === 0) {
    const text = `《${bookTitle}》还没有可用的设定或正文。先在创作要求、人物设定或大纲里写一点，或者先写一章，我就能基于书里的内容回答。`;
    const reply = { text, sources: [], aborted: false, truncated: false, model: "", costNote: "" };
    return { ...reply, ...search, noSources: true };
  }
  const { genre } = project.premise;
  const prompt = buildBookQaPrompt({ bookTitle, genre, sources: promptSources(retrieved), question, history });
  const reply = await runAssistantRequest(ctx, prompt, sourcesOf(retrieved), {
    ...options,
    ...QUESTION_REFUSALS,
    maxTokens: ANSWER_TOKENS,
  });
  return { ...reply, ...search, noSources: false };
}

export async function runAssistantBranches(
  ctx: ProjectContext,
  root: string,
  topic: string,
  options: RequestOptions = {},
): Promise<AssistantReply> {
  const project = await requireProject(ctx, root);
  const retrieved = await assembleSources(project);
  if (retrieved.length === 0) throw new Error("这本书还没有可用的设定或正文，先写一点再推演/评审。");
  const prompt = buildPlotBranchPrompt({
    bookTitle: project.meta.title,
    genre: project.premise.genre,
    sources: promptSources(retrieved),
    topic,
  });
  return runAssistantRequest(ctx, prompt, sourcesOf(retrieved), {
    ...options,
    ...TASK_REFUSALS,
    maxTokens: BRANCHES_TOKENS,
  });
}

export async function runAssistantReview(
  ctx: ProjectContext,
  root: string,
  reviewed: { index: number; id?: string },
  options: RequestOptions = {},
): Promise<AssistantReply> {
  const project = await requireProject(ctx, root);
  const chapter = await readAssistantChapter(project, reviewed);
  if (options.signal?.aborted) return stoppedUnsent();
  if (!chapter) throw new Error("这一章没有正文，先写一点再评审。");
  const chapterText = headByTokens(chapter.content.trim(), REVIEWED_CHAPTER_MAX).trim();
  const label = chapterLabel(chapter);
  // The chapter itself is the first source of the list; the prompt has it in a place of its own.
  const retrieved = numberSources([
    chapterSource(label, chapterText, { index: chapter.index, id: chapter.id }, chapter.content),
    ...(await buildCanonSources(project, [], chapter.index)),
  ]);
  const prompt = buildAssistantReviewPrompt({
    bookTitle: project.meta.title,
    genre: project.premise.genre,
    sources: promptSources(retrieved.slice(1)),
    chapterLabel: label,
    chapterText,
    isBeginning: chapterText.length < chapter.content.trim().length,
  });
  return runAssistantRequest(ctx, prompt, sourcesOf(retrieved), {
    ...options,
    ...TASK_REFUSALS,
    maxTokens: REVIEW_TOKENS,
  });
}

/** "第57章讲了什么" can only be answered from that chapter. Of several none is preferred. */
async function chapterAskedAbout(
  ctx: ProjectContext,
  root: string,
  question: string,
): Promise<AssistantAttachment | undefined> {
  const named = new Set([...question.matchAll(NAMED_CHAPTER_RE)].map(([, number = ""]) => parseChineseNumber(number)));
  const [index] = named;
  return named.size === 1 && index ? loadChapterAttachment(ctx, root, { index }) : undefined;
}

async function attachedSource(
  project: Project,
  { label, text, chapter }: AssistantAttachment,
): Promise<RetrievedSource> {
  const found = await readAssistantChapter(project, chapter);
  return chapterSource(label, text, chapter, found?.content ?? "");
}

async function requireProject(ctx: ProjectContext, root: string): Promise<Project> {
  const project = await findProjectAt(ctx, root);
  if (!project) throw new Error("项目不存在或缺少 novel.json。");
  return project;
}

function promptSources(retrieved: readonly RetrievedSource[]): PromptSource[] {
  return retrieved.map(({ promptText, source: { index, label, kind } }) => ({ index, label, kind, text: promptText }));
}

const sourcesOf = (retrieved: readonly RetrievedSource[]) => retrieved.map(({ source }) => source);

export interface ChapterChoice {
  index: number;
  id: string;
  label: string;
  /** 0 for a chapter without a text. */
  words: number;
  /** The author has typed something there that is in no file yet. */
  isUnsaved: boolean;
}

/** In the order of their numbers. A folder without a book has none; one that can't be read fails. */
export async function listAssistantChapters(ctx: ProjectContext, root: string): Promise<ChapterChoice[]> {
  const project = await findProjectAt(ctx, root);
  if (!project) return [];
  const unsaved = new Set(unsavedTexts(ctx, project).chapters);
  return (await numberedChapters(project)).map((chapter) => ({
    index: chapter.index,
    id: chapter.id,
    label: chapterLabel(chapter),
    words: chapterWordCount(project, chapter),
    isUnsaved: unsaved.has(chapter.index),
  }));
}
