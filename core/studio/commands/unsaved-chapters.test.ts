import { expect, test } from "vitest";
import { studioDraftsKey } from "../../../src/platform/book/project-loader.ts";
import type { ScriptedAnswer } from "../../../testing/scripted-author.ts";
import { openWritingDesk } from "../../../testing/writing-desk.ts";
import { COMMAND_TABLE, type CommandArgs, type CommandHost, type CommandKey } from "./command-table.ts";

const choose =
  (wanted: string): ScriptedAnswer =>
  ({ choices = [] }) =>
    choices.find((choice) => choice.includes(wanted));
const REVIEW: CommandArgs = { reviewMode: "pacing" };
const WRITE: CommandArgs = { skipInboxPrompt: true };

test.each<[string, CommandKey, CommandArgs, ScriptedAnswer]>([
  ["is to be reviewed", "reviewChapter", REVIEW, ["全部已写章（2 章）"]],
  ["is to be judged as an editor would", "contractReview", { contractScope: "opening" }, undefined],
  ["is to be written anew", "writeChapter", WRITE, choose("第2章")],
  ["is the one from which the new chapter goes on", "writeChapter", WRITE, choose("第3章")],
])("nothing is paid for while the chapter that he chose %s, and has unsaved text", async (_, key, args, answer) => {
  const { context: ctx, batch, project, author, provider, told } = await openWritingDesk();
  const draft = { id: "bbbbbbbb", index: 2, current: "马蹄声停了。", baseline: "身后的马蹄声近了。" };
  await ctx.adapter.kv.set(studioDraftsKey(project.root), { docs: {}, chapters: [draft], materials: [] });
  author.expect(answer);
  const host = { ctx, batch, isBatchRunning: () => false } as Partial<CommandHost> as CommandHost;
  await COMMAND_TABLE[key].run(host, args);
  expect(told()).toEqual(["第2章有未保存的修改，AI 只看得到已保存的正文：请先保存，再点一次。"]);
  expect(provider.requests).toEqual([]);
});
