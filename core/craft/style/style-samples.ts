/**
 * Short passages that show a model, and the author, what prose of a kind of book sounds like.
 *
 * samples/<lens>.md, UTF-8, for the lenses power, emotion, suspense and literary: the passage alone, without heading
 * or notes, its paragraphs joined by single line breaks. No line may begin with "#" or ">", which would make it a note.
 */
import { type ChapterProfileId, chapterProfileOf } from "../genre/genre-matching.ts";
import emotion from "./samples/emotion.md?raw";
import literary from "./samples/literary.md?raw";
import power from "./samples/power.md?raw";
import suspense from "./samples/suspense.md?raw";

const SAMPLES = { power, emotion, suspense, literary };

/** The sample for a genre, and the chapter profile that it speaks for. */
export function styleSampleFor(genre?: string): { lens: ChapterProfileId; text: string } {
  const profile = chapterProfileOf(genre);
  const lens = profile === "emotion" || profile === "suspense" || profile === "literary" ? profile : "power";
  return { lens, text: SAMPLES[lens].trim() };
}
