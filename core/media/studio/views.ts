/** The screens of the workbench, and the sections of its navigation. */

const VIEW_IDS = [
  "overview",
  "premise-edit",
  "checks",
  "outline",
  "shelf",
  "materials",
  "material",
  "docs",
  "fandom",
  "world",
  "synopsis",
  "state",
  "characters",
  "foreshadowing",
  "timeline",
  "data",
  "chapter",
] as const;

export type ViewId = (typeof VIEW_IDS)[number];

/** Ids of screens that have become part of another. */
const RETIRED: ReadonlyMap<unknown, ViewId> = new Map([
  ["consistency", "checks"],
  ["profanity", "checks"],
  ["review", "checks"],
]);

/** Whatever names no screen means the overview. */
export function viewOf(value: unknown): ViewId {
  return VIEW_IDS.find((view) => view === value) ?? RETIRED.get(value) ?? "overview";
}

/** A phone has room for these in its bar; the others are behind "更多". */
export interface NavSection {
  readonly view: ViewId;
  readonly label: string;
  readonly pinned: boolean;
  /** On the "更多" button, while the section is shown. */
  readonly shortLabel?: string;
}

export const NAV: readonly NavSection[] = [
  { view: "overview", label: "概览", pinned: true },
  { view: "checks", label: "检查中心", pinned: true },
  { view: "outline", label: "大纲", pinned: true },
  { view: "shelf", label: "书架", pinned: true },
  { view: "materials", label: "素材箱", pinned: true },
  { view: "docs", label: "设定", pinned: false },
  { view: "data", label: "写作数据", pinned: false, shortLabel: "数据" },
];
