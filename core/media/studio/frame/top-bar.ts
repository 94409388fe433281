/** The bar above each view: the way back, the title, what is special about the view's text, and what can be done here. */
import { writtenPremiseSections } from "../../../project/bible/premise.ts";
import type { CommandId, DocKind } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { CHECKS_DOCS, DOC_HUB, DOC_LABELS, GEN_COMMAND, isHubDoc } from "../doc-table.ts";
import type { EditSession } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { chapters, genRunning, panel } from "../panel.ts";
import { parsePremiseForm, premiseCountInvalidMessage } from "../premise/premise-fields.ts";
import { anyBusy, isBusy } from "./busy.ts";
import { actionButton, type ButtonOptions } from "./controls.ts";
import { type BarAction, type BarGroup, type BarNote, type BarPiece, foldActions } from "./fold-actions.ts";
import { menuEntry, menuGroup, menuNote, moreMenu } from "./menus.ts";

/**
 * What one view puts into the header. A bar is built afresh from `panel` each time currentBar()
 * runs, for the header as well as for its menus, so a builder must only read state and never
 * change it.
 */
interface Bar {
  title: string;
  /** Between the title and the actions. */
  marks?: (Markup | false | undefined)[];
  /**
   * In the order in which they are drawn. Without `ownMenu`, foldActions() decides which of them
   * stay in the bar and which move into the ⋯ menu.
   */
  pieces: BarPiece[];
  /** The view has a ⋯ menu of its own, and nothing folds into another. */
  ownMenu?: true;
}

/**
 * The three omitted fields are set by the helpers below. As `options` is spread last there,
 * letting them in would allow a caller to overwrite them.
 */
type Options = Partial<Omit<BarAction, "kind" | "label" | "action">>;

const action = (label: string, name: string, options: Options = {}): BarAction => ({
  kind: "action",
  label,
  action: name,
  ...options,
});
/**
 * Every command shares the action name "command" and carries its id in `data.command`. It rests
 * when the caller says so or while `cmd:<id>` is busy, the same key that restButtons() asks for.
 * `data` is taken out of the options so that it is merged with the id instead of replacing it.
 */
const command = (label: string, id: CommandId, { data, disabled, ...options }: Options = {}): BarAction =>
  action(label, "command", { ...options, disabled: disabled || isBusy(`cmd:${id}`), data: { command: id, ...data } });
const note = (text: string) => ({ kind: "note", text }) as const;

const CHANGED_ON_DISK = html`<span class="warn-chip">磁盘已更新</span>`;

/**
 * True for one kind is enough. A kind without an open session counts as unchanged, and the
 * resulting `false` is dropped by renderHeader().
 */
function changedOnDisk(...kinds: DocKind[]): Markup | false {
  return kinds.some((kind) => panel.docs.get(kind)?.serverChanged) && CHANGED_ON_DISK;
}

/**
 * Shared by the outline, the state and the documents of the hub. Editing comes first, then what
 * can generate the text, then what only single kinds offer.
 */
function docBar(kind: DocKind): Bar {
  const running = genRunning();
  const session = panel.docs.get(kind);
  const editing = session?.mode === "edit";
  // Blank text counts as none, and so does a document without a session; the AI actions that need
  // something to work on are then left out.
  const hasText = Boolean(session?.current.trim());
  const pieces = [action("编辑", "edit", { data: { kind }, disabled: editing })];
  const generate = GEN_COMMAND[kind];
  // The two ledgers are asked for first, so they get re-extraction and neither of the generating
  // buttons, whatever GEN_COMMAND holds for them.
  if (kind === "foreshadowing" || kind === "timeline") {
    pieces.push(command("重新提取", "novel.extractLedger", { data: { ledger: kind }, disabled: running }));
  } else if (generate) {
    // This goes through "inspire" with the command as mere data, so the busy check in command()
    // doesn't apply and only genRunning() puts it to rest.
    pieces.push(action("重新生成", "inspire", { data: { command: generate }, disabled: running }));
    if (!editing && hasText) pieces.push(action("AI 修改", "revise", { data: { kind }, disabled: running }));
  }
  if (kind === "characters" && hasText) {
    pieces.push(command("单卡重生成…", "novel.regenerateCharacterCard", { disabled: running }));
  }
  if (kind === "fandom") {
    // Before the state has arrived this is false as well: the button then rests and its title
    // tells what search needs.
    const canSearch = panel.state?.webSearchReady === true;
    pieces.push(
      command("补全原作事件…", "novel.auditFandomEvents", {
        disabled: running || !canSearch,
        ...(!canSearch && { title: "需开启「联网检索」并使用智谱/百炼/DeepSeek 供应商" }),
      }),
      action("填 Bangumi 条目 ID…", "fandom-subject", { disabled: running }),
    );
  }
  return { title: DOC_LABELS[kind], marks: [changedOnDisk(kind)], pieces };
}

