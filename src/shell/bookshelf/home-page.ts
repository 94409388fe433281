/** The bookshelf, where every visit begins. It is drawn anew whenever something on it changed. */
import { currentProvider } from "../../../core/ai/api-keys.ts";
import { compareChinese } from "../../../core/text/collation.ts";
import { failureText } from "../../../core/text/failure-text.ts";
import { refuseWhileTaskRuns } from "../../platform/book/busy-book.ts";
import { isNativeBuild } from "../../platform/native-build.ts";
import { button, element } from "../elements.ts";
import { renderBackupCard } from "./backup-card.ts";
import { findBackupReminder } from "./backup-record.ts";
import { renderProjectRow } from "./book-row.ts";
import { askNewTitle } from "./book-title.ts";
import type { HomeDeps } from "./home-deps.ts";
import { type BookEntry, listBookFolders, listSampleProjects, readLastProjectRoot } from "./known-books.ts";
import { renderOnboarding } from "./onboarding.ts";
import { pickFiles } from "./pick-files.ts";
import { withShelfActions } from "./shelf-actions.ts";

const IMPORT_ZIP = "zip 项目备份";
const IMPORT_SETTINGS = "txt 设定文档";
const IMPORT_CHAPTERS = "已有正文（写好的章节）";

export async function renderHome(container: HTMLElement, deps: HomeDeps): Promise<void> {
  const { fs, kv } = deps.ctx.adapter;
  const redraw = () => void renderHome(container, deps);
  const newProject = () => void startNewProject(deps);
  const scrollTop = container.firstElementChild?.scrollTop ?? 0;
  const hadFocus = container.contains(document.activeElement);

  const page = element("main", "home");
  page.tabIndex = -1;
  const list = element("div", "home__list");
  const skeletons = [element("div", "book book--skeleton"), element("div", "book book--skeleton")];
  for (const row of skeletons) row.setAttribute("aria-hidden", "true");
  list.append(...skeletons);
  page.append(renderHero(), renderActions(deps, newProject, redraw), list, renderDataNotice(deps));
  container.replaceChildren(page);
  if (scrollTop > 0) page.scrollTop = scrollTop;
  if (hadFocus) page.focus({ preventScroll: true });

  let books: BookEntry[];
  try {
    books = (await listBookFolders(fs)).sort(byLastChange);
  } catch (error) {
    console.error("[shelf] books not listed", error);
    list.replaceChildren(renderUnreadableShelf(redraw));
    return;
  }
  const lastRoot = readLastProjectRoot(kv);
  const reminder =
    deps.onExport &&
    (await findBackupReminder(fs, kv, books, { preferRoot: lastRoot, skipRoots: listSampleProjects(kv) }));
  const content: HTMLElement[] = reminder ? [renderBackupCard(reminder, deps, redraw)] : [];
  if (books.length) {
    const heading = element("h2", "home__heading", "我的项目");
    heading.append(element("span", "home__count", String(books.length)));
    content.push(heading, ...books.map((book) => renderProjectRow(book, book.root === lastRoot, deps, redraw)));
  } else content.push(await renderOnboarding(deps, newProject, redraw));
  list.replaceChildren(...content);
  if (scrollTop > 0) page.scrollTop = scrollTop;
}

/** The books are there as before: nothing here may look like an empty shelf. */
function renderUnreadableShelf(retry: () => void): HTMLElement {
  const card = element("section", "shelf-unread");
  card.setAttribute("role", "status");
  card.append(element("p", "", "书架暂时读不出来，书稿原封不动，请稍后重试。"), button("重试", "home-button", retry));
  return card;
}

function byLastChange(a: BookEntry, b: BookEntry): number {
  const time = (book: BookEntry) => (book.shelf && Date.parse(book.shelf.updatedAt)) || 0;
  return time(b) - time(a) || compareChinese(a.root, b.root);
}

function renderHero(): HTMLElement {
  const hero = element("header", "hero");
  const mark = element("span", "hero__mark", "墨");
  mark.setAttribute("aria-hidden", "true");
  const name = element("p", "hero__name", "墨灯");
  name.append(element("span", "hero__subtitle", "笔耕台"));
  const text = element("div");
  text.append(name, element("p", "hero__slogan", "灯下一支笔，纸上万重山。"));
  hero.append(mark, text);
  return hero;
}

