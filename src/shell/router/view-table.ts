/**
 * The views of the window. Home, studio and settings always exist. A project page exists when it has a loader, and the
 * topic desk when start-up brings one; the address of a view that does not exist counts as the bookshelf, and nothing
 * offers a way to it.
 */
import type { InteractionService } from "../../platform/interaction.ts";
import type { ProjectContext } from "../../platform/platform-adapter.ts";
import type { ToastStack } from "../feedback/toast-stack.ts";
import type { AssistantAttachment, FoundPlace, HistoryFocus, SearchHit, SearchSource } from "./found-places.ts";

interface ViewEntry {
  readonly needsBook: boolean;
  /** What the top bar says. */
  readonly title: string;
}

/** In the order of their slots. */
export const VIEWS = {
  home: { needsBook: false, title: "书架" },
  studio: { needsBook: true, title: "工作台" },
  settings: { needsBook: false, title: "设置" },
  export: { needsBook: true, title: "导出中心" },
  proofread: { needsBook: true, title: "校对与排版" },
  search: { needsBook: true, title: "全书检索" },
  history: { needsBook: true, title: "历史版本" },
  assistant: { needsBook: true, title: "创作助手" },
  topic: { needsBook: false, title: "选题台" },
} as const satisfies Record<string, ViewEntry>;

export type ViewName = keyof typeof VIEWS;
export type SlotName = `${ViewName}Slot`;
export const VIEW_NAMES = Object.keys(VIEWS) as ViewName[];

/** What every project page is given. */
export interface PageHost {
  ctx: ProjectContext;
  interaction: InteractionService;
  toasts: ToastStack;
}

/** What single pages are given besides. */
export interface PageInputs {
  export: object;
  proofread: object;
  search: { initialQuery?: string; onOpenHit(source: SearchSource, hit: SearchHit): void };
  history: { initialFocus?: HistoryFocus };
  assistant: { initialAttachment?: AssistantAttachment; onOpenSource(source: FoundPlace): void };
}

export type PageName = keyof PageInputs;

/** Empties the slot and shows the page for the book in it. */
export type RenderPage<Name extends PageName> = (
  slot: HTMLElement,
  root: string,
  options: PageHost & PageInputs[Name],
) => unknown;

export type PageLoaders = { readonly [Name in PageName]?: () => Promise<RenderPage<Name>> };

/** Each page is a module of its own, fetched when it is first needed. */
export const PAGE_LOADERS: PageLoaders = {
  export: () => import("../../pages/export/export-page.ts").then((page) => page.renderExportCenter),
  proofread: () => import("../../pages/proofread/proofread-page.ts").then((page) => page.renderProofreadCenter),
  history: () => import("../../pages/history/history-page.ts").then((page) => page.renderHistoryPage),
  search: () => import("../../pages/search/search-page.ts").then((page) => page.renderSearchPage),
  assistant: () => import("../../pages/assistant/assistant-page.ts").then((page) => page.renderAssistantPage),
};

/** What the author reads when a page can't be fetched. */
export const PAGE_LOAD_FAILURES: Record<PageName, string> = {
  export: "导出中心加载失败，请检查网络后重试。",
  proofread: "校对页加载失败，请检查网络后重试。",
  search: "检索页加载失败，请检查网络后重试。",
  history: "历史版本页加载失败，请检查网络后重试。",
  assistant: "创作助手加载失败，请检查网络后重试。",
};

export function isPageName(view: ViewName): view is PageName {
  return Object.hasOwn(PAGE_LOAD_FAILURES, view);
}
