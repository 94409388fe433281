/** Has the characters or the world shortened: nearly every request carries them. */
import { readProjectDoc } from "../../../src/platform/book/project-docs.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { withProject } from "../../ai/command-kit.ts";
import { characterDocument } from "../../ai/context/setting-cards.ts";
import type { CandidatePanelFactory } from "../../ai/host-registry.ts";
import { longestReply } from "../../ai/model-limits.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { estimateTokens, takeWithinBudget } from "../../text/token-budget.ts";
import { reviseProjectDoc } from "./revise-document.ts";
import { REVISION_LABELS } from "./revision-prompt.ts";

/** A shorter document is lean already. */
const SLIM_MIN_TOKENS = 1500;
const SLIM_TARGET_FLOOR = 500;
const TARGET_SHARE = 0.6;

type SlimmableDoc = "characters" | "world";

/** The revision that it starts takes the lock. */
export async function slimCanon(ctx: ProjectContext, openCandidates: CandidatePanelFactory): Promise<void> {
  const wanted = await withProject(ctx, async (project) => {
    const texts = {
      characters: await readProjectDoc(project, "characters"),
      world: await readProjectDoc(project, "world"),
    };
    const tokens = { characters: estimateTokens(texts.characters), world: estimateTokens(texts.world) };
    const target = await chooseTarget(ctx, tokens);
    return target && { ...target, text: texts[target.kind] };
  });
  if (!wanted) return;
  const { kind, tokens, target, text } = wanted;
  const settings = getSettings(ctx);
  if (tokens <= longestReply(settings)) {
    await reviseProjectDoc(ctx, openCandidates, kind, buildSlimInstruction(wanted), { isToShorten: true });
    return;
  }
  const share = target / tokens;
  const longest = longestSections(text, settings.maxOutputTokens / share);
  const length = longest.reduce((sum, section) => sum + section.tokens, 0);
  ctx.adapter.notify.info(
    `${REVISION_LABELS[kind]}太长，AI 一次写不完：这次先精简最长的 ${longest.length} 节，之后再点一次会接着精简。`,
  );
  const instruction = `把给出的 ${longest.length} 个小节压缩到约 ${Math.round(length * share)} token（当前约 ${length} token）：去掉重复表述与流水账，小节一个不增、一个不删；关键设定、重要关系、与未回收伏笔相关的信息必须保留。`;
  await reviseProjectDoc(ctx, openCandidates, kind, instruction, {
    sections: new Set(longest.map(({ title }) => title)),
    isToShorten: true,
  });
}

/** At least one. The list of the cast is none of them: other documents follow it. */
function longestSections(text: string, budget: number): { title: string; tokens: number }[] {
  const sections = characterDocument(text).cards.map(({ title, section }) => ({
    title,
    tokens: estimateTokens(section),
  }));
  sections.sort((a, b) => b.tokens - a.tokens);
  const taken = takeWithinBudget(sections, budget, ({ tokens }) => tokens);
  return taken.length > 0 ? taken : sections.slice(0, 1);
}

interface SlimTarget {
  kind: SlimmableDoc;
  tokens: number;
  target: number;
}

async function chooseTarget(
  ctx: ProjectContext,
  documents: Record<SlimmableDoc, number>,
): Promise<SlimTarget | undefined> {
  const { notify, interaction } = ctx.adapter;
  if (Math.max(documents.characters, documents.world) < SLIM_MIN_TOKENS) {
    notify.info("人物设定与世界观都已很精简，无需瘦身。");
    return undefined;
  }
  const items = new Map(
    (["characters", "world"] as const).map((kind) => [
      `${REVISION_LABELS[kind]}（当前约 ${documents[kind]} token）`,
      kind,
    ]),
  );
  const kind = items.get((await interaction.pick([...items.keys()], "选择要瘦身的设定文档")) ?? "");
  if (!kind) return undefined;
  const tokens = documents[kind];
  if (tokens < SLIM_MIN_TOKENS) {
    notify.info("这份设定已经很精简，无需瘦身。");
    return undefined;
  }
  const answer = await interaction.input(
    `目标 token 预算（当前约 ${tokens} token；瘦身后每次生成都少带这些）`,
    String(Math.max(SLIM_TARGET_FLOOR, Math.floor(tokens * TARGET_SHARE))),
    `${SLIM_TARGET_FLOOR} ~ ${tokens - 1} 之间的整数`,
  );
  if (answer === undefined) return undefined;
  const target = Number.parseInt(answer.trim(), 10);
  if (target >= SLIM_TARGET_FLOOR && target < tokens) return { kind, tokens, target };
  notify.warn(`目标预算需为 ${SLIM_TARGET_FLOOR} ~ ${tokens - 1} 之间的整数。`);
  return undefined;
}

function buildSlimInstruction({ kind, tokens, target }: SlimTarget): string {
  const goal = `把这份${REVISION_LABELS[kind]}压缩到约 ${target} token（当前约 ${tokens} token）`;
  return kind === "characters"
    ? `${goal}：合并戏份少的次要人物，删除已退场且不再影响后续剧情的角色，去掉重复表述与流水账；主角与核心人物的关键设定、重要关系、与未回收伏笔相关的信息必须保留。人物有增删时，用「## 更新：人物总览」同步清单小节。`
    : `${goal}：合并重复表述，删除已被剧情废弃或取代的旧设定，去掉流水账；力量体系、核心规则、仍在影响剧情的势力与地理设定必须保留。`;
}
