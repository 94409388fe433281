/** What drives a new book: one of the ideas that topic development offers, with everything a premise is made from. */

export interface StoryEngine {
  /** Tells the candidates of one round apart. */
  index: number;
  title: string;
  logline: string;
  genre: string;
  /** What a reader of this genre is promised. */
  promise: string;
  /** The protagonist's edge. */
  mechanism: string;
  mechanismForm: string;
  mechanismCost: string;
  mechanismLimit: string;
  /** Conflicts that the mechanism is good for. */
  mechanismUses: string[];
  protagonist: string;
  antagonist: string;
  /** The levels on which the antagonist comes back. */
  escalation: string[];
  differentiation: string;
  theme: string;
  worldRules: string[];
  structure: StructurePrescription;
  /** Where the conflicts of later volumes come from. */
  sustainability: string[];
  risk: string;
  /** The candidate as the model wrote it. */
  raw: string;
  feasibility?: FeasibilityVerdict;
}

export interface StructurePrescription {
  /** The name of a story shape. */
  shape: string;
  volumePhases: string;
  goldenThree: string;
  promiseLadder: string;
  firstVolumeClimax: string;
}

/** What the rankings say of an idea's chances. */
export interface FeasibilityVerdict {
  level: "high" | "mid";
  reasons: string[];
}

/** Fills the gaps of a stored engine. */
export const EMPTY_STORY_ENGINE: Readonly<StoryEngine> = {
  index: 0,
  title: "",
  logline: "",
  genre: "",
  promise: "",
  mechanism: "",
  mechanismForm: "",
  mechanismCost: "",
  mechanismLimit: "",
  mechanismUses: [],
  protagonist: "",
  antagonist: "",
  escalation: [],
  differentiation: "",
  theme: "",
  worldRules: [],
  structure: { shape: "", volumePhases: "", goldenThree: "", promiseLadder: "", firstVolumeClimax: "" },
  sustainability: [],
  risk: "",
  raw: "",
};
