/** The structured lines a chapter summary may carry among its prose: scene beats and foreshadow markers. */

export interface Beat {
  /** The scene in one sentence, with every part of the line that fits no field. */
  text: string;
  goal: string;
  conflict: string;
  outcome: string;
  reaction: string;
  dilemma: string;
  decision: string;
  /** The word target as written. */
  words?: number;
  /** 爽点: the chapter's payoff. */
  isClimax: boolean;
  /** 低谷: the chapter's lowest point. */
  isLow: boolean;
  foreshadowPlant: string[];
  foreshadowResolve: string[];
}

export interface ForeshadowMarkers {
  plant: string[];
  resolve: string[];
  /** Parts that carry neither 埋 nor 收. */
  stray: string[];
}

export interface SummaryParts {
  /** The summary without its beat and marker lines. */
  prose: string;
  beats: Beat[];
  foreshadow: { plant: string[]; resolve: string[] };
}

/** The parts of a beat that bear a label, in the order in which they are written. */
export const BEAT_FIELDS = {
  目标: "goal",
  冲突: "conflict",
  结果: "outcome",
  反应: "reaction",
  两难: "dilemma",
  决定: "decision",
} as const;

const LEAD_IN = "^\\s*(?:[-*]|\\d+\\s*[.、)])\\s*";
const BEAT_LINE_RE = new RegExp(`${LEAD_IN}节拍[0-9一二三四五六七八九十]*\\s*[:：](.*)$`, "s");
const MARKER_LINE_RE = new RegExp(`${LEAD_IN}伏笔\\s*[:：](.*)$`, "s");
const TEXT_FIELD_RE = /^(目标|冲突|结果|反应|两难|决定)\s*[:：](.*)$/s;
const WORDS_RE = /^(?:约?\s*(\d+)\s*字|字数\s*[:：]\s*约?\s*(\d+)\s*字?)$/;
const FORESHADOW_RE = /^伏笔\s*[:：]\s*(\S.*)$/s;
const VERB_RE = /^([埋收])\s*(\S.*)$/s;

/** Reads "埋甲、乙 ｜ 收丙". A name without a verb belongs to the verb before it. */
export function parseForeshadowMarkers(text: string): ForeshadowMarkers {
  const markers: ForeshadowMarkers = { plant: [], resolve: [], stray: [] };
  for (const part of text.split(/[｜|/]/)) {
    if (!part.trim()) continue;
    const items = part.split(/[、，,]/).map((item) => item.trim());
    if (!VERB_RE.test(items[0] ?? "")) {
      markers.stray.push(part.trim());
      continue;
    }
    let names = markers.plant;
    for (const item of items) {
      const [, verb, name = item] = VERB_RE.exec(item) ?? [];
      if (verb) names = verb === "埋" ? markers.plant : markers.resolve;
      if (name) names.push(name);
    }
  }
  return markers;
}

/** Reads what stands after "节拍：". A part that fits no field, or one already filled, joins the beat's text. */
export function parseBeat(content: string): Beat {
  const beat: Beat = {
    text: "",
    goal: "",
    conflict: "",
    outcome: "",
    reaction: "",
    dilemma: "",
    decision: "",
    isClimax: false,
    isLow: false,
    foreshadowPlant: [],
    foreshadowResolve: [],
  };
  const texts: string[] = [];
  let foreshadowSeen = false;
  for (const part of content.split(/[｜|]/).map((raw) => raw.trim())) {
    const [, label, value = ""] = TEXT_FIELD_RE.exec(part) ?? [];
    const field = BEAT_FIELDS[label as keyof typeof BEAT_FIELDS];
    const words = WORDS_RE.exec(part);
    const foreshadow = foreshadowSeen ? null : FORESHADOW_RE.exec(part);
    if (!part) {
    } else if (field && !beat[field]) {
      beat[field] = value.trim();
    } else if (words && beat.words === undefined) {
      beat.words = Number(words[1] ?? words[2]);
    } else if (foreshadow) {
      const markers = parseForeshadowMarkers(foreshadow[1] ?? "");
      beat.foreshadowPlant.push(...markers.plant);
      beat.foreshadowResolve.push(...markers.resolve);
      texts.push(...markers.stray);
      foreshadowSeen = true;
    } else if (/^【?爽点】?$/.test(part)) {
      beat.isClimax = true;
    } else if (/^【?低谷】?$/.test(part)) {
      beat.isLow = true;
    } else {
      texts.push(part);
    }
  }
  beat.text = texts.join(" ｜ ");
  return beat;
}

/** The names on a foreshadow marker line; nothing for a line that says anything else besides. */
function readMarkerLine(line: string): ForeshadowMarkers | undefined {
  const [, content] = MARKER_LINE_RE.exec(line) ?? [];
  if (content === undefined) return undefined;
  const markers = parseForeshadowMarkers(content);
  return !markers.stray.length && markers.plant.length + markers.resolve.length > 0 ? markers : undefined;
}

export function splitChapterSummary(summary: string): SummaryParts {
  const beats: Beat[] = [];
  const foreshadow: SummaryParts["foreshadow"] = { plant: [], resolve: [] };
  const lines = summary.split("\n");
  const prose = lines.filter((line) => {
    const [, content] = BEAT_LINE_RE.exec(line) ?? [];
    if (content !== undefined) {
      beats.push(parseBeat(content));
      return false;
    }
    const markers = readMarkerLine(line);
    foreshadow.plant.push(...(markers?.plant ?? []));
    foreshadow.resolve.push(...(markers?.resolve ?? []));
    return !markers;
  });
  return { prose: prose.length < lines.length ? prose.join("\n").trim() : summary, beats, foreshadow };
}

/** Without the foreshadow names: a chapter's foreshadowing stands on its own marker lines. */
export function formatBeatLine(beat: Beat): string {
  const parts = [beat.text];
  for (const [label, field] of Object.entries(BEAT_FIELDS)) parts.push(beat[field] && `${label}：${beat[field]}`);
  if (beat.words !== undefined) parts.push(`约${beat.words}字`);
  if (beat.isClimax) parts.push("爽点");
  if (beat.isLow) parts.push("低谷");
  return `- 节拍：${parts.filter(Boolean).join(" ｜ ")}`;
}

/** The summary's marker lines as they stand, for a writer that puts new beats in place of the old ones. */
export function foreshadowMarkerLines(summary: string): string[] {
  return summary.split("\n").filter((line) => readMarkerLine(line));
}

/** A word budget for every beat: its own target, or an equal share of what the others leave. */
export function fillBeatWords(beats: readonly Pick<Beat, "words">[], targetWords: number): number[] {
  const open = beats.filter((beat) => beat.words === undefined).length;
  const spoken = beats.reduce((sum, beat) => sum + (beat.words ?? 0), 0);
  const left = Math.max(0, Math.round(targetWords) - spoken);
  const share = Math.floor(left / Math.max(1, open));
  let extra = left - share * open;
  return beats.map((beat) => beat.words ?? share + (extra-- > 0 ? 1 : 0));
}