/**
 * Reviewing and assessing rest together, while the group of documents has no `disabled` and can be
 * opened even during a run.
 */
function checksBar(): Bar {
  const reports = CHECKS_DOCS.filter((kind) => kind !== "cliche");
  // A single report in edit mode is enough to stop them. The cliche list is left out above, so
  // editing it blocks nothing here and its changes on disk raise no mark.
  const disabled = genRunning() || reports.some((kind) => panel.docs.get(kind)?.mode === "edit");
  return {
    title: "检查中心",
    marks: [changedOnDisk(...reports)],
    pieces: [
      command("AI 体检 ▾", "novel.reviewChapter", { disabled }),
      {
        kind: "group",
        label: "评估 ▾",
        disabled,
        entries: [
          command("签约评估…", "novel.contractReview"),
          command("评审大纲…", "novel.outlineReview"),
          command("评审主线…", "novel.synopsisReview"),
          command("情节引擎 A/B 报告…", "novel.plotEngineReport"),
          command("主线偏差体检…", "novel.checkDeviation"),
          note("拆书 / 扫榜在「素材箱 → 拆书 ▾」"),
        ],
      },
      {
        kind: "group",
        label: "文档 ▾",
        entries: [
          command("生成期待线…", "novel.generateExpectations"),
          ...(["expectations", ...CHECKS_DOCS.slice(0, -1)] as const).map((kind) =>
            action(
              `编辑${kind === "profanity" ? "敏感词表" : kind === "cliche" ? "套话词表" : DOC_LABELS[kind]}`,
              "edit",
              {
                data: { kind },
              },
            ),
          ),
        ],
      },
    ],
  };
}

/**
 * While something is generated the batch button stays in place, resting under another label, and
 * the stop button joins it; otherwise there is no stop button.
 */
function shelfBar(): Bar {
  const running = genRunning();
  return {
    title: "书架",
    pieces: [
      command(running ? "批量生成中…" : "批量生成全部", "novel.batchGenerate", { primary: true, disabled: running }),
      ...(running ? [command("停止", "novel.stopBatch")] : []),
    ],
  };
}

function materialsBar(): Bar {
  const running = genRunning();
  // A state that hasn't arrived counts as no books: the teardown rests and the note explains how
  // to import one. The ranking scan doesn't depend on this number.
  const books = panel.state?.benchmarks.length ?? 0;
  return {
    title: "素材箱",
    pieces: [
      {
        kind: "group",
        label: "拆书 ▾",
        title: "拆书：拆本地导入的正文，或联网扫榜",
        disabled: running,
        pinned: true,
        entries: [
          command("拆解对标书…", "novel.teardownBook", { disabled: running || books === 0 }),
          note(
            books > 0
              ? `本地：materials/benchmarks 里 ${books} 本已导入正文；报告引文会与正文核对`
              : "本地：先把对标书正文按章存成 .md，放进项目的 materials/benchmarks/书名/chapters/；浏览器里先导出项目备份，加进去，再从书架（项目列表）导入；现在还没有可拆的书",
          ),
          command("扫热榜拆书…", "novel.rankScanBook", { disabled: running }),
          note("联网：搜当下热门榜单 → 轻拆题材与爽点 → 选题台开书"),
        ],
      },
      action("新建素材", "material-new", {
        title: "新建 .md 素材，可选择存到本项目 materials/ 或全局 global-materials/",
      }),
    ],
  };
}

/**
 * Undefined when no material is open; currentBar() then falls back to the overview's bar.
 */
