/** The list of people that the book plans, edited row by row without touching their cards. */
import type { CastEntry } from "../../../project/bible/cast-overview.ts";
import { CAST_BLURB_MAX, CAST_NAME_MAX, CAST_TIER_MAX } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { isDirty, panel, post, redraw, toast } from "../panel.ts";
import { closeDialog, type Dialog, isOpen, openDialog, repaintDialog } from "./dialog-layer.ts";
import { forgetText, keepText, recallText } from "./kept-texts.ts";

const KEEP = "roster";
/** Rows that he deleted then are missing now: without a word he would take them for lost. */
const KEPT_HINT = "这里有上次没保存的改动；点「取消」回到书里的名单。";
const EMPTY: CastEntry = { name: "", blurb: "", tier: "" };

let rows: CastEntry[] = [];
/** The list as it was when the dialog opened. */
let initial = "";
let dialog: Dialog | undefined;

function openRosterEditor(): void {
  if (!panel.state) return;
  if (isDirty("characters")) {
    toast("人物设定有未保存的修改，请先保存或取消，再管理人物总览。", { level: "error" });
    return;
  }
  const { charactersRoster } = panel.state;
  initial = JSON.stringify(charactersRoster.length > 0 ? charactersRoster : [EMPTY]);
  const shown = recallText(KEEP, initial);
  rows = JSON.parse(shown);
  dialog = {
    title: "人物总览",
    hint: `${shown === initial ? "" : KEPT_HINT}直接在这里增删人名，不用让 AI 重写整份人物设定。保存只改「人物总览」小节（人物卡一字不动）；定位与档级可留空，档级如「主角 / 重要配角 / 配角」。保存后若有人还没人物卡，会问你要不要现在补。`,
    keyHint: true,
    draw: drawRows,
    drawn: showRows,
    confirmLabel: "保存",
    submit: save,
    cancelled: () => forgetText(KEEP),
    dismissed: () => keepText(KEEP, initial, JSON.stringify(rows)),
  };
  openDialog(dialog);
}

function drawRows(): Markup {
  return html`<div class="roster-rows">${rows.map(
    (_, row) => html`<div class="roster-row">
      <div class="roster-row-main">
        <input class="roster-name" data-input="roster-name" data-row="${row}" maxlength="${CAST_NAME_MAX}" placeholder="姓名（必填）" aria-label="姓名" autocomplete="off">
        <input class="roster-tier" data-input="roster-tier" data-row="${row}" maxlength="${CAST_TIER_MAX}" placeholder="档级" aria-label="档级" autocomplete="off">
        ${actionButton("✕", "roster-del", { className: "roster-del", title: "删除这一行", spokenName: "删除这一行", data: { row } })}
      </div>
      <input class="roster-blurb" data-input="roster-blurb" data-row="${row}" maxlength="${CAST_BLURB_MAX}" placeholder="一句话定位（可留空）" aria-label="一句话定位" autocomplete="off">
    </div>`,
  )}</div>
  <div class="roster-foot">${actionButton("＋ 加一个人", "roster-add")}<span class="roster-tip">姓名与档级同一行，定位可留空</span></div>`;
}

function showRows(card: HTMLElement): void {
  for (const field of card.querySelectorAll<HTMLInputElement>("[data-row][data-input]")) {
    const value = rows[Number(field.dataset.row)]?.[columnOf(field)] ?? "";
    if (field.value !== value) field.value = value;
  }
}

const columnOf = ({ dataset }: HTMLElement) => dataset.input?.replace("roster-", "") as keyof CastEntry;

function typeInRow(field: HTMLElement & { value: string }): void {
  const row = rows[Number(field.dataset.row)];
  if (row) row[columnOf(field)] = field.value;
}

function save(): false {
  const entries = rows
    .map(({ name, blurb, tier }) => ({ name: name.trim(), blurb: blurb.trim(), tier: tier.trim() }))
    .filter(({ name, blurb, tier }) => name || blurb || tier);
  const unnamed = entries.filter(({ name }) => !name).length;
  if (unnamed > 0) {
    toast(`有 ${unnamed} 行没填姓名：补上姓名，或点那些行的 ✕ 删掉再保存。`, { level: "error" });
    return false;
  }
  setWaiting(true);
  post({ type: "rosterSave", entries, before: JSON.parse(initial) });
  return false;
}

/** A second press would bring the host's question a second time. */
function setWaiting(waiting: boolean): void {
  if (dialog) dialog.submitDisabled = waiting;
  if (isOpen(dialog)) repaintDialog();
}

export const rosterDialog: Feature = {
  actions: {
    "roster-edit": openRosterEditor,
    "roster-add": () => {
      rows.push({ ...EMPTY });
      repaintDialog();
      const names = document.querySelectorAll<HTMLElement>(".roster-name");
      names[names.length - 1]?.focus();
    },
    "roster-del": ({ dataset }) => {
      rows.splice(Number(dataset.row), 1);
      repaintDialog();
    },
  },
  inputs: { "roster-name": typeInRow, "roster-tier": typeInRow, "roster-blurb": typeInRow },
  messages: {
    rosterSaved: (message) => {
      setWaiting(false);
      if (!message.ok) {
        toast(message.error || "人物总览保存失败。", { level: "error" });
        return;
      }
      forgetText(KEEP);
      if (isOpen(dialog)) closeDialog();
      toast("人物总览已保存");
      redraw();
    },
  },
};
