/** The author's notes and reports: those of the book, those that all books share, and what was found out about others. */
import { MATERIAL_TIP_PREFIX } from "../../../craft/tips/tip-source.ts";
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { formatThousands } from "../../../text/number-format.ts";
import { parts } from "../../shared/growing-list.ts";
import { postCommand } from "../commands.ts";
import { materialKey } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { menuEntry, moreMenu } from "../frame/menus.ts";
import { panel, persist, post, redraw } from "../panel.ts";
import { fillInbox, inboxSection } from "./inbox.ts";

type Material = StudioState["materials"][number];

/** What the topic desk takes at a time. */
const PICKED_MAX = 6;

/** Ticked for the topic desk, by their keys. */
const picked = new Set<string>();

/** Full reports on benchmark books, as they were saved for this book or for all. */
function canPick({ name, readOnly, benchmarkDoc }: Material): boolean {
  return (readOnly === true && !benchmarkDoc) || /^拆书·《.+》\.md$/.test(name);
}

function drawMaterials(): Markup | Markup[] {
  const { state } = panel;
  if (!state?.hasProject) return html`<p class="loading">请先打开一个小说项目。</p>`;
  return [inboxSection(), filesSection(state), templatesSection(state.templates)];
}

function filesSection({ materials, craftTips }: StudioState): Markup {
  const groups = groupMaterials(materials);
  return html`<section class="materials">
    <h2 class="section-title">素材文件</h2>
    <p class="muted section-hint">素材默认不注入生成链路；要引用某段，请复制到「生成本章」的灵感弹窗。文件头写「触发词：甲、乙」的素材例外：成章/续写标题+概要命中 ≥2 个词组时注入该素材片段（截 800 字，与写作技巧同池封顶），详情页可关。文件头写「分类：X」可按分类分组。「全局」组是跨项目共享的素材（global-materials/），项目里放同名文件即覆盖全局版；详情页可把项目素材「收进全局」，或把全局素材「复制到本项目」。hotspots.md（社会情绪素材库）的齐全条目注入大纲与头脑风暴提示词，其时效词进编辑器体检。删除的素材移入 trash/：手机上可在文件管理器中找回；浏览器里，本书的素材可从项目备份中找回。</p>
    ${
      materials.length > 0 &&
      html`<input class="shelf-search material-search" type="search" data-input="material-query" placeholder="搜索素材文件名 / 内容" aria-label="搜索素材" autocomplete="off">`
    }
    <div${parts("materials", [
      materials.some(canPick) ? drawPickBar() : html``,
      ...groups.map(
        ({ title, note, items }) =>
          html`<div class="material-group">${title && html`<h3 class="material-group-title">${title}${note && html`<small class="material-group-sub">${note}</small>`}</h3>`}${items.map((item) => drawRow(item, craftTips))}</div>`,
      ),
    ])}></div>
    ${materials.length === 0 && html`<p class="section-empty">还没有素材文件。点右上角「新建素材」，或直接把 .md 文件放进项目的 materials/ 目录。</p>`}
    <p class="material-empty">没有匹配的素材。</p>
  </section>`;
}

interface Group {
  title?: string;
  note?: string;
  items: Material[];
}

function groupMaterials(materials: readonly Material[]): Group[] {
  const reports = materials.filter(({ readOnly }) => readOnly);
  const shared = materials.filter(({ scope, readOnly }) => scope === "global" && !readOnly);
  const own = materials.filter(({ scope, readOnly }) => scope !== "global" && !readOnly);
  const byCategory = new Map<string, Material[]>();
  for (const item of own) byCategory.set(item.category, [...(byCategory.get(item.category) ?? []), item]);
  const loose = byCategory.get("") ?? [];
  byCategory.delete("");
  const hasCategories = byCategory.size > 0;
  return [
    { title: "全局", note: "跨项目共享，所有书共用这一份", items: shared },
    { title: "拆书报告", note: "拆书对标产物，只读；重跑拆书会整份重写", items: reports },
    ...[...byCategory].map(([title, items]) => ({ title, items })),
    { ...(hasCategories && { title: "未分类" }), items: loose },
  ].filter(({ items }) => items.length > 0);
}

function drawPickBar(): Markup {
  return html`<div class="material-pick">
    <p>勾选「拆书报告」组里的拆书对标，或「全局」组里的「拆书·《书名》.md」，可直接带入选题开发（最多 ${PICKED_MAX} 份）。</p>
    ${actionButton("用所选报告做选题开发", "material-stitch", {
      disabled: pickedMaterials().length === 0,
      title: "不重新扫榜，直接把已存拆书报告带进选题开发面板",
    })}
  </div>`;
}

function pickedMaterials(): Material[] {
  return (panel.state?.materials ?? []).filter((item) => canPick(item) && picked.has(materialKey(item)));
}

