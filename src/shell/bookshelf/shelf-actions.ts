/** What the shelf's buttons do. The shelf itself is drawn without any of it, so it is fetched with the first press. */
import type { ToastStack } from "../feedback/toast-stack.ts";
import { onFirstUse } from "../first-use.ts";

const loadActions = onFirstUse(async () => {
  // The names are matched to the modules by position, so a new import needs its name at the same
  // place. One module that fails to load fails the whole set.
  const [connection, guide, keys, folder, newBook, backupImport, settingsImport, chapterImport, sample, menu] =
    await Promise.all([
      import("./connection-check.ts"),
      import("./proxy-guide.ts"),
      import("../../../core/ai/api-key-dialog.ts"),
      import("../../platform/book/new-book-folder.ts"),
      import("./new-book.ts"),
      import("./import-backup.ts"),
      import("./settings-import/import-settings.ts"),
      import("./chapter-import/import-chapters.ts"),
      import("./sample-book/create-sample.ts"),
      import("./book-menu.ts"),
    ]);
  // All exports share one flat object: where two modules export the same name, the later spread
  // wins.
  return {
    ...connection,
    ...guide,
    ...keys,
    ...folder,
    ...newBook,
    ...backupImport,
    ...settingsImport,
    ...chapterImport,
    ...sample,
    ...menu,
  };
});

type ShelfActions = Awaited<ReturnType<typeof loadActions>>;

export async function withShelfActions<Result>(
  toasts: Pick<ToastStack, "error">,
  act: (actions: ShelfActions) => Result,
): Promise<Awaited<Result> | undefined> {
  let actions: ShelfActions;
  try {
    actions = await loadActions();
  } catch (error) {
    console.error("[shelf] actions not loaded", error);
    toasts.error("这一步没能加载，请检查网络后重试。");
    return undefined;
  }
  // Stands outside the `try`, so an error in the action itself reaches the caller instead of being
  // reported as a failed load.
  return await act(actions);
}
