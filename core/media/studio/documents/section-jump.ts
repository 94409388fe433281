/** Leads to what the book says about a name: a person's card, or an entry of the entity list. */
import type { DocKind } from "../../../studio/studio-protocol.ts";
import { sectionSpans, sectionTitles } from "../../../text/markdown-sections.ts";
import { startEdit } from "../edit-sessions.ts";
import type { Feature } from "../feature.ts";
import { growAll } from "../growing-list.ts";
import { panel, show, toast } from "../panel.ts";
import { selectInEditor } from "../reveal/editor-place.ts";

const FLASH_MS = 1600;

/** A card may say more about its person: 林青（前世） is one of 林青's. */
export function isHeadingOf(heading: string, name: string): boolean {
  return heading === name || heading.startsWith(`${name}（`) || heading.startsWith(`${name}(`);
}

export function hasSection(text: string, name: string): boolean {
  return sectionTitles(text)?.some((heading) => isHeadingOf(heading, name)) ?? false;
}

/** In the characters document as it is drawn. */
function showCard(name: string): boolean {
  const text = document.querySelector(".content > .md");
  if (!text) return false;
  growAll(text.parentElement ?? text);
  const heading = [...text.querySelectorAll("h2")].find(({ textContent }) => isHeadingOf(textContent.trim(), name));
  if (!heading) return false;
  heading.scrollIntoView({ block: "start" });
  heading.classList.add("hit-flash");
  window.setTimeout(() => heading.classList.remove("hit-flash"), FLASH_MS);
  return true;
}

export function openCard(name: string): void {
  panel.charactersTab = "doc";
  show("characters");
  if (panel.docs.get("characters")?.mode === "edit") toast(`人物卡正在编辑中，「${name}」的小节请用 Ctrl+F 定位。`);
  else if (!showCard(name)) toast(`没在人物卡里找到「${name}」的小节。`);
}

function selectSection(kind: DocKind, name: string): boolean {
  const editor = document.querySelector<HTMLTextAreaElement>("[data-editor]");
  if (editor?.dataset.editor !== kind) return false;
  const section = sectionSpans(editor.value).find(({ heading }) => isHeadingOf(heading, name));
  if (section) selectInEditor(editor, section.start, section.headingEnd);
  return section !== undefined;
}

function openEntity(name: string): void {
  if (!name) return;
  if (hasSection(panel.docs.get("characters")?.current ?? "", name)) {
    openCard(name);
    return;
  }
  if (!panel.docs.has("entities")) {
    toast("实体词表还没加载。");
    return;
  }
  panel.view = "checks";
  startEdit("entities");
  if (!selectSection("entities", name)) toast(`实体词表里没找到「${name}」的小节。`);
}

export const sectionJump: Feature = {
  actions: { "entity-chip": ({ dataset }) => openEntity(dataset.title ?? "") },
};
