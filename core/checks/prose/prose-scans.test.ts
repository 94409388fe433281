/*
 * Feeds short Chinese texts to the phrase scan and the degeneration scan and compares what they
 * report. Two small helpers pass each text off as chapter 1, so chapter numbers in the expected
 * ids are 1, while lines and characters count from 0. The phrase cases go through the patterns of
 * the phrase rules: hits, near misses, thresholds, the end of a chapter, exemptions and
 * dismissals. The degeneration cases then check kind, severity and place, and the last test bounds
 * the time that hostile input may take.
 */
import { expect, test } from "vitest";
import { cpuTime } from "../../../testing/cpu-time.ts";
import { filterDegenerationIssues, scanDegeneration } from "./degeneration.ts";
import { filterPhraseIssues, lintPhrases, parsePhraseWhitelist } from "./phrase-lint.ts";

const phrases = (content: string, whitelist?: string[]) => lintPhrases({ index: 1, content }, whitelist);
const faults = (content: string) => scanDegeneration({ index: 1, content });
/**
 * The full stop is part of the length, so the result has exactly that many characters but one
 * fewer that count towards a density.
 */
const filler = (length: number) => `${"夜".repeat(length - 1)}。`;

test("a denied half-sentence before the real one is found where it stands, but not in speech", () => {
  const [issue, ...others] = phrases("雨停了。\n这不是勇气，而是愚蠢。");
  expect(others).toEqual([]);
  // The id ends in chapter, line and character: chapter 1, the second line (1) and its second
  // character (1), since 这 stands before the hit. The 7 characters of the quote include the comma.
  expect(issue).toMatchObject({ id: "phrase:negativePivot:1:1:1", quote: "不是勇气，而是", severity: "blocking" });
  expect(issue?.occurrences).toEqual([{ chapter: 1, line: 1, character: 1, length: 7 }]);
  expect(phrases("“这不是勇气，而是愚蠢。”")).toEqual([]);
  // The opening mark is never closed, so the speech holds to the end of the text and covers the
  // second line as well.
  expect(phrases("“这话没有说完。\n不是勇气，而是愚蠢。")).toEqual([]);
});

// Each text holds words that resemble a denial but trip a guard in the patterns. In 一句话也没说, for
// example, 也 stands behind 一 and two more characters, which the lookbehind before 也 rejects, so
// 没有抬头 finds no second half. Loosening one of those lookarounds shows up here as an unexpected
// finding.
test.each([
  ["a question", "你是不是他的人，是来骗我的？"],
  ["one denial, however strong", "不过他累了，一点也不想动。"],
  ["the other half of a pair that denies nothing", "不管谁来，也不开门。"],
  ["words that only begin or end with 不", "不远处的灯灭了，他也没回头。她忍不住哭了，却也不肯低头。"],
  ["a question and its answer", "去不去，他也没想好。有没有人来，她也不关心。"],
  ["a manner of doing", "他毫不犹豫地点头，她也没反对。"],
  ["what nobody expected", "没想到他也不知道。不知过了多久，她也没有醒来。"],
  ["a condition", "要不是下雨，也不会进这家店。要是他不来，她也不等。就算没人来，灯也没有熄。只要不下雨，也不用带伞。"],
  ["what is gone, or doesn't matter", "柜台没了，灯也没了。没事，他也不怪她。"],
  ["a denial and a question", "这不是他的刀，是不是他的人，谁知道。不是她，是否还有别人？"],
  ["one denial of everything", "他没有抬头，一句话也没说。"],
])("no half-sentence is denied in %s", (_, text) => expect(phrases(text)).toEqual([]));

// The counterpart of the table above: guards that grow too wide lose these. In the last text 没了
// and 没事 are normally exempt, but 解 behind 了 and 先 behind 事 make them denials again. Comparing the
// whole list of rules also proves that one sentence isn't reported twice.
test.each([
  "不解释，也不辩驳。",
  "他不问，她也不说。",
  "没有愤怒，也没有悲伤。",
  "他不哭也不闹。",
  "他没有回头，也没有停下。",
  "他没了解过，也没事先问。",
])("two denials in a row: %s", (text) => expect(phrases(text).map(({ rule }) => rule)).toEqual(["denialParallel"]));

