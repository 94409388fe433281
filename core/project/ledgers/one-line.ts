/** Ledger texts may run over several lines; in a prompt or a report each entry takes one. */
import { cutToLength } from "../../text/word-count.ts";

export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ");
}

export function excerpt(text: string, length: number): string {
  return cutToLength(oneLine(text), length);
}
