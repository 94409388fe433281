/**
 * Reads the author's free genre text ("都市异能", "古代言情 宅斗") and says which tables of terms and rules are meant.
 * It gives ids only: who needs a genre's terms does not load the rule texts.
 */
import type { Relationship, Tone } from "../premise-directives.ts";
import {
  CULTIVATION_MARKERS,
  DARK_GENRE_MARKERS,
  EMOTION_GENRE_SYNONYMS,
  ENSEMBLE_MARKERS,
  FAMILY_WORD,
  FANTASY_MARKERS,
  FARMING_ELSEWHERE_MARKERS,
  FARMING_WORD,
  FOLK_MARKERS,
  INFINITE_MARKERS,
  LITERARY_MARKERS,
  MECHANISM_GENRE_SYNONYMS,
  NON_REALISTIC_SETTING_MARKERS,
  REALISTIC_MARKERS,
  REALISTIC_SETTING_MARKERS,
  REALISTIC_SKIP_MARKERS,
  SCIFI_MARKERS,
} from "./genre-words.ts";
import { wantedGenre } from "./wanted-genre.ts";

/** How chapters of a book are written, planned and read. */
export type ChapterProfileId =
  "power" | "emotion" | "suspense" | "infinite" | "folk" | "ensemble" | "history" | "literary" | "scifi" | "realistic";

/** Genres that live on feelings. */
export type EmotionGenreId = keyof typeof EMOTION_GENRE_SYNONYMS;

/** How the protagonist's edge works in a genre. */
export type MechanismGenreId = keyof typeof MECHANISM_GENRE_SYNONYMS;

/** In the order of the tables: of several genres that a text names, the first counts. */
const EMOTION_GENRE_IDS = Object.keys(EMOTION_GENRE_SYNONYMS) as EmotionGenreId[];
const MECHANISM_GENRE_IDS = Object.keys(MECHANISM_GENRE_SYNONYMS) as MechanismGenreId[];

export function emotionGenreOf(written = ""): EmotionGenreId | undefined {
  const genre = wantedGenre(written);
  const text = containsAny(genre, FARMING_ELSEWHERE_MARKERS) ? genre.replaceAll(FARMING_WORD, " ") : genre;
  return EMOTION_GENRE_IDS.find((id) => containsAny(text, EMOTION_GENRE_SYNONYMS[id]));
}

export function mechanismGenreOf(written = ""): MechanismGenreId | undefined {
  // It plays in a city, without sects and realms.
  const genre = wantedGenre(written).replace(/(?:都市|现代)奇幻/g, "都市异能");
  const fantastic = containsAny(genre, REALISTIC_SKIP_MARKERS);
  return MECHANISM_GENRE_IDS.find(
    (id) => !(id === "realistic" && fantastic) && containsAny(genre, MECHANISM_GENRE_SYNONYMS[id]),
  );
}

export function chapterProfileOf(written = ""): ChapterProfileId {
  const genre = wantedGenre(written);
  if (emotionGenreOf(genre)) return "emotion";
  // Instances and folk tales share readers and words; what the author names first is what he writes.
  const infinite = firstMarkerIndex(genre, INFINITE_MARKERS);
  const folk = firstMarkerIndex(genre, FOLK_MARKERS);
  if (infinite >= 0 && (folk < 0 || infinite < folk)) return "infinite";
  if (folk >= 0) return "folk";
  if (containsAny(genre, ENSEMBLE_MARKERS)) return "ensemble";
  if (genre.includes(FAMILY_WORD) && containsAny(genre, CULTIVATION_MARKERS)) return "ensemble";
  const mechanism = mechanismGenreOf(genre);
  if (mechanism === "suspense" || mechanism === "history") return mechanism;
  if (containsAny(genre, SCIFI_MARKERS)) return "scifi";
  if (containsAny(genre, REALISTIC_MARKERS) && !containsAny(genre, FANTASY_MARKERS)) return "realistic";
  return containsAny(genre, LITERARY_MARKERS) ? "literary" : "power";
}

/** A modern or real-life setting, with nothing fantastic, historical or supernatural in it. */
export function isRealisticSetting(written = ""): boolean {
  const genre = wantedGenre(written);
  return !containsAny(genre, NON_REALISTIC_SETTING_MARKERS) && containsAny(genre, REALISTIC_SETTING_MARKERS);
}

/** What the genre text itself says about romance; the author's directive goes before it. */
export function detectNoCp(genre = ""): Relationship | undefined {
  return /无\s*cp|独狼|无感情线|无恋爱/i.test(genre) ? "no-cp" : undefined;
}

/** What the genre text itself says about the tone; the author's directive goes before it. */
export function detectDarkTone(genre = ""): Tone | undefined {
  return containsAny(genre, DARK_GENRE_MARKERS) ? "dark" : undefined;
}

/** Where the first of the words begins, or -1. */
function firstMarkerIndex(text: string, markers: readonly string[]): number {
  const found = markers.map((marker) => text.indexOf(marker)).filter((at) => at >= 0);
  return found.length === 0 ? -1 : Math.min(...found);
}

function containsAny(text: string, markers: readonly string[]): boolean {
  return markers.some((marker) => text.includes(marker));
}
