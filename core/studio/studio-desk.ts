/** What a message of the studio's page is answered with. */
import type { Project } from "../../src/platform/book/project.ts";
import type { ProjectContext } from "../../src/platform/platform-adapter.ts";
import type { DocKind } from "../../src/platform/project-layout.ts";
import type { CommandService } from "./commands/command-service.ts";
import type { CommandHost } from "./commands/command-table.ts";
import type { StudioMessage } from "./studio-protocol.ts";

/** A message as it came: anything, to be looked at field by field. */
export type Fields = Readonly<Record<string, unknown>>;

/** Serves one message. What it posts reaches the page only while that is still about the same book. */
export interface StudioDesk {
  readonly ctx: ProjectContext;
  post(message: StudioMessage): void;
  /** A word to the author inside the page. */
  notice(level: "info" | "error", message: string): void;
  /** For `withCommandLock`: the page keeps what it has sent with a request that is turned away. */
  refuse(): void;
  isRefused(): boolean;
  /** Resolves when the page has a state that was computed after the call. */
  pushState(): Promise<void>;
  readonly commands: CommandService;
  /** Shows a document in the studio. */
  openDoc(kind: DocKind): void;
  /** Tells the author, in the page and above it, what went wrong. */
  reportOperationError(label: string, error: unknown): void;
}

export interface BookDesk extends StudioDesk {
  readonly project: Project;
}

/** Where the shell takes the author. */
interface StudioShell {
  openSettings(): void;
  openExport(): void;
  openProofread(): void;
  openSearch(query?: string): void;
  openAssistant(seed?: { quote: string; chapterIndex: number; chapterId?: string; chapterTitle?: string }): void;
  openHistory(chapter?: { id?: string; index?: number }): void;
  navigateHome(): void;
  openDoc(kind: DocKind): void;
}

export interface StudioHost extends CommandHost {
  commands: CommandService;
  shell: StudioShell;
  /** The book that the page was built for. Until it makes way, it may still speak after another book was opened. */
  pageRoot(): string | undefined;
  /** The page of the open book is on the screen. */
  isVisible(): boolean;
  post(message: StudioMessage): void;
}