function drawRow(item: Material, { stats }: StudioState["craftTips"]): Markup {
  const { name, scope, benchmark, benchmarkDoc, readOnly, triggers, injectionDisabled, overridesGlobal } = item;
  const key = materialKey(item);
  const [badge, why] = readOnly
    ? ["拆书", "拆书报告：只读，重跑拆书会整份重写"]
    : scope === "global"
      ? ["全局", "全局素材：所有书共用这一份"]
      : overridesGlobal
        ? ["项目覆盖", "全局素材区有同名文件，注入以本文件为准"]
        : [];
  return html`<div class="material-row" data-key="${key}">
    ${
      canPick(item) &&
      html`<label class="pick-hit"><input type="checkbox" data-input="material-pick" data-key="${key}" aria-label="勾选「${name}」" title="勾选后可用于选题开发"${picked.has(key) && html` checked`}></label>`
    }
    ${actionButton(
      html`<span class="material-name">${name}${
        panel.materials.get(key)?.dirty &&
        html`<span class="material-dirty" title="有未保存修改" role="img" aria-label="有未保存修改">●</span>`
      }</span><span class="material-meta">${metaOf(item, stats)}</span>`,
      "openMaterial",
      { className: "material-main", title: "打开阅读 / 编辑", data: { name, scope, benchmark, benchmarkDoc } },
    )}
    ${triggers.length > 0 && injectionDisabled && html`<span class="material-scope-badge" title="已在详情页关闭触发注入">已禁用注入</span>`}
    ${badge && html`<span class="material-scope-badge" title="${why}">${badge}</span>`}
    ${!readOnly && moreMenu("material-row", { title: "素材操作", className: "material-more", data: { name, scope } })}
  </div>`;
}

function metaOf(item: Material, stats: StudioState["craftTips"]["stats"]): string {
  const { name, summary, words, mtime, triggers, overriddenByProject } = item;
  const { injected = 0, accepted = 0 } = stats[`${MATERIAL_TIP_PREFIX}${name}`] ?? {};
  const date = new Date(mtime);
  return [
    summary,
    `${formatThousands(words)} 字`,
    mtime > 0 && [date.getFullYear(), date.getMonth() + 1, date.getDate()].join("-"),
    triggers.length > 0 && `触发：${triggers.join("、")}`,
    overriddenByProject && "已按项目同名覆盖注入",
    !overriddenByProject && injected > 0 && `注入 ${injected}${accepted > 0 ? ` · 采纳 ${accepted}` : ""}`,
  ]
    .filter(Boolean)
    .join(" · ");
}

function templatesSection(templates: readonly string[]): Markup {
  if (templates.length === 0) return html``;
  return html`<section class="materials">
    <h2 class="section-title">开局模板</h2>
    <p class="muted section-hint">拆书报告「可借鉴结构」沉淀在 materials/templates/；「生成大纲」时会询问是否把选中模板的结构注入本次生成。</p>
    ${templates.map(
      (name) =>
        html`<div class="material-row">${actionButton(html`<span class="material-name">${name}</span>`, "template-open", { className: "material-main", title: "在编辑器打开", data: { name } })}</div>`,
    )}
  </section>`;
}

/** Each text in small letters, once: a material can be a whole book, and every key searches all of them. */
const searchTexts = new WeakMap<Material, string>();

function searchText(item: Material): string {
  let text = searchTexts.get(item);
  if (text === undefined) {
    text = `${item.name}\n${item.text}`.toLowerCase();
    searchTexts.set(item, text);
  }
  return text;
}

function filterMaterials(content: Element): void {
  const field = content.querySelector<HTMLInputElement>(".material-search");
  if (!field) return;
  if (field.value !== panel.materialQuery) field.value = panel.materialQuery;
  const query = panel.materialQuery.trim().toLowerCase();
  const found = new Set(
    (panel.state?.materials ?? [])
      .filter((item) => query === "" || searchText(item).includes(query))
      .map((item) => materialKey(item)),
  );
  for (const group of content.querySelectorAll(".material-group")) {
    let isEmpty = true;
    for (const row of group.querySelectorAll<HTMLElement>(".material-row")) {
      const isShown = found.has(row.dataset.key ?? "");
      row.classList.toggle("filtered-out", !isShown);
      if (isShown) isEmpty = false;
    }
    group.classList.toggle("filtered-out", isEmpty);
  }
  content.querySelector(".material-empty")?.classList.toggle("show", found.size === 0);
}

export const materialList: Feature = {
  screens: {
    materials: {
      draw: drawMaterials,
      shown(content) {
        fillInbox(content);
        filterMaterials(content);
      },
    },
  },
  menus: {
    "material-row": ({ dataset: { name, scope } }) =>
      menuEntry("删除", "material-remove", {
        danger: true,
        title: scope === "global" ? "移入 global-materials/trash/" : "移入 materials/trash/，可从项目备份中找回",
        data: { name, scope },
      }),
  },
  actions: {
    "material-remove": ({ dataset: { name = "", scope } }) =>
      post({ type: "materialRemove", name, ...(scope === "global" && { scope }) }),
    "material-stitch": () =>
      void postCommand("novel.rankScanBook", {
        materialNames: pickedMaterials()
          .slice(0, PICKED_MAX)
          .map(({ name }) => name),
      }),
    "template-open": ({ dataset: { name = "" } }) => post({ type: "templateOpen", name }),
  },
  inputs: {
    "material-query": ({ value }) => {
      panel.materialQuery = value;
      persist();
      const content = document.querySelector(".content");
      if (content) filterMaterials(content);
    },
    "material-pick": (box) => {
      const { key = "" } = box.dataset;
      if ((box as HTMLInputElement).checked) picked.add(key);
      else picked.delete(key);
      redraw();
    },
  },
};
