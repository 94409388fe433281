/** Looks over the story engines of one round: are they three ideas, and are they new? */

import { STORY_SHAPE_NAMES } from "../../project/outline/story-vocabulary.ts";
import type { StoryEngine } from "../story-engine.ts";
import { compareKey, engineLeakText, findLeakedTitle, passageSearch } from "./text-likeness.ts";

/** Shorter fields are alike by chance. */
const SAME_FIELD_MIN_LENGTH = 8;

export function compareStoryEngines(
  engines: readonly StoryEngine[],
  referenceTitles: readonly string[] = [],
): string[] {
  const warnings = engines.flatMap((engine, at) => [
    ...shapeWarning(engineName(engine), engine.structure.shape),
    ...referenceTitles.flatMap((title) => {
      const leaked = findLeakedTitle(engineLeakText(engine), [title]);
      return leaked ? `「${engineName(engine)}」里出现了参考书名「${leaked}」，请确认不是照搬。` : [];
    }),
    ...engines.slice(at + 1).flatMap((other) => likenessWarnings(engine, other)),
  ]);
  return [...new Set(warnings)];
}

function engineName({ title, index }: StoryEngine): string {
  return title || `候选 ${index}`;
}

/** `owner` names what has the shape; "" for the only one in question. */
export function shapeWarning(owner: string, shape: string): string[] {
  const name = shape.trim();
  if (!name || STORY_SHAPE_NAMES.some((known) => known === name)) return [];
  return [`${owner && `「${owner}」的`}故事形状「${name}」不在九种词表内（作者自定义可忽略）。`];
}

function likenessWarnings(a: StoryEngine, b: StoryEngine): string[] {
  const pair = `「${engineName(a)}」与「${engineName(b)}」`;
  const isSame = (field: "mechanism" | "differentiation") => {
    const key = compareKey(a[field]);
    return key.length >= SAME_FIELD_MIN_LENGTH && key === compareKey(b[field]);
  };
  return [
    ...(isSame("mechanism") ? [`${pair}的核心机制几乎相同，建议换一批或改机制。`] : []),
    ...(isSame("differentiation") ? [`${pair}的差异化变量几乎相同，可能只是换皮。`] : []),
    ...(passageSearch(a.logline)(b.logline) ? [`${pair}的一句话故事有较长的重复表达，建议区分。`] : []),
    ...(a.title && a.title === b.title ? [`候选 ${a.index} 与候选 ${b.index} 的暂定名相同。`] : []),
  ];
}
