/** Hands an idea of a teardown report on to the open book. `place` is where it stands on the screen. */

import { formatLlmError } from "../../ai/llm-errors.ts";
import { setBrainstormSeed } from "../../planning/brainstorm/brainstorm-seed.ts";
import { appendInboxItem } from "../../project/notes/inbox-file.ts";
import type { RankscanWork } from "../desk/rankscan-work.ts";

export async function saveInspiration({ ctx, root, panel }: RankscanWork, text: string, place: number): Promise<void> {
  const { fs, notify } = ctx.adapter;
  if (root === undefined) {
    panel.setStitchNotice("开书后才能记入灵感速记（inbox 属于某一本书）；这一条先留在拆书报告里。");
    return;
  }
  try {
    await appendInboxItem({ fs, root }, text);
    notify.info("已记入灵感速记（inbox.md）：成章时可选注入。");
  } catch (error) {
    const message = `记入灵感速记失败：${formatLlmError(error)}`;
    panel.saveNotice(message, place);
    notify.error(message);
  }
}

export async function injectInspiration({ ctx, root, panel }: RankscanWork, text: string): Promise<void> {
  if (root === undefined) {
    panel.setStitchNotice("开书后才能注入头脑风暴（灵感种子按书分槽）；这一条先留在拆书报告里。");
    return;
  }
  setBrainstormSeed(root, text);
  ctx.adapter.notify.info("已注入头脑风暴：下次打开「头脑风暴」时作为灵感种子融入发散（一次性，成功出稿后消费）。");
}
