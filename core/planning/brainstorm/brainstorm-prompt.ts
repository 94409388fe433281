/** One request for a batch of ideas. */
import type { Prompt } from "../../craft/prompt.ts";
import { BRAINSTORM_SYSTEM_PROMPT } from "./brainstorm-modes.ts";

interface BrainstormPromptInput {
  typeLabel: string;
  /** What the author's type of idea asks for. */
  instruction: string;
  scopeLabel: string;
  context: string;
  count: number;
  withProsCons: boolean;
  /** Moods of the day. */
  hotspots?: string;
  seed?: string;
}

export function buildBrainstormPrompt(input: BrainstormPromptInput): Prompt {
  const { typeLabel, instruction, scopeLabel, context, count, withProsCons, hotspots = "", seed = "" } = input;
  const lines = [
    `请为${scopeLabel}做「${typeLabel}」头脑风暴，产出 ${count} 条候选。`,
    "",
    "## 类型指令",
    instruction.trim(),
    "",
    "## 范围上下文（仅供发散参考，不要在输出中复述本小节）",
    context.trim() || "（无）",
  ];
  if (hotspots.trim()) {
    lines.push("", "## 近期可化用的社会情绪素材（只借情绪结构做发散，不要把梗词本体写进候选）", hotspots.trim());
  }
  if (seed.trim()) {
    lines.push("", "## 作者灵感种子（本次发散要围绕或结合它展开，但不要把种子原文原样抄进候选）", seed.trim());
  }
  lines.push(
    "",
    "## 输出格式",
    `- 严格输出编号列表（1. 2. 3. ……共 ${count} 条），每条一个编号，编号之间不要空行。`,
    ...(withProsCons ? ["- 每条编号之下缩进两格，分别以「利：」「弊：」开头各写一句话，供作者对比决策。"] : []),
    "- 不要输出标题、代码围栏、解释或编号清单之外的任何内容。",
  );
  return { system: BRAINSTORM_SYSTEM_PROMPT, user: lines.join("\n") };
}
