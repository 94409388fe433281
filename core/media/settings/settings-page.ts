/** The settings screen: the provider's key, the platform profiles, and every setting in its group. */
import type { SettingKey } from "../../ai/settings/settings-model.ts";
import {
  optionLabel,
  type SettingsAnswer,
  type SettingsGroupView,
  type SettingsItem,
  type SettingsPayload,
  type SettingsProfileView,
  type SettingsRequest,
  type SettingValue,
} from "../../ai/settings/settings-protocol.ts";
import { html, type Markup, setMarkup } from "../../text/markup.ts";
import { foldExplanations } from "../shared/help-fold.ts";
import { onHostMessage, openPageChannel } from "../shared/page-channel.ts";
import { page } from "../shared/page-elements.ts";

const SAVED_MARK_MS = 2000;

const channel = openPageChannel();
const post = (request: SettingsRequest) => channel.postMessage(request);

let payload: SettingsPayload | undefined;
let items = new Map<string, SettingsItem>();
let openProfile: string | undefined;
let profileResult = { text: "", failed: false };
const markTimers = new Map<string, number>();
/** Settings whose change the host hasn't answered yet. */
const unanswered = new Set<string>();
/** The last number typed for a setting. Once it is saved, the next values tell what the setting took it for. */
const typedNumbers = new Map<string, { typed: number; isSaved: boolean }>();

const sameText = (a: unknown, b: unknown) => String(a) === String(b);

function valueText(item: SettingsItem | undefined, value: SettingValue): string {
  if (item?.type === "boolean") return value ? "开" : "关";
  return item?.enum ? optionLabel(item, value) : String(value);
}

// What the screen is made of

function drawPage({ groups, profiles }: SettingsPayload): Markup {
  return html`<main>
    <header class="set-header">
      <h1>墨灯设置</h1>
      <p>改动即时生效，写入全局用户设置；每项可单独重置为默认。</p>
    </header>
    <section class="set-group api-card"></section>
    ${
      profiles.length > 0 &&
      html`<section class="set-group profile-card">
        <h2>平台口味推荐档</h2>
        <p class="set-desc">一键批量套用一组设置值；你已显式改过的项默认跳过（可手动勾选强制覆盖）。</p>
        <div class="profile-tabs">${profiles.map(drawProfileTab)}</div>
        <div class="profile-detail"></div>
      </section>`
    }
    ${groups.map(drawGroup)}</main>`;
}

function drawKeyCard({ providerLabel, configured, masked, storage }: SettingsPayload["apiKey"]): Markup {
  return html`
    <h2>${providerLabel} API Key</h2>
    <div class="set-row">
      ${
        configured
          ? html`<span class="api-ok">已设置</span><span class="api-masked">${masked}</span>`
          : html`<span class="api-missing">未设置</span>`
      }
      <button type="button" class="set-apikey" id="set-apikey" data-action="apiKey">${configured ? "重新设置" : "现在设置"}</button>
    </div>
    <p class="set-desc">${storage}</p>`;
}

function drawGroup({ title, hint, items: groupItems }: SettingsGroupView): Markup {
  return html`
    <section class="set-group">
      <h2>${title}</h2>
      ${hint && html`<p class="set-hint">${hint}</p>`}
      ${groupItems.map(drawItem)}
    </section>`;
}

function drawItem(item: SettingsItem): Markup {
  const { key, label, description, profileHint } = item;
  return html`
    <div class="set-item">
      <div class="set-row">
        <label class="set-label" for="set-input-${key}">${label}</label>
        <div class="set-control">${drawControl(item)}</div>
        ${
          key.endsWith("Mirror") &&
          html`<button type="button" class="set-test" data-action="test" data-key="${key}">测试</button>
            <span class="set-test-result" role="status" data-test="${key}"></span>`
        }
        <button type="button" class="set-reset" data-action="reset" data-key="${key}" title="重置为默认值">重置</button>
        <span class="set-saved" role="status" data-saved="${key}"></span>
      </div>
      ${description && description !== label && html`<p class="set-desc">${description}</p>`}
      ${profileHint && html`<p class="set-profile-note">${profileHint}</p>`}
      <p class="set-meta" data-meta="${key}"></p>
    </div>`;
}

/** The control without its value: `showValues` puts it in. */
function drawControl(item: SettingsItem): Markup {
  const { key, type, minimum, maximum } = item;
  const id = `set-input-${key}`;
  if (type === "boolean") {
    return html`<label class="set-toggle"><input type="checkbox" class="set-input" id="${id}" data-key="${key}"></label>`;
  }
  if (item.enum) {
    return html`<select class="set-input" id="${id}" data-key="${key}">
      ${item.enum.map((value) => html`<option value="${value}">${optionLabel(item, value)}</option>`)}
    </select>`;
  }
  if (type === "number") {
    const step = Number.isInteger(item.default) ? 1 : 0.05;
    return html`<input type="number" class="set-input set-number" id="${id}" data-key="${key}"
      min="${minimum}" max="${maximum}" step="${step}">`;
  }
  return html`<input type="text" class="set-input set-text" id="${id}" data-key="${key}"
    autocomplete="off" autocapitalize="off" spellcheck="false">`;
}

