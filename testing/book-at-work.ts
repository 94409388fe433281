/** A written book whose author works with a model: a provider that answers from a script, and a panel of its versions. */

import { onTestFinished } from "vitest";
import type { CandidateChoice } from "../core/ai/candidates/candidates-protocol.ts";
import type { CandidatePanelFactory } from "../core/ai/host-registry.ts";
import type { Settings } from "../core/ai/settings/settings-model.ts";
import { loadProjectCached } from "../src/platform/book/project-loader.ts";
import type { ScriptedAnswer } from "./scripted-author.ts";
import { type RecordedRequest, type ScriptedProvider, startScriptedProvider } from "./scripted-provider.ts";
import { createTestContext } from "./test-context.ts";
import { type BookChanges, bookFiles, type OpenTestBook, ROOT } from "./written-book.ts";

/** Its bible is filled in, so that no command asks for it first. */
export const BIBLE = {
  "premise.md": "# 创作要求\n\n## 一句话故事\n逃出城的人\n\n## 题材\n玄幻\n\n## 计划章数\n4\n",
  "world.md": "# 世界观设定\n\n## 时代背景\n乱世。\n",
  "characters.md": "# 人物设定\n\n## 林舟\n守夜人。\n",
  "synopsis.md":
    "# 故事主线\n\n## 一句话故事\n他要出城。\n\n## 主线梗概\n进城，被追，出城。\n\n## 主角目标与人物弧光\n求生。\n\n## 反派与阻力线\n守军。\n\n## 结局\n他走了。\n\n## 关键转折与伏笔\n玉佩。\n",
} as const;

export interface WorkOptions {
  files?: BookChanges;
  /** In their order, or told from the request. */
  replies?: Parameters<typeof startScriptedProvider>[0];
  answers?: readonly ScriptedAnswer[];
  settings?: Partial<Settings>;
  /** Which version the author adopts each time, by its number; `undefined` closes the panel. The first unless given. */
  choices?: readonly (number | undefined)[];
}

export interface BookAtWork extends OpenTestBook {
  /** For replies that depend on the request, or on the moment. */
  provider: ScriptedProvider;
  requests: RecordedRequest[];
  openCandidates: CandidatePanelFactory;
  /** The finished versions that the author could choose from, as the panel showed them. */
  compared: string[];
  /** What the author was told, in order. */
  told(): string[];
  /** Names of the files that hold texts which are not in the book. */
  leftovers(): string[];
}

export async function openBookAtWork(options: WorkOptions = {}): Promise<BookAtWork> {
  const { replies = [], answers = [], settings, choices = [] } = options;
  const provider = await startScriptedProvider(replies);
  onTestFinished(() => provider.dispose());
  const device = await createTestContext({
    files: bookFiles({ ...BIBLE, ...options.files }),
    projectRoot: ROOT,
    answers,
    fetch,
    secrets: { "novel.apiKey.deepseek": "sk-1234567890" },
    settings: { baseUrl: provider.baseUrl, candidateCount: 1, outlineRecheckEnabled: false, ...settings },
  });
  const project = await loadProjectCached(device.context);
  if (!project) throw new Error("There is no book.");
  const { store, notices } = device;
  const compared: string[] = [];
  return {
    ...device,
    project,
    read: (path) => store.text(`${ROOT}/${path}`),
    provider,
    requests: provider.requests,
    openCandidates: candidatesPanel(choices, compared),
    compared,
    told: () => notices.map(({ text }) => text),
    leftovers: () => {
      const paths = Object.keys(store.snapshot()).filter((path) => path.endsWith(".raw.md"));
      return paths.map((path) => path.slice(ROOT.length + 1));
    },
  };
}

/** Every panel takes the next choice, as soon as that version is finished. */
function candidatesPanel(choices: readonly (number | undefined)[], compared: string[]): CandidatePanelFactory {
  let opened = 0;
  return () => {
    const wanted = opened < choices.length ? choices[opened] : 0;
    opened++;
    let choose: (choice: CandidateChoice) => void = () => {};
    const chosen = new Promise<CandidateChoice>((resolve) => {
      choose = resolve;
    });
    if (wanted === undefined) choose({ action: "cancel" });
    return {
      startCandidate: () => {},
      appendDelta: () => {},
      finishCandidate: (index, text, truncated) => {
        compared.push(text);
        if (index === wanted) choose({ action: "adopt", index, text, truncated });
      },
      failCandidate: () => choose({ action: "cancel" }),
      waitForChoice: () => chosen,
      dispose: () => {},
    };
  };
}