// The columns are gestures, counted characters and findings shown. A rule needs both its least
// number of hits and its density: five in 1000 characters give 5.0, below 6, and four in 30 are
// dense but fewer than five. Six in 1000 meet the threshold exactly and count. However many hits
// there are, three are shown.
test.each([
  ["seven small gestures in a thousand characters", 7, 1000, 3],
  ["six", 6, 1000, 3],
  ["five in a long text", 5, 1000, 0],
  ["four in a short one", 4, 30, 0],
])("%s", (_, gestures, length, shown) => {
  // Five characters each, of which four count, because the comma is ignored. Seven gestures make
  // 28, and filler(973) adds 972 without its full stop: 1000 in all.
  const text = "他笑了下，".repeat(gestures);
  const issues = phrases(text + filler(length - gestures * 4 + 1));
  expect(issues.length).toBe(shown);
  for (const { message } of issues) expect(message).toMatch(`（全文 ${gestures} 处，约 ${gestures}.0/千字，阈值 6）`);
});

test("only the last words of a chapter are an ending", () => {
  // Three characters and 197 make 200, and the phrase at the very start is still within the
  // ending. One character more, in the next case, puts it outside.
  expect(phrases(`殊不知${filler(197)}`).map(({ rule }) => rule)).toEqual(["summaryEnding"]);
  expect(phrases(`殊不知${filler(198)}`)).toEqual([]);
});

test("an exempted sentence spares its own words only, an exempted word all that hold it", () => {
  // Two comparisons in ten counted characters are far above 12 in a thousand, so both are
  // reported. This rule quotes the whole sentence, which is why the exemption can be a sentence
  // too.
  const text = "他像一阵风。\n她像一阵风。";
  expect(phrases(text).map(({ quote }) => quote)).toEqual(["他像一阵风。", "她像一阵风。"]);
  expect(phrases(text, ["他像一阵风。"]).map(({ quote }) => quote)).toEqual(["她像一阵风。"]);
  // The exempted word is shorter than the hit 并非勇气，而是, and being contained in it is enough.
  expect(phrases("这并非勇气，而是愚蠢。", ["", "并非"])).toEqual([]);
  // A line that starts with # is a remark, blank lines are dropped, and the spaces and the
  // carriage return around an entry go.
  expect(parsePhraseWhitelist("# 说明\r\n\r\n 他像一阵风。 \r\n")).toEqual(["他像一阵风。"]);
});

test("the quote of a comparison in a long sentence holds the comparison", () => {
  // The comparison stands behind 70 other characters, so a quote cut short from the front of the
  // sentence could lose the very word it is about.
  const [issue] = phrases(`${"灯".repeat(70)}像${"火".repeat(10)}。`);
  expect(issue?.quote.length).toBeLessThanOrEqual(120);
  expect(issue?.quote).toContain("像");
});

// Both findings come from one rule in one chapter and differ by their line alone, so the dismissal
// must go by the full id and not by the rule.
test("a dismissed finding hides itself alone", () => {
  const issues = phrases("不是甲，而是乙。\n不是丙，而是丁。");
  expect(filterPhraseIssues(issues, [issues[0]?.id ?? ""])).toEqual(issues.slice(1));
});

