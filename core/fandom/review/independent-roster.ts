/** The people of the source work, named anew from the material alone, by a model that hasn't seen the draft. */
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { buildIndependentRosterPrompt, type IndependentRosterInput } from "../../craft/prompts/fandom-checks.ts";
import { dedupeRosterBlocks, splitRosterBlocks } from "../../project/bible/fandom-roster.ts";
import { splitLines } from "../../text/lines.ts";
import { askArchivist, unlessCancelled } from "../fandom-request.ts";
import { sanitizeRosterLines } from "../replies/reply-cleaning.ts";

interface RosterEntry {
  name: string;
  /** The line that names and introduces him. */
  line: string;
}

/** Fails when the author cancels. */
export async function runIndependentRoster(
  ctx: ProjectContext,
  input: IndependentRosterInput,
): Promise<{ entries: RosterEntry[]; error?: unknown }> {
  const reply = unlessCancelled(
    await askArchivist(ctx, buildIndependentRosterPrompt(input), {
      label: "独立复述原作人物",
      category: "原作档案(独立复述)",
      maxTokens: 2048,
    }),
  );
  return reply.ok ? { entries: parseIndependentRoster(reply.text) } : { entries: [], error: reply.error };
}

export function parseIndependentRoster(reply: string): RosterEntry[] {
  const blocks = dedupeRosterBlocks(sanitizeRosterLines(reply, { orphanSubfields: "drop" }));
  return rosterEntries(blocks.join("\n"));
}

export function rosterEntries(roster: string): RosterEntry[] {
  return splitRosterBlocks(roster).flatMap(({ name, block }) =>
    name ? { name, line: splitLines(block)[0] ?? "" } : [],
  );
}
