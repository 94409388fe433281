/** Names without a model: from the word banks, with a warning where the book has the name already. */
import { listChapters } from "../../../src/platform/book/chapter-store.ts";
import type { Project } from "../../../src/platform/book/project.ts";
import type { ProjectContext } from "../../../src/platform/platform-adapter.ts";
import { BRAINSTORM_COUNT } from "../brainstorm/brainstorm-modes.ts";
import type { BrainstormItem, BrainstormPanelOpener } from "../brainstorm/brainstorm-protocol.ts";
import { copyItem } from "../brainstorm/item-actions.ts";
import { checkNameClashes, detectNameGenre, generateLocalNames, type NameClash } from "./name-generator.ts";
import { NAME_WORD_BANKS, type NameCategory, type NameGenre } from "./word-banks.ts";

/** Two batches within one millisecond still differ. */
const SEED_STEP = 7919;

export async function pickNamingSource(ctx: ProjectContext): Promise<"local" | "ai" | undefined> {
  const local = "本地词库（零 token · 无 API Key 可用 · 附重名检测）";
  const model = "AI 发散（带范围上下文，贴题材与既有设定）";
  const title = "起名：选来源（本地词库组合或 AI 定向发散，同一面板展示）";
  const answer = await ctx.adapter.interaction.pick([local, model], title);
  return answer && (answer === local ? "local" : "ai");
}

export async function runLocalNaming(
  ctx: ProjectContext,
  openPanel: BrainstormPanelOpener,
  project: Project,
): Promise<void> {
  const genre = await pickNameBankGenre(ctx, project);
  const category = genre && (await pickNameCategory(ctx, genre));
  if (!category) return;
  const texts = (await listChapters(project)).map(({ content }) => content);

  let batches = 0;
  const showNames = () => {
    const seed = (Date.now() + batches++ * SEED_STEP) % 2 ** 32;
    const names = generateLocalNames({ genre, categoryId: category.id, count: BRAINSTORM_COUNT, seed });
    const clashes = checkNameClashes(names, project.entities, texts);
    const items = names.map((text, i): BrainstormItem => {
      const clash = clashes[i];
      return clash ? { text, note: clashNote(clash) } : { text };
    });
    panel.setItems(items, false);
  };
  const label = `起名：${category.label} · 本地词库（${NAME_WORD_BANKS[genre].label}）`;
  const panel = openPanel(
    { label, allowVolumeAdopt: false, withProsCons: false, allowInject: false },
    {
      onAdoptVolume: () => {},
      onInject: () => {},
      onCopy: (index) => copyItem(ctx, panel, index),
      onReroll: showNames,
    },
  );
  showNames();
}

function clashNote({ entityTitle, mentions }: NameClash): string {
  const notes = [];
  if (entityTitle !== undefined) notes.push(`与实体词表「${entityTitle}」重名`);
  if (mentions > 0) notes.push(`正文已出现 ${mentions} 次`);
  return notes.join("；");
}

async function pickNameBankGenre(ctx: ProjectContext, { premise }: Project): Promise<NameGenre | undefined> {
  const likely = detectNameGenre(premise.genre);
  const others = (Object.keys(NAME_WORD_BANKS) as NameGenre[]).filter((genre) => genre !== likely);
  const genres = [likely, ...others];
  const labels = genres.map(
    (genre) => NAME_WORD_BANKS[genre].label + (genre === likely ? "（按创作要求题材预选）" : ""),
  );
  const answer = await ctx.adapter.interaction.pick(labels, "起名：选题材词库（本地组合生成，零 token）");
  return answer === undefined ? undefined : genres[labels.indexOf(answer)];
}

async function pickNameCategory(ctx: ProjectContext, genre: NameGenre): Promise<NameCategory | undefined> {
  const { label, categories } = NAME_WORD_BANKS[genre];
  const answer = await ctx.adapter.interaction.pick(
    categories.map((category) => category.label),
    `起名：选类目（${label}）`,
  );
  return categories.find((category) => category.label === answer);
}
