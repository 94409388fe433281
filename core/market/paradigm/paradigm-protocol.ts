/** What the pattern library's page and its host tell each other. */

/** One category as a card. */
export interface ParadigmFile {
  id: string;
  title: string;
  /** Entries in the file. */
  count: number;
  /** Of these, the ones that more than one book bears out. */
  crossBook: number;
  /** The whole file; "" where there is none. */
  text: string;
}

export type ParadigmRequest =
  | { type: "ready" }
  | { type: "close" }
  | { type: "rebuild" }
  | { type: "save"; id: string; text: string }
  | { type: "clear"; id: string };

export type ParadigmMessage =
  { type: "snapshot"; dir: string; files: ParadigmFile[] } | { type: "notice"; message: string };
