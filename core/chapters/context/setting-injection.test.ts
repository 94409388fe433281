import { expect, test } from "vitest";
import { personaDocs } from "../../../testing/persona-docs.ts";
import { fandomTemplate } from "../../project/bible/new-book-documents.ts";
import { injectSettings } from "./setting-injection.ts";

const sources = (chapterSummary: string) => ({ chapterSummary, volumeNoteText: "", contextSources: [] });
const trigger = { entities: [], alwaysInclude: [], maxTokens: 2000, worldAlwaysInclude: [], worldMaxTokens: 1500 };

test("a book that is no fan fiction hears nothing of a source work", () => {
  const persona = personaDocs({}, { fandom: fandomTemplate() });
  const { persona: bible, ...texts } = injectSettings(persona, trigger, sources("他推开门。"), 40_000);
  expect([bible.fandom, ...Object.values(texts)].join("")).toBe("");
});

test("people whose cards are headed by their part in the story come when they are named, and are noted by name", () => {
  const characters = "## 主角\n- 姓名：骆平\n\n## 女主\n- 姓名：许南乔\n\n## 对手\n- 姓名：秦望\n";
  const injected = injectSettings(personaDocs({}, { characters }), trigger, sources("许南乔带来一张纸。"), 40_000);
  expect(injected.canonTriggeredText).toBe("### 女主\n- 姓名：许南乔");
  expect(injected.canonInjection).toEqual({ always: ["主角", "骆平"], hit: ["女主", "许南乔"], dropped: [] });
});
