/*
 * Takes the sample chapters of a form through the parser for volume chapter lists, writes each
 * chapter back as lines and compares them with the samples. Then it splits the summaries and
 * checks which clues count as planted, in the foreshadowing lines and in the beats alike.
 */
import { expect, test } from "vitest";
import { formatFidelityLines } from "../../project/outline/chapter-header.ts";
import type { Fidelity } from "../../project/outline/outline-model.ts";
import { splitChapterSummary } from "../../project/outline/scene-beats.ts";
import { parseVolumeChapterList } from "../../project/outline/volume-plan.ts";
import { type ChapterFormat, chapterListForm } from "./chapter-list-forms.ts";

/** Models copy the samples' form to the mark: what our reader would lose of a sample it would lose of every reply. */
test.each<[Fidelity | undefined, ChapterFormat, string[]]>([
  ["purpose", "rolling", []],
  ["detail", "rolling", ["半封信", "铜钥匙"]],
  ["ready", "rolling", ["铜钥匙"]],
  [undefined, "rolling", ["半封信", "铜钥匙"]],
  [undefined, "beats", ["铜钥匙"]],
])("sample chapters read whole: %s, %s", (fidelity, format, plants) => {
  // Joined with a blank line, as chapterFormLines shows them to the model.
  const samples = chapterListForm(fidelity, format).samples.join("\n\n");
  const chapters = parseVolumeChapterList("第一卷", samples);
  const linesOf = (text: string) => text.split("\n").filter((line) => line !== "");
  const readBack = chapters.flatMap((chapter) => [
    `### ${chapter.title}`,
    ...formatFidelityLines(chapter),
    ...linesOf(chapter.summary),
  ]);
  // Sorted on both sides: a lost, changed or doubled line fails, a different order doesn't.
  expect(readBack.sort()).toEqual(linesOf(samples).sort());
  const clues = chapters.map(({ summary }) => splitChapterSummary(summary));
  expect(
    clues.flatMap(({ foreshadow, beats }) => [...foreshadow.plant, ...beats.flatMap((beat) => beat.foreshadowPlant)]),
  ).toEqual(plants);
});
