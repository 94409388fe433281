/** The host's side of the pattern library's panel. The files are read anew for every view of them: reports add to them. */

import {
  clearParadigmCategory,
  isParadigmCategory,
  loadParadigmLibrary,
  PARADIGM_DIR,
  rebuildParadigmLibrary,
  writeParadigmCategory,
} from "../../../core/market/paradigm/paradigm-files.ts";
import type { ParadigmMessage, ParadigmRequest } from "../../../core/market/paradigm/paradigm-protocol.ts";
import { localDayKey } from "../../../core/text/dates.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import type { PanelChannel, PanelOpener } from "../../panels/panel-bus.ts";
import type { Notices, PlatformAdapter } from "../../platform/platform-adapter.ts";

/**
 * Compared with the string's length, not its bytes; a text of exactly this length is still saved.
 */
const FILE_MAX_LENGTH = 200_000;

/** The adapter, not its store: start-up may put another in its place. */
export function createParadigmPanelFactory(
  bus: PanelOpener,
  adapter: Pick<PlatformAdapter, "fs">,
  notify: Pick<Notices, "info">,
): () => void {
  // The callback uses the channel that openPanel is about to return, so it may run only after
  // that. The library is posted right at opening, and again when the page reports ready.
  return () => {
    const channel = bus.openPanel("paradigm", (message) => handle(channel, message));
    return showLibrary(channel);
  };

  // A failed read ends in the log and in a notice on the page; no snapshot is posted then.
  async function showLibrary(channel: PanelChannel): Promise<void> {
    try {
      post(channel, { type: "snapshot", dir: PARADIGM_DIR, files: await loadParadigmLibrary(adapter.fs) });
    } catch (error) {
      console.error("[paradigm] 范式库读不出来", error);
      say(channel, "范式库暂时读不出来，请稍后重试。");
    }
  }

  async function handle(channel: PanelChannel, message: unknown): Promise<void> {
    // The message is unchecked. Null becomes an empty object and falls through to the default, and
    // id and text stay unknown until each case has tested them.
    const request = (message ?? {}) as { type?: ParadigmRequest["type"]; id?: unknown; text?: unknown };
    switch (request.type) {
      case "ready":
        return showLibrary(channel);
      case "close":
        return channel.close();
      case "rebuild":
        return act(channel, "重建失败", rebuild);
      case "clear": {
        const { id } = request;
        // An unknown category is turned down before any file is touched, and the page keeps the
        // snapshot that it has.
        if (!isParadigmCategory(id)) return say(channel, "未知的范式库分类");
        return act(channel, "清空失败", async () => {
          await clearParadigmCategory(adapter.fs, id, localDayKey(Date.now()));
          return "已清空该分类";
        });
      }
      case "save": {
        const { id, text } = request;
        // Both refusals here return without a new snapshot, so the page is not sent the stored
        // files over a text that was not saved.
        if (!isParadigmCategory(id) || typeof text !== "string") return say(channel, "保存失败：参数不合法");
        if (text.length > FILE_MAX_LENGTH) return say(channel, "保存失败：内容过长");
        return act(channel, "保存失败", async () => {
          await writeParadigmCategory(adapter.fs, id, text);
          return "已保存";
        });
      }
      // Messages of any other type are ignored.
      default:
    }
  }

  // The returned sentence is the short notice for the panel; the figures go through the program's
  // own notices. Without reports it still counts as success, so no failure prefix is added.
  async function rebuild(): Promise<string> {
    const { reports, added, upgraded } = await rebuildParadigmLibrary(adapter.fs, localDayKey(Date.now()));
    if (reports === 0) {
      notify.info("素材箱里还没有拆书报告：先拆一本再重建。");
      return "没有可重建的拆书报告";
    }
    notify.info(`已从 ${reports} 份拆书报告重建范式库（新增 ${added} 条、升级 ${upgraded} 条）。`);
    return "重建完成";
  }

  /** Whatever comes of it, the page then sees the files as they are. */
  async function act(channel: PanelChannel, failure: string, action: () => Promise<string>): Promise<void> {
    // The action's sentence becomes the notice. If it throws, the notice is the failure label with
    // the error's own message, or with the general sentence when it has none.
    try {
      say(channel, await action());
    } catch (error) {
      say(channel, `${failure}：${failureText(error, "素材文件读写不了，请稍后重试。")}`);
    }
    // Outside the try, so it follows a failure too: an action that broke off may already have
    // changed some files.
    await showLibrary(channel);
  }
}

function say(channel: PanelChannel, message: string): void {
  post(channel, { type: "notice", message });
}

function post(channel: PanelChannel, message: ParadigmMessage): void {
  channel.post(message);
}
