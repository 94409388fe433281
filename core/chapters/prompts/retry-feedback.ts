/** What the author has against a draft that he turned down, put behind the request for the next one. */
import { splitLines } from "../../text/lines.ts";
import { truncateWithEllipsis } from "../../text/word-count.ts";

const RETRY_PARAGRAPH_PREVIEW_CHARS = 40;
/** A sentence that an opinion points at. Shorter quotes are words, which stand everywhere. */
const QUOTED_SPAN_PATTERN = /[「『“]([^」』”]{4,})[」』”]/g;

interface RetryFeedback {
  /** Oldest first. */
  opinions: readonly string[];
  lastDraft: string;
  /** Only an index of the draft and the paragraphs that the opinions quote: the draft itself was paid for once already. */
  slim: boolean;
}

export function renderChapterRetryFeedback({ opinions, lastDraft, slim }: RetryFeedback): string {
  return [
    "## 重写要求（作者已否决上一稿，请针对意见重写，避免重蹈）",
    ...(slim ? draftIndex(lastDraft, opinions) : wholeDraft(lastDraft)),
    "",
    "### 作者意见（全部生效，新的在后）",
    ...opinions.map((opinion, at) => `${at + 1}. ${opinion}`),
    "",
    "本章梗概、场景节拍和大纲走向照旧，上面的意见条条落实。",
  ].join("\n");
}

function wholeDraft(draft: string): string[] {
  return ["", "### 被否决的上一稿（仅供定位问题，不要复述其句子）", draft.trim()];
}

function draftIndex(draft: string, opinions: readonly string[]): string[] {
  const paragraphs = splitLines(draft)
    .map((line) => line.trim())
    .filter(Boolean);
  const quoted = opinions.flatMap((opinion, number) =>
    Array.from(opinion.matchAll(QUOTED_SPAN_PATTERN), ([, span = ""]) => {
      const at = paragraphs.findIndex((paragraph) => paragraph.includes(span));
      return at < 0 ? "" : `- 意见${number + 1}「${span}」→ 第${at + 1}段：${paragraphs[at]}`;
    }).filter(Boolean),
  );
  return [
    "",
    "### 被否决的上一稿·段落索引（仅供定位问题，不要复述其句子）",
    ...paragraphs.map((text, at) => `- 第${at + 1}段：${truncateWithEllipsis(text, RETRY_PARAGRAPH_PREVIEW_CHARS)}`),
    ...(quoted.length > 0 ? ["", "### 意见点名的关键句（原文摘录）", ...quoted] : []),
  ];
}
