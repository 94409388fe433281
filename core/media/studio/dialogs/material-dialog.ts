/** Makes a new material: a name, what it begins with, and whether it belongs to this book or to all. */
import {
  isValidMaterialName,
  MATERIAL_NAME_MAX,
  type MaterialAddress,
  type StudioRequest,
} from "../../../studio/studio-protocol.ts";
import { html } from "../../../text/markup.ts";
import { materialKey } from "../editing/edit-session.ts";
import type { Feature } from "../feature.ts";
import { actionButton } from "../frame/controls.ts";
import { openMaterial, panel, post, toast } from "../panel.ts";
import { openDialog, repaintDialog } from "./dialog-layer.ts";

type Skeleton = NonNullable<Extract<StudioRequest, { type: "materialCreate" }>["template"]>;

const MATERIAL_SKELETONS: readonly [label: string, template: Skeleton | ""][] = [
  ["空白", ""],
  ["开局模板", "opening"],
  ["对标笔记", "benchmark"],
  ["词表", "wordlist"],
];
const MATERIAL_SCOPES: readonly [label: string, scope: "" | "global"][] = [
  ["存到本项目", ""],
  ["存到全局（所有书共用）", "global"],
];
const NAME_MAX = MATERIAL_NAME_MAX - ".md".length;

const chosen: { template: Skeleton | ""; scope: "" | "global" } = { template: "", scope: "" };
/** Materials that were asked for and whose text hasn't come yet. Only one that is new will be called created. */
const expected = new Map<string, string>();

function openMaterialNew(): void {
  Object.assign(chosen, { template: "", scope: "" });
  openDialog({
    title: "新建素材",
    hint: `只填名字即可（自动补 .md 后缀，最长 ${NAME_MAX} 字）。素材默认不进生成链路；词表骨架填了「触发词：」后命中才注入片段。存到全局的素材所有书共用一份（global-materials/），项目里放同名文件即覆盖它。`,
    input: { lines: "one", maxLength: NAME_MAX, required: true },
    draw: () =>
      html`<div class="modal-presets">${MATERIAL_SKELETONS.map(([label, value]) => chip(label, "modal-template", value, chosen.template))}</div>
        <div class="modal-presets">${MATERIAL_SCOPES.map(([label, value]) => chip(label, "modal-material-scope", value, chosen.scope))}</div>`,
    confirmLabel: "创建",
    submit: create,
  });
}

const chip = (label: string, action: string, value: string, current: string) =>
  actionButton(label, action, { className: value === current ? "preset-chip on" : "preset-chip", data: { value } });

function create(text: string): false | undefined {
  const name = `${text.replace(/\.md$/i, "")}.md`;
  if (!isValidMaterialName(name) || name.includes("..")) {
    toast('文件名不合法：不能含路径分隔符与\\ / : * ? " < > |，也不能以 . 开头。', { level: "error" });
    return false;
  }
  const { template, scope } = chosen;
  const material: MaterialAddress = { name, ...(scope && { scope }) };
  const key = materialKey(material);
  if (!panel.state?.materials.some((known) => materialKey(known) === key)) {
    expected.set(key, `已创建素材 ${name}${scope && "（全局）"}。`);
  }
  post({ type: "materialCreate", ...material, ...(template && { template }) });
  openMaterial(material);
  return undefined;
}

export const materialDialog: Feature = {
  actions: {
    "material-new": openMaterialNew,
    "modal-template": ({ dataset }) => {
      chosen.template = dataset.value as Skeleton | "";
      repaintDialog();
    },
    "modal-material-scope": ({ dataset }) => {
      chosen.scope = dataset.value as "" | "global";
      repaintDialog();
    },
  },
  messages: {
    material: ({ name, scope, found }) => {
      const key = materialKey({ name, scope });
      const said = found ? expected.get(key) : undefined;
      if (!said) return;
      expected.delete(key);
      toast(said);
    },
  },
};
