/** Runs the commands of the table, under the lock where they ask for it. */
import { withCommandLock } from "../../ai/command-lock.ts";
import { errorMessage } from "../../text/failure-text.ts";
import { COMMAND_TABLE, type CommandArgs, type CommandHost, type CommandKey } from "./command-table.ts";

/** How the browsers say that a part of the program could not be fetched. */
const FAILED_IMPORT_RE = /dynamically imported module|Importing a module script failed|Unable to preload CSS/i;

/** Fails when the command does. One that another task's lock refuses has said so, and answers nothing. */
export type CommandService = (key: CommandKey, args?: CommandArgs) => Promise<unknown>;

export function createCommandService(host: CommandHost): CommandService {
  return async (key, args = {}) => {
    const entry = COMMAND_TABLE[key];
    const run = () => entry.run(host, args);
    try {
      return await (entry.lock ? withCommandLock(host.ctx, run, args.refused) : run());
    } catch (error) {
      if (!FAILED_IMPORT_RE.test(errorMessage(error))) throw error;
      throw new Error("功能加载失败，请检查网络后重试。", { cause: error });
    }
  };
}