function drawProfileTab({ id, name }: SettingsProfileView): Markup {
  return html`<button type="button" class="profile-tab" aria-expanded="false" data-action="profile" data-profile="${id}">${name}</button>`;
}

function drawProfile({ name, description, entries, reset }: SettingsProfileView): Markup {
  const different = entries.filter(({ key, targetValue }) => {
    const item = items.get(key);
    return item && !sameText(item.value, targetValue);
  });
  return html`
    <p class="set-hint">${description}</p>
    <p class="set-hint profile-summary">覆盖 ${entries.length} 项 · ${different.length} 项与当前不同</p>
    <div class="profile-list">${entries.map((entry) => drawProfileRow(entry, reset))}</div>
    <div class="profile-actions">
      <button type="button" class="profile-apply" id="profile-apply" data-action="apply">应用「${name}」勾选项</button>
      <span class="profile-result ${profileResult.failed && "fail"}" role="status">${profileResult.text}</span>
    </div>`;
}

/** Ticked is what the author has not set himself; on the way back to the defaults, whatever differs from them. */
function drawProfileRow(
  { key, label, targetValue, note }: SettingsProfileView["entries"][number],
  reset: boolean,
): Markup {
  const item = items.get(key);
  const isTicked = reset ? item && !sameText(item.value, item.default) : !item?.modified;
  const current = item ? valueText(item, item.value) : "—";
  const isDefault = item && sameText(item.default, targetValue);
  return html`
    <label class="profile-row">
      <input type="checkbox" class="profile-check" id="profile-check-${key}" value="${key}" ${isTicked && CHECKED}>
      <span class="profile-label">${label}</span>
      <span class="profile-change">${current} → ${valueText(item, targetValue)}${isDefault && "（默认）"}</span>
      ${
        item?.modified
          ? html`<span class="profile-badge">已自定义</span>`
          : item && sameText(item.value, targetValue)
            ? html`<span class="profile-badge profile-badge-same">已是推荐值</span>`
            : null
      }
      ${note && html`<span class="profile-note">${note}</span>`}
    </label>`;
}

const CHECKED = html`checked`;

// Keeping it up to date

/** Draws a part anew; whoever works with the keyboard stays where he was. */
function redraw(part: HTMLElement | null, markup: Markup): void {
  if (!part) return;
  const focused = document.hasFocus() && part.contains(document.activeElement) ? document.activeElement?.id : "";
  setMarkup(part, markup);
  if (focused) document.getElementById(focused)?.focus({ preventScroll: true });
}

type Control = HTMLInputElement | HTMLSelectElement;

function showValue(item: SettingsItem): void {
  const control = page.querySelector<Control>(`#set-input-${item.key}`);
  if (control instanceof HTMLInputElement && control.type === "checkbox") control.checked = item.value === true;
  else if (control) control.value = String(item.value);
}

/** What is used while the field is empty. A tier without a model of its own has the global one. */
function valueWhenEmpty({ key, default: own }: SettingsItem): SettingValue {
  const isTier = key.startsWith("model") && key !== "model";
  return (isTier && items.get("model")?.value) || own;
}

/** Another provider has another address and another model. */
function showDefault(item: SettingsItem): void {
  const control = page.querySelector<Control>(`#set-input-${item.key}`);
  if (control instanceof HTMLInputElement && item.type === "string") control.placeholder = String(valueWhenEmpty(item));
  const line = page.querySelector(`[data-meta="${item.key}"]`);
  if (line) line.textContent = `novel.${item.key} · 默认：${item.default}`;
}

function showValues(): void {
  for (const item of items.values()) {
    showDefault(item);
    if (document.activeElement?.id !== `set-input-${item.key}`) showValue(item);
    const reset = page.querySelector<HTMLButtonElement>(`.set-reset[data-key="${item.key}"]`);
    if (reset) reset.disabled = sameText(item.value, item.default);
  }
  if (payload) redraw(page.querySelector(".api-card"), drawKeyCard(payload.apiKey));
  showProfile();
}

function showProfile(): void {
  for (const tab of page.querySelectorAll<HTMLElement>(".profile-tab")) {
    const open = tab.dataset.profile === openProfile;
    tab.classList.toggle("active", open);
    tab.setAttribute("aria-expanded", String(open));
  }
  const profile = payload?.profiles.find(({ id }) => id === openProfile);
  redraw(page.querySelector(".profile-detail"), profile ? drawProfile(profile) : html``);
}

function keep(next: SettingsPayload): void {
  payload = next;
  items = new Map(next.groups.flatMap((group) => group.items.map((item) => [item.key, item])));
  unanswered.clear();
}

/** A number out of range becomes another one: he must not read that his own was saved. */
function showChangedNumbers(): void {
  for (const [key, { typed, isSaved }] of typedNumbers) {
    if (!isSaved) continue;
    typedNumbers.delete(key);
    const value = items.get(key)?.value;
    if (value !== typed) showMark(key, `已改为 ${value}`, "ok");
  }
}