function renderActions(deps: HomeDeps, newProject: () => void, redraw: () => void): HTMLElement {
  const { onPickTopic } = deps;
  const row = element("div", "home__actions");
  const importButton = labeledButton(
    "导入",
    "zip / txt / 正文",
    "home-action",
    () => void chooseImport(deps, importButton, redraw),
  );
  row.append(labeledButton("新建项目", "从题材模板开始", "home-action home-action--primary", newProject), importButton);
  if (onPickTopic) {
    row.append(labeledButton("选题台", "先扫榜选材，再决定开哪本书", "home-action home-action--wide", onPickTopic));
  }
  return row;
}

function labeledButton(label: string, hint: string, className: string, onClick: () => void): HTMLButtonElement {
  const made = button("", className, onClick);
  made.append(element("strong", "", label), element("small", "", hint));
  return made;
}

function renderDataNotice(deps: HomeDeps): HTMLElement {
  const { label } = currentProvider(deps.ctx);
  const where = isNativeBuild()
    ? "书稿保存在本机「文档/quillery」目录，文件管理器可见、可用网盘 App 同步；卸载 App 会清除设置和 Key，这个目录会留下。仍建议定期「导出」zip 备份。"
    : "数据保存在本浏览器（IndexedDB），清理浏览器数据会丢失书稿；建议定期「导出」zip 备份。";
  const notice = element("details", "data-notice");
  const buttons = element("div", "home-buttons");
  buttons.append(
    button("API 连接测试", "home-button home-button--quiet", () =>
      withShelfActions(deps.toasts, ({ testApiConnection }) => testApiConnection(deps)),
    ),
  );
  if (!isNativeBuild()) {
    const openGuide = () =>
      withShelfActions(deps.toasts, ({ showCorsGuide }) => showCorsGuide(document.body, deps.interaction));
    buttons.append(button("连接不通？", "home-button home-button--quiet", openGuide));
  }
  notice.append(
    element("summary", "", "数据与备份须知"),
    element("p", "", `${where}AI 生成需要 ${label} API Key（右上角 ⚙ 设置里配置，可切换供应商）。`),
    buttons,
  );
  return notice;
}

async function startNewProject({ ctx, interaction, toasts, onOpenProject }: HomeDeps): Promise<void> {
  if (refuseWhileTaskRuns(ctx)) return;
  const title = await askNewTitle({ interaction, toasts }, "新建小说项目：书名");
  if (!title) return;
  try {
    const made = await withShelfActions(toasts, ({ makeBook, createNewProject }) =>
      makeBook(ctx.adapter, title, (root) => createNewProject(ctx, root, title)),
    );
    if (made) await onOpenProject(made.root, { autoEditDoc: "premise" });
  } catch (error) {
    toasts.error(failureText(error, "项目没有建成，请重试。"));
  }
}

async function chooseImport(deps: HomeDeps, importButton: HTMLButtonElement, redraw: () => void): Promise<void> {
  const choice = await deps.interaction.confirm("选择导入内容", [IMPORT_ZIP, IMPORT_SETTINGS, IMPORT_CHAPTERS], {
    modal: true,
  });
  if (!choice) return;
  const files = await (choice === IMPORT_ZIP
    ? pickFiles(".zip,application/zip", false)
    : pickFiles(".txt,.md,text/plain,text/markdown", true));
  const [first] = files;
  if (!first) return;
  importButton.disabled = true;
  try {
    const book = await withShelfActions(deps.toasts, async (actions) => {
      if (choice === IMPORT_SETTINGS) return actions.importTxtSettings(deps, files);
      return {
        folder: await (choice === IMPORT_ZIP
          ? actions.importZipBackup(deps, first)
          : actions.importWrittenChapters(deps, files)),
      };
    });
    if (!book?.folder) return;
    // While a task runs the open book can't be left; the new one then shows on the shelf.
    if (!(await deps.onOpenProject(book.folder, "autoEditDoc" in book ? book : {}))) redraw();
  } finally {
    importButton.disabled = false;
  }
}
