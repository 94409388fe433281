/** Runs a command of the table, under the lock where it asks for it. */
import { withCommandLock } from "../../ai/command-lock.ts";
import { errorMessage } from "../../text/failure-text.ts";
import { COMMAND_TABLE, type CommandArgs, type CommandHost, type CommandKey } from "./command-table.ts";

/** How the browsers say that a part of the program could not be fetched. */
const FAILED_IMPORT_RE = /dynamically imported module|Importing a module script failed|Unable to preload CSS/i;

/** Fails when the command does. One that another task's lock refuses has said so, and answers nothing. */
export async function runCommand(host: CommandHost, key: CommandKey, args: CommandArgs = {}): Promise<unknown> {
  const entry = COMMAND_TABLE[key];
  if (!entry) throw new Error("命令未注册（宿主装配不全）。");
  const run = () => entry.run(host, args);
  try {
    return await (entry.lock ? withCommandLock(host.ctx, run) : run());
  } catch (error) {
    if (!FAILED_IMPORT_RE.test(errorMessage(error))) throw error;
    throw new Error("功能加载失败，请检查网络后重试。", { cause: error });
  }
}