/** The bar above the form comes a moment later: in the middle of the window, nothing covers the setting. */
function goTo(key: SettingKey): void {
  const control = page.querySelector<HTMLElement>(`#set-input-${key}`);
  control?.focus({ preventScroll: true });
  control?.closest(".set-item")?.scrollIntoView({ block: "center" });
}

function showMark(key: string, text: string, state: "ok" | "fail"): void {
  const mark = page.querySelector(`[data-saved="${key}"]`);
  if (!mark) return;
  const show = (words: string, look: string) => {
    mark.textContent = words;
    mark.className = `set-saved ${look}`.trim();
  };
  show(text, state);
  window.clearTimeout(markTimers.get(key));
  markTimers.set(
    key,
    window.setTimeout(() => show("", ""), SAVED_MARK_MS),
  );
}

function showMirrorTest(key: string, running: boolean, text: string, state = ""): void {
  const button = page.querySelector<HTMLButtonElement>(`.set-test[data-key="${key}"]`);
  const result = page.querySelector<HTMLElement>(`[data-test="${key}"]`);
  if (!button || !result) return;
  button.disabled = running;
  button.textContent = running ? "测试中…" : "测试";
  result.textContent = text;
  result.title = text;
  result.className = `set-test-result ${state}`.trim();
}

onHostMessage<SettingsAnswer>((message) => {
  switch (message.type) {
    case "init":
      keep(message.payload);
      setMarkup(page, drawPage(message.payload));
      foldExplanations(page);
      showValues();
      if (message.show) goTo(message.show);
      return;
    case "values":
      keep(message.payload);
      showValues();
      showChangedNumbers();
      return;
    case "saved": {
      const number = typedNumbers.get(message.key);
      if (number) number.isSaved = true;
      showMark(message.key, "已保存 ✓", "ok");
      return;
    }
    case "saveFailed":
      showMark(message.key, "保存失败", "fail");
      return;
    case "mirrorTest":
      showMirrorTest(message.key, false, message.message || (message.ok ? "通" : "不通"), message.ok ? "ok" : "fail");
      return;
    case "profileApplied": {
      const { applied, failed, skipped } = message;
      const text = [
        `已应用 ${applied} 项`,
        failed.length > 0 && `失败：${failed.join("、")}`,
        skipped.length > 0 && `跳过（模型名为 DeepSeek 专用，当前供应商不适用）：${skipped.join("、")}`,
      ]
        .filter(Boolean)
        .join("，");
      profileResult = { text, failed: failed.length > 0 };
      showProfile();
    }
  }
});

// What the author does

page.addEventListener("change", ({ target }) => {
  const control = target as Control;
  const key = control.dataset.key as SettingKey | undefined;
  if (!key) return;
  // The browser hides a text that is no number, and would pass it off as an emptied field.
  if (control.validity.badInput) {
    const item = items.get(key);
    if (item) showValue(item);
    return;
  }
  unanswered.add(key);
  if (items.get(key)?.type === "number") typedNumbers.set(key, { typed: Number(control.value), isSaved: false });
  const ticked = control instanceof HTMLInputElement && control.type === "checkbox" ? control.checked : undefined;
  post({ type: "update", key, value: ticked ?? control.value });
});

// A field that is being edited isn't touched. When it is left, it shows what the setting really is by now.
page.addEventListener("focusout", ({ target }) => {
  const item = items.get((target as HTMLElement).dataset.key ?? "");
  if (item && target === page.querySelector(`#set-input-${item.key}`) && !unanswered.has(item.key)) showValue(item);
});

// Turning the wheel over a number field that has the focus would change the number, and save it, instead of scrolling.
page.addEventListener(
  "wheel",
  ({ target }) => {
    if (target === document.activeElement && (target as HTMLInputElement).type === "number") {
      (target as HTMLInputElement).blur();
    }
  },
  { passive: true },
);

page.addEventListener("click", ({ target }) => {
  const button = (target as Element).closest<HTMLElement>("[data-action]");
  const key = button?.dataset.key as SettingKey;
  switch (button?.dataset.action) {
    case "apiKey":
      return post({ type: "setApiKey" });
    case "reset":
      typedNumbers.delete(key);
      return post({ type: "reset", key });
    case "test":
      showMirrorTest(key, true, "正在请求…");
      return post({ type: "testMirror", key });
    case "profile":
      openProfile = button.dataset.profile === openProfile ? undefined : button.dataset.profile;
      profileResult = { text: "", failed: false };
      return showProfile();
    case "apply": {
      const ticked = [...page.querySelectorAll<HTMLInputElement>(".profile-check:checked")];
      if (!openProfile || ticked.length === 0) return;
      profileResult = { text: "应用中…", failed: false };
      showProfile();
      return post({ type: "applyProfile", profileId: openProfile, keys: ticked.map((row) => row.value as SettingKey) });
    }
  }
});

setMarkup(page, html`<p class="loading">载入设置…</p>`);
post({ type: "ready" });