function materialBar(): Bar | undefined {
  const { material } = panel;
  if (!material) return undefined;
  const { name, scope } = material;
  const back = action("返回素材箱", "nav", { data: { view: "materials" }, pinned: true });
  // Leaves before anything else is added, so a read-only material offers the way back and no
  // editing, source, copying or trigger switch.
  if (material.readOnly) {
    const badge = html`<span class="cs-kind" title="重跑拆书会整份重写，不设就地编辑">只读</span>`;
    return { title: name, marks: [badge], pieces: [back] };
  }
  const data = { kind: "material", name, scope: scope || undefined };
  const pieces: BarPiece[] = [back];
  // A name alone isn't unique: the scope must fit too, and benchmark entries are passed over, so
  // that the triggers shown belong to this very material.
  const listed = panel.state?.materials.find(
    (entry) => entry.name === name && (entry.scope ?? "") === scope && !entry.benchmark,
  );
  // Without a file there is nothing to edit or copy, and only the way back and the source remain.
  if (material.found) pieces.push(action("编辑", "edit", { data, disabled: material.mode === "edit" }));
  pieces.push(action("源文件", "source", { data }));
  if (material.found) {
    pieces.push(
      scope ? action("复制到本项目", "material-copy", { data }) : action("收进全局", "material-promote", { data }),
    );
  }
  // Offered only for a listed file with at least one trigger. The comparison `> 0` matters: a bare
  // length of 0 would get past the filter in renderHeader(), which drops only undefined and false.
  const injection =
    material.found &&
    listed &&
    listed.triggers.length > 0 &&
    html`<label class="material-injection" title="成章/续写标题+概要命中 ≥2 个触发词（${listed.triggers.join("、")}）时，注入本素材片段（截 800 字，与写作技巧同池封顶）"><input type="checkbox" data-input="material-injection" data-name="${name}" data-scope="${scope}"${listed.injectionDisabled ? null : html` checked`}>触发注入</label>`;
  return { title: name, marks: [material.serverChanged && CHANGED_ON_DISK, injection], pieces };
}

/**
 * Empty when the index isn't in the list; the bar then fills in a general word, so chapter 12
 * reads 第12章 章节.
 */
function chapterTitle(index: number): string {
  return chapters().atIndex(index)?.title ?? "";
}

function chapterBar(): Bar | undefined {
  const { chapter } = panel;
  if (!chapter) return undefined;
  const { id, index, found, mode } = chapter;
  const running = genRunning();
  const data = { kind: "chapter", id, index };
  // Commands and "continue" take the chapter without `kind`; edit, revise and source need `kind`
  // to tell it from other documents.
  const about = { id, index };
  const title = `第${index}章 ${chapterTitle(index) || "章节"}`;
  const marks = [chapter.serverChanged && CHANGED_ON_DISK];
  // With `ownMenu` set and no group among the pieces, this bar has no ⋯ menu at all, just the
  // source button.
  if (!found) return { title, marks, pieces: [action("源文件", "source", { data })], ownMenu: true };
  // As `ownMenu` keeps the general menu away, this one has to list the EVERYWHERE entries itself.
  // The inner group becomes a titled part of the same menu in drawEntries().
  const more: BarGroup = {
    kind: "group",
    label: "⋯",
    title: "更多操作",
    entries: [
      command("历史版本", "novel.openHistory", { data: about }),
      ...(mode === "edit" ? [] : [action("AI 修改…", "revise", { data, disabled: running })]),
      action("查看源文件", "source", { data }),
      {
        kind: "group",
        label: "体检",
        entries: [
          command("体检本章（节奏）", "novel.reviewChapter", {
            data: { ...about, reviewMode: "pacing" },
            disabled: running,
          }),
          command("全面体检", "novel.reviewChapter", { data: { ...about, reviewMode: "full" }, disabled: running }),
          command("清除本章体检", "novel.clearReviewChapter", { data: about }),
        ],
      },
      ...EVERYWHERE.before,
      ...EVERYWHERE.after,
    ],
  };
  // Continuing is stricter than the rest: it also waits while anything at all is busy, not just
  // its own command.
  return {
    title,
    marks,
    pieces: [
      action("编辑", "edit", { data, disabled: mode === "edit" }),
      action("续写本章", "continue", { data: about, disabled: running || anyBusy() }),
      more,
    ],
    ownMenu: true,
  };
}

/**
 * An empty message means that the chapter count is valid; no other field can hold up saving.
 */
function canSavePremise({ current, baseline }: EditSession): boolean {
  return premiseCountInvalidMessage(parsePremiseForm(current, baseline).chapterCount) === "";
}

function premiseBar(): Bar {
  const session = panel.docs.get("premise");
  // Undefined until the session is there. The AI command then gets no inspiration or instruction,
  // and saving isn't disabled, since there is no count to reject.
  const written = session && parsePremiseForm(session.current, session.baseline);
  return {
    title: DOC_LABELS.premise,
    marks: [changedOnDisk("premise")],
    pieces: [
      command("AI 帮写", "novel.generatePremise", {
        disabled: genRunning(),
        title: "输入一句话灵感，AI 起草创作要求后先预览再采用",
        // What he has written of his idea, saved or not, he needn't write again.
        data: { inspiration: written?.summary.trim(), instruction: written && writtenPremiseSections(written) },
      }),
      action("取消", "premise-cancel", { pinned: true }),
      action("保存", "premise-save", {
        primary: true,
        title: "保存（Ctrl+S）",
        disabled: session !== undefined && !canSavePremise(session),
      }),
    ],
  };
}

