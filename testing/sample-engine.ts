/** A complete story engine, as its reader makes it of a model's reply. */
import { parseStoryEngines, type StoryEngine } from "../core/market/story-engine.ts";
import { ENGINES_REPLY } from "./reply-samples/topic-replies.ts";

export function sampleEngine(changes: Partial<StoryEngine> = {}): StoryEngine {
  const [engine] = parseStoryEngines(ENGINES_REPLY).candidates;
  if (!engine) throw new Error("The sample reply has no engine.");
  return { ...engine, ...changes };
}
