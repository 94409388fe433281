/** What the bookshelf needs of the window. An entry whose way does not exist is not drawn. */
import type { DocKind } from "../../platform/project-layout.ts";
import type { PageHost } from "../router/view-table.ts";

export interface HomeDeps extends PageHost {
  /** False when the open book could not be left. */
  onOpenProject(root: string, options?: { autoEditDoc?: DocKind }): Promise<boolean>;
  onProjectRemoved(root: string): Promise<void>;
  onExport?: ((root: string) => void) | undefined;
  onProofread?: ((root: string) => void) | undefined;
  onSearch?: ((root: string) => void) | undefined;
  onHistory?: ((root: string) => void) | undefined;
  onAssistant?: ((root: string) => void) | undefined;
  onPickTopic?: (() => void) | undefined;
}
