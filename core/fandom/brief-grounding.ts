/** Whether a brief was made from its material, or from what the model remembers. */
import { splitLines } from "../text/lines.ts";
import { stripDoubtSection } from "./research-brief.ts";

const MIN_KEY_LENGTH = 2;
/** Fewer facts say nothing about the others. */
const MIN_CHECKED = 6;

interface BriefGrounding {
  checked: number;
  grounded: number;
  lowCoverage: boolean;
}

export function briefGroundingCheck(brief: string, material: string): BriefGrounding {
  const reference = material.trim().toLowerCase();
  if (!reference) return { checked: 0, grounded: 0, lowCoverage: false };
  const facts = splitLines(stripDoubtSection(brief))
    .map((line) => factLineKeys(line.trim()))
    .filter((keys) => keys.length > 0);
  const grounded = facts.filter((keys) => keys.some((key) => reference.includes(key.toLowerCase()))).length;
  const lowCoverage = facts.length >= MIN_CHECKED && grounded / facts.length < 0.5;
  return { checked: facts.length, grounded, lowCoverage };
}

/** The words by which a fact can be found again: what it is about, and what is said of that. */
function factLineKeys(line: string): string[] {
  if (!/^-\s+\S/.test(line)) return [];
  const [label = "", ...values] = line.slice(1).split(/[：:]|——/);
  const words = values.flatMap((value) => value.split(/[、，,；;。\s]/));
  return [...new Set([label, ...words].map((key) => key.trim()))].filter((key) => key.length >= MIN_KEY_LENGTH);
}
