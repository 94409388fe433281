/** What a row of the table measures, and what comes of it. */

export interface Row {
  /** Names the row on the command line. */
  id: string;
  title: string;
  /** The most that the full book may take, in milliseconds. Absent where only the comparison with a package counts. */
  bound?: number;
  /** How the time may grow with the book; absent where only the bound counts. */
  growth?: "none" | "linear";
  /** Opens the plain long book and leaves it as it is: all such rows share one device, where it is stored once. */
  sharesBook?: true;
  /** Sets everything up for a book of so many chapters; none of this is timed. */
  prepare(chapters: number): Promise<Work> | Work;
}

export interface Work {
  run(): unknown;
  /** Puts things back before each run, untimed. */
  reset?(): unknown;
  /** Milliseconds of the last run that count, where not all of them do. */
  counted?(): number;
  rivals?: readonly Rival[];
  /** What has to hold besides the time. Asked once, after the last run. */
  findings?(): Finding[] | Promise<Finding[]>;
}

/** A package from the registry that does the same, or a part of it. */
export interface Rival {
  name: string;
  /** What both do. */
  what: string;
  ours(): unknown;
  theirs(): unknown;
}

export interface Finding {
  text: string;
  holds: boolean;
}

export interface Measure {
  /** Milliseconds of a run that little else disturbed. */
  ms: number;
  rivals: { name: string; what: string; ours: number; theirs: number }[];
  findings: Finding[];
}