/** In the last menu of every view, around what the view itself folds into it. */
const EVERYWHERE = {
  before: [action("全书检索", "search-all"), action("创作助手", "open-assistant")],
  after: [
    command("导出中心", "novel.openExport"),
    command("校对与排版", "novel.openProofread"),
    command("设置", "novel.openSettings"),
  ],
};

/**
 * The single source for both the header and the menus, which keeps their entries in step with each
 * other.
 */
function currentBar(): Bar {
  const { view } = panel;
  switch (view) {
    case "outline":
    case "state":
      return docBar(view);
    case "docs":
      return {
        title: "设定",
        marks: [html`<span class="docs-index__hint">${DOC_HUB.length} 份文档</span>`],
        pieces: [],
      };
    case "checks":
      return checksBar();
    case "shelf":
      return shelfBar();
    case "materials":
      return materialsBar();
    case "material":
      return materialBar() ?? OVERVIEW;
    case "chapter":
      return chapterBar() ?? OVERVIEW;
    case "premise-edit":
      return premiseBar();
    case "data":
      return { title: "写作数据", pieces: [] };
    default:
      // The view id of a hub document is its DocKind too, hence it can be passed straight on.
      return isHubDoc(view) ? docBar(view) : OVERVIEW;
  }
}

const OVERVIEW: Bar = { title: "概览", pieces: [] };

function backButton(): Markup {
  // Both must hold: a hub document opened without `docsReturn` leads back to the bookshelf like
  // other views.
  const toList = isHubDoc(panel.view) && panel.docsReturn;
  const options: ButtonOptions = toList
    ? { title: "返回设定", spokenName: "返回设定", data: { view: "docs" } }
    : { title: "返回书架（项目列表）", spokenName: "返回书架", data: { command: "novel.navigateHome" } };
  return actionButton("‹", toList ? "nav" : "command", { ...options, className: "secondary topbar-back" });
}

function drawPiece(piece: BarPiece): Markup {
  if (piece.kind === "group") {
    const { label, title = label, disabled = false } = piece;
    // Only the label goes into the markup. The "bar-group" menu finds its entries by it, so two
    // groups in one bar must not share a label.
    return moreMenu("bar-group", { label, title, disabled, className: "topbar-more", data: { group: label } });
  }
  return actionButton(piece.label, piece.action, piece);
}

/** The bar's markup, and how many actions it shows: with only one, a phone leaves the title more room. */
export function renderHeader(): { markup: Markup; actions: number } {
  const { title, marks = [], pieces, ownMenu } = currentBar();
  // A bar with its own menu is shown whole, as there would be no place for what folds.
  const { shown } = ownMenu ? { shown: pieces } : foldActions(pieces);
  const markup = html`${backButton()}<h1 class="view-title">${title}</h1>${marks.filter((mark) => mark !== undefined && mark !== false)}<span class="spacer"></span>${shown.map(drawPiece)}${
    !ownMenu && moreMenu("top-bar", { title: "更多操作", className: "topbar-more" })
  }`;
  // The ⋯ menu counts as one. An existing chapter has three pieces and no general menu, which
  // makes 3; a missing one makes 1.
  return { markup, actions: shown.length + (ownMenu ? 0 : 1) };
}

/**
 * Calls itself for groups, so they may be nested. Whatever is neither action nor group is a note.
 */
function drawEntries(entries: readonly (BarPiece | BarNote)[]): Markup[] {
  return entries.map((entry) => {
    if (entry.kind === "action") return menuEntry(entry.label, entry.action, entry);
    if (entry.kind === "group") return menuGroup(entry.label, drawEntries(entry.entries));
    return menuNote(entry.text);
  });
}

/**
 * Entries are worked out when a menu is asked for, not when the bar was drawn, so they follow the
 * present state. The first menu must fold the same pieces as renderHeader(), or an action could
 * appear twice or nowhere.
 */
export const topBarMenus: NonNullable<Feature["menus"]> = {
  "top-bar": () =>
    html`${drawEntries([...EVERYWHERE.before, ...foldActions(currentBar().pieces).folded, ...EVERYWHERE.after])}`,
  "bar-group": ({ dataset }) => {
    // Finds nothing when the view has changed and no group bears that label; the menu is then
    // empty.
    const group = currentBar().pieces.find((piece) => piece.kind === "group" && piece.label === dataset.group);
    return html`${group?.kind === "group" ? drawEntries(group.entries) : []}`;
  },
};