// Each finding is written as kind, severity, line, character and length, counted from 0. In the
// placeholder row the bracket begins at character 5 and is 9 long, and no truncated finding comes
// with it. An empty list matters as much as a full one: those texts look damaged but are ordinary
// prose.
test.each([
  ["a finished chapter with blank lines of any kind behind it", "他走了。\r\n　　", []],
  ["an ellipsis before an ordinary word", "他沉默了……略一思索。", []],
  ["a closing mark behind the end", "“我知道……”", []],
  ["white space alone", " \n　", []],
  ["speech that breaks off on purpose", "“住手——”", []],
  ["a last line between marks of its own", "他笑了。\n【叮！恭喜宿主获得新手礼包】", []],
  ["a panel that says the same twice", "【挖矿熟练度+10点】\n【挖矿熟练度+10点】\n他笑了。", []],
  ["indented speech that says the same twice", "　　“你给我站住，听见没有！”\n　　“你给我站住，听见没有！”", []],
  ["words that hold those of an instruction", "他拿着详细纲要，记下每个剧情节点。", []],
  ["a narrator who can't go on, and an assistant", "我无法继续站在这里。他作为助手跟了三年。", []],
  ["a model that goes on about itself", "作为一个AI，我没有感情。", [["refusal", "blocking", 0, 0, 6]]],
  ["one that answers in English", "I’m sorry, but I can’t help with that.", [["refusal", "blocking", 0, 4, 18]]],
  ["the heading of the next volume behind the end", "他走了。\n\n第二卷 沪滨\n", []],
  ["that heading behind a text that stops", "雨停了。\n他走了，\n第二卷 沪滨", [["truncated", "blocking", 1, 0, 4]]],
  ["a text that stops in a sentence", "他推开门，", [["truncated", "blocking", 0, 0, 5]]],
  ["one that stops behind a quoted word", "他想起那句“好好活着”", [["truncated", "blocking", 0, 0, 11]]],
  [
    "a placeholder, which explains the missing end",
    "他推开门，（此处省略五百字）",
    [["placeholder", "blocking", 0, 5, 9]],
  ],
  ["a placeholder in speech", "“未完待续。”", [["placeholder", "blocking", 0, 1, 4]]],
  ["a chapter that is announced", "以下是第三章的正文：\n他走了。", [["meta", "blocking", 0, 0, 6]]],
  ["an answer of the model", "抱歉，我无法改写。", [["refusal", "blocking", 0, 0, 6]]],
  ["the same words from a character", "“抱歉，我无法答应。”", [["refusal", "advisory", 0, 1, 6]]],
  [
    "an instruction, and the common word in it",
    "本章任务完成。",
    [
      ["engineering", "blocking", 0, 0, 4],
      ["engineering", "advisory", 0, 0, 2],
    ],
  ],
])("degeneration: %s", (_, text, found) => {
  // Takes the first occurrence of each issue; further ones would go unnoticed here.
  const issues = faults(text).map(({ kind, severity, occurrences: [place] }) => [
    kind,
    severity,
    place?.line,
    place?.character,
    place?.length,
  ]);
  expect(issues).toEqual(found);
});

test("who dismisses the common word still sees the instruction", () => {
  const issues = faults("本章任务完成。");
  expect(filterDegenerationIssues(issues, [issues[1]?.id ?? ""]).map(({ quote }) => quote)).toEqual(["本章任务"]);
});

test("repeated sentences and lines are told once, from a length at which chance is out of the question", () => {
  const sentence = "风从雁门关的方向吹过来，带着铁锈味。";
  // Three copies give one finding that names the count, not one for each copy; two copies, as in
  // the next case, are tolerated.
  expect(faults(`${sentence}他等着。${sentence}${sentence}`).map(({ message }) => message)).toEqual([
    "同一句在本文重复 3 次（≥3 次即视为复读），请删到一次或改写。",
  ]);
  expect(faults(`${sentence}他等着。${sentence}`)).toEqual([]);
  // Lines are compared without punctuation, so 。 and ！ make no difference. Eight characters are
  // enough; the next case has seven and passes, and the one after it shows that a blank line
  // between the two ends the comparison.
  expect(faults("他把灯放在桌上了。\n他把灯放在桌上了！").map(({ kind }) => kind)).toEqual(["repeatLine"]);
  expect(faults("他把灯放桌上了。\n他把灯放桌上了。")).toEqual([]);
  expect(faults("他把灯放在桌上了。\n\n他把灯放在桌上了。")).toEqual([]);
});

// A pattern that searches to the end of the text from each opening would need time that grows with
// the square of the length. The blanks test the unbounded gap in the phrase patterns: the bounded
// run before it keeps the retries to a couple of dozen passes over them.
test("a chapter of openings that never close, or of blanks, is read at once", async () => {
  const taken = await cpuTime(() => {
    faults("（此处省略".repeat(20_000));
    faults(`作为${" ".repeat(80_000)}`);
    phrases(`不是${" ".repeat(40_000)}不${" ".repeat(40_000)}`);
  });
  expect(taken).toBeLessThan(2000);
});
