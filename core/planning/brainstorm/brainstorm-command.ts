/**
 * Ideas for the asking: the author chooses what kind and for which part of the book, and gets batch after batch of them.
 * Nothing goes into the book but what he takes from the panel.
 */
import type { Project } from "../../../src/platform/book/project.ts";
import { readProjectFile } from "../../../src/platform/book/text-files.ts";
import { notifyProjectChanged } from "../../../src/platform/change-notification.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { PRESETS_FILE } from "../../../src/platform/project-layout.ts";
import { requireApiKey } from "../../ai/api-key-dialog.ts";
import type { ChatResult } from "../../ai/chat-types.ts";
import { withProject } from "../../ai/command-kit.ts";
import { runCheapTask } from "../../ai/generation/cheap-task.ts";
import { isCutOff } from "../../ai/generation/reply-text.ts";
import { formatLlmError, LlmError } from "../../ai/llm-errors.ts";
import { getSettings } from "../../ai/settings/settings-model.ts";
import { releaseTaskLock, tryAcquireTaskLock } from "../../ai/task-lock.ts";
import type { Prompt } from "../../craft/prompt.ts";
import { parseCustomPresets } from "../../craft/rewrite/custom-presets.ts";
import { hotspotInjectionText } from "../../project/notes/hotspots-file.ts";
import { buildBrainstormContext } from "./brainstorm-context.ts";
import {
  BRAINSTORM_COUNT,
  BRAINSTORM_MODES,
  BRAINSTORM_NAMING_MODE,
  BRAINSTORM_PLOT_MODE,
  type BrainstormMode,
  batchTemperature,
  mergeBrainstormModes,
} from "./brainstorm-modes.ts";
import { buildBrainstormPrompt } from "./brainstorm-prompt.ts";
import type { BrainstormPanelOpener } from "./brainstorm-protocol.ts";
import { parseBrainstormItems } from "./brainstorm-reply.ts";
import { clearBrainstormSeed, getBrainstormSeed } from "./brainstorm-seed.ts";
import { type BrainstormStart, type BrainstormTarget, resolveBrainstormTarget } from "./brainstorm-target.ts";
import { adoptAsVolumeInspiration, copyItem, injectIntoNextChapter } from "./item-actions.ts";

const BATCH_MAX_TOKENS = 2048;

export async function commandBrainstorm(
  ctx: ProjectContext,
  openPanel: BrainstormPanelOpener,
  start: BrainstormStart = {},
): Promise<void> {
  await withProject(ctx, async (project) => {
    const mode = await pickMode(ctx, project);
    if (!mode) return;
    if (mode.id === BRAINSTORM_NAMING_MODE) {
      const { pickNamingSource, runLocalNaming } = await import("../names/local-naming.ts");
      const source = await pickNamingSource(ctx);
      if (source === "local") await runLocalNaming(ctx, openPanel, project);
      if (source !== "ai") return;
    }
    if (!(await requireApiKey(ctx))) return;
    const target = await resolveBrainstormTarget(ctx, project, start);
    if (target) await openBrainstorm(ctx, project, openPanel, { mode, target });
  });
}

async function pickMode(ctx: ProjectContext, project: Project): Promise<BrainstormMode | undefined> {
  const presets = parseCustomPresets(await readProjectFile(project, PRESETS_FILE));
  const all = mergeBrainstormModes(BRAINSTORM_MODES, presets);
  const modes = [
    ...all.filter(({ source }) => source === "builtin"),
    ...all.filter(({ source }) => source === "preset"),
  ];
  const labels = modes.map(({ id, label, source }) => {
    if (source === "preset") return `${label}［presets.md］`;
    return id === BRAINSTORM_NAMING_MODE ? `${label}（可选本地词库：零 token · 重名检测）` : label;
  });
  const answer = await ctx.adapter.interaction.pick(
    labels,
    "头脑风暴：选发散类型（1/2）——情节走向 × 本卷范围 = 走向分叉（每条附利/弊）；presets.md 可加自定义类型",
  );
  return answer === undefined ? undefined : modes[labels.indexOf(answer)];
}

interface Brainstorm {
  mode: BrainstormMode;
  target: BrainstormTarget;
}

/** Settles with the first batch; the panel lives on. */
async function openBrainstorm(
  ctx: ProjectContext,
  project: Project,
  openPanel: BrainstormPanelOpener,
  { mode, target }: Brainstorm,
): Promise<void> {
  const { premise, synopsis, meta, root } = project;
  const withProsCons = mode.id === BRAINSTORM_PLOT_MODE && target.volume !== undefined;
  const seed = getBrainstormSeed(root);
  const prompt = buildBrainstormPrompt({
    typeLabel: mode.label,
    instruction: mode.instruction,
    scopeLabel: target.scopeLabel,
    context: buildBrainstormContext({ ...target.material, bookTitle: meta.title, premise, synopsis }),
    count: BRAINSTORM_COUNT,
    withProsCons,
    hotspots: await hotspotInjectionText(project),
    seed,
  });

  let batches = 0;
  const runBatch = async () => {
    if (!tryAcquireTaskLock()) {
      panel.fail("另一个任务正在进行中，请等它结束后再「换一批」。");
      return;
    }
    try {
      panel.setStreaming();
      const reply = await requestIdeas(ctx, prompt, batches++, (text) => panel.appendDelta(text));
      if (!reply.text.trim()) {
        panel.fail("生成结果为空，请「换一批」重试。");
        return;
      }
      panel.setItems(parseBrainstormItems(reply.text, { withProsCons }), isCutOff(reply));
      clearBrainstormSeed(root, seed);
    } catch (error) {
      panel.fail(formatLlmError(error));
    } finally {
      releaseTaskLock();
    }
  };

  const panel = openPanel(
    {
      label: `头脑风暴：${mode.label} · ${target.shortLabel}`,
      allowVolumeAdopt: target.volume !== undefined,
      withProsCons,
    },
    {
      onAdoptVolume: (index) => adoptAsVolumeInspiration(ctx, project, target, panel, index),
      onInject: (index) => injectIntoNextChapter(ctx, project, panel, index),
      onCopy: (index) => copyItem(ctx, panel, index),
      onReroll: runBatch,
    },
  );
  await runBatch();
}

/** With the key and the provider of this moment: the author may have changed them while the panel was open. */
async function requestIdeas(
  ctx: ProjectContext,
  prompt: Prompt,
  batch: number,
  onDelta: (text: string) => void,
): Promise<ChatResult> {
  const temperature = batchTemperature(getSettings(ctx), batch);
  const options = { tier: "planning", temperature, category: "头脑风暴", onDelta } as const;
  const reply = await runCheapTask(ctx, prompt, BATCH_MAX_TOKENS, options);
  if (!reply) throw new LlmError("未配置 API Key", "auth");
  notifyProjectChanged();
  return reply;
}
