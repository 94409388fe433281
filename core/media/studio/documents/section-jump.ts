/** Leads to what the book says about a name: a person's card, or an entry of the entity list. */
import type { DocKind } from "../../../studio/studio-protocol.ts";
import { sectionSpans, sectionTitles } from "../../../text/markdown-sections.ts";
import { growAll } from "../../shared/growing-list.ts";
import { startEdit } from "../editing/edit-mode.ts";
import type { Feature } from "../feature.ts";
import { panel, show, toast } from "../panel.ts";
import { selectInEditor } from "../reveal/editor-place.ts";
import { headingNames } from "./heading-names.ts";

const FLASH_MS = 1600;

export function docHasSection(text: string, name: string): boolean {
  return sectionTitles(text)?.some((heading) => headingNames(heading).includes(name)) ?? false;
}

/** In the characters document as it is drawn. */
function scrollToNamedHeading(name: string): boolean {
  const text = document.querySelector(".content > .md");
  if (!text) return false;
  growAll(text.parentElement ?? text);
  const heading = [...text.querySelectorAll("h2")].find(({ textContent }) =>
    headingNames(textContent.trim()).includes(name),
  );
  if (!heading) return false;
  heading.scrollIntoView({ block: "start" });
  heading.classList.add("hit-flash");
  window.setTimeout(() => heading.classList.remove("hit-flash"), FLASH_MS);
  return true;
}

export function openGraphCard(name: string): void {
  panel.charactersTab = "doc";
  show("characters");
  if (panel.docs.get("characters")?.mode === "edit") {
    const hasKeys = !window.matchMedia("(pointer: coarse)").matches;
    toast(`人物卡正在编辑中，「${name}」的小节请${hasKeys ? "用 Ctrl+F 定位" : "在保存或取消后再打开"}。`);
  } else if (!scrollToNamedHeading(name)) toast(`没在人物卡里找到「${name}」的小节。`);
}

function placeCursorOnSection(kind: DocKind, name: string): boolean {
  const editor = document.querySelector<HTMLTextAreaElement>("[data-editor]");
  if (editor?.dataset.editor !== kind) return false;
  const section = sectionSpans(editor.value).find(({ heading }) => headingNames(heading).includes(name));
  if (section) selectInEditor(editor, section.start, section.headingEnd);
  return section !== undefined;
}

function openEntityFromChip(name: string): void {
  if (!name) return;
  if (docHasSection(panel.docs.get("characters")?.current ?? "", name)) {
    openGraphCard(name);
    return;
  }
  if (!panel.docs.has("entities")) {
    toast("实体词表还没加载。");
    return;
  }
  panel.view = "checks";
  startEdit("entities");
  if (!placeCursorOnSection("entities", name)) toast(`实体词表里没找到「${name}」的小节。`);
}

export const sectionJump: Feature = {
  actions: { "entity-chip": ({ dataset }) => openEntityFromChip(dataset.title ?? "") },
};
