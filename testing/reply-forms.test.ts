import { expect, test } from "vitest";
import { splitBeatsReply } from "../core/chapters/beats/beats-reply.ts";
import { archivistReply } from "../core/fandom/fandom-request.ts";
import { splitBriefSections } from "../core/fandom/research-brief.ts";
import { applyStateChanges, parseCharacterState, parseStateChanges } from "../core/project/ledgers/character-state.ts";
import { applyForeshadowUpdates, parseForeshadowUpdates } from "../core/project/ledgers/foreshadow-edits.ts";
import { parseForeshadowLedger } from "../core/project/ledgers/foreshadow-ledger.ts";
import { placesOfWords, plantWords, type ReadReply, wordsIn } from "./planted-words.ts";
import { GROUPED_FORMS, MARKED_FORMS, REPLY_FORMS, type ReplyForm } from "./reply-forms.ts";
import { MARKET_SAMPLES } from "./reply-samples/market-samples.ts";
import type { ReplySample } from "./reply-samples/reply-sample.ts";
import { REPORT_SAMPLES } from "./reply-samples/report-samples.ts";
import { TOPIC_SAMPLES } from "./reply-samples/topic-samples.ts";
import { REPLY_SAMPLES } from "./reply-samples.ts";

/** What a command makes of the record that its reader gives, where that says little of what comes into the book. */
const READERS: Readonly<Record<string, ReadReply>> = {
  STATE_PATCH_ROLE(reply, asked) {
    const people = parseStateChanges(asked).flatMap(({ op, name }) =>
      op === "add" ? [] : `## ${name}\n- 位置：城里\n`,
    );
    return parseCharacterState(applyStateChanges(people.join("\n"), parseStateChanges(reply)));
  },
  FORESHADOW_SCAN_ROLE(reply, asked) {
    const clues = parseForeshadowUpdates(asked).map(({ title }) => `## 伏笔：${title}\n- 状态：埋设\n- 埋设章：1\n`);
    const ledger = applyForeshadowUpdates(clues.join("\n"), parseForeshadowUpdates(reply), 2);
    return parseForeshadowLedger(ledger).filter(({ lastMentionAt }) => lastMentionAt === 2);
  },
  CHAPTER_BEATS_ROLE: (reply) => splitBeatsReply(reply).lines,
  FANDOM_RESEARCH_ROLE: (reply) => splitBriefSections(archivistReply(reply)),
};

/** These replies are kept as they came, beside what is read from them or as the report itself. */
const KEPT_WHOLE: readonly ReplySample[] = [...REPORT_SAMPLES, ...MARKET_SAMPLES, ...TOPIC_SAMPLES];

interface Fate {
  /** What became of it, for whoever has to mend it. */
  story: string;
  isMisplaced: boolean;
  /** It is nowhere, and the author isn't told: the reply was taken for read. */
  isGone: boolean;
}

function sendIn(form: ReplyForm, sample: ReplySample, asked: string, read: ReadReply): Fate[] {
  const reply = form.write(asked, sample.prompt);
  if (reply === asked) return [];
  const record = read(reply, asked);
  const [wanted, found] = [placesOfWords(read(asked, asked)), placesOfWords(record)];
  const isRefused = found.size === 0 || hasProblems(record);
  return wordsIn(reply).map((word) => {
    const [places, now] = [[...(wanted.get(word) ?? [])], [...(found.get(word) ?? [])]];
    const isMisplaced = isRefused || !places.some((place) => now.includes(place));
    const isGone = now.length === 0 && !isRefused && !KEPT_WHOLE.includes(sample);
    const line = asked.split("\n").find((written) => written.includes(word));
    const end = isGone ? "nowhere" : isRefused ? "refused" : now.join(", ") || "in the stored reply alone";
    return { story: `${sample.name}, ${form.name}: ${word} of "${line}": ${end}`, isMisplaced, isGone };
  });
}

function hasProblems(record: unknown): boolean {
  return typeof record === "object" && record !== null && "problems" in record && String(record.problems) !== "";
}

function fatesIn(forms: readonly ReplyForm[]): Fate[] {
  return REPLY_SAMPLES.flatMap((sample) => {
    const read = READERS[sample.name] ?? sample.read;
    const asked = plantWords(sample.reply, read);
    return forms.flatMap((form) => sendIn(form, sample, asked, read));
  });
}

const storiesOf = (fates: readonly Fate[]) => `\n${fates.map(({ story }) => story).join("\n")}\n`;

test("whatever form a model gives its reply, nearly every value comes to its place, and none is lost in silence", () => {
  const fates = fatesIn(REPLY_FORMS);
  const misplaced = fates.filter(({ isMisplaced }) => isMisplaced);
  const gone = fates.filter(({ isGone }) => isGone);
  expect.soft(misplaced.length / fates.length, storiesOf(misplaced)).toBeLessThanOrEqual(0.005);
  expect.soft(gone.length / fates.length, storiesOf(gone)).toBeLessThanOrEqual(0.0025);
});

test("a list below the name of a group is still a list", () => {
  const fates = fatesIn(GROUPED_FORMS);
  const misplaced = fates.filter(({ isMisplaced }) => isMisplaced);
  expect(misplaced.length / fates.length, storiesOf(misplaced)).toBeLessThanOrEqual(0.01);
});

test("a list is one whatever its marks", () => {
  const fates = fatesIn(MARKED_FORMS);
  const misplaced = fates.filter(({ isMisplaced }) => isMisplaced);
  expect(misplaced.length / fates.length, storiesOf(misplaced)).toBeLessThanOrEqual(0.005);
});
