/** In which chapters a character is named, and how often. */
export interface AppearanceRecord {
  name: string;
  /** Ascending. */
  chapters: number[];
  totalMentions: number;
  /** By chapter number. */
  perChapter: Record<number, number>;
  lastChapter: number;
  status: string;
  deathChapter: number | null;
}
