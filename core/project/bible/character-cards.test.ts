import { expect, test } from "vitest";
import { untidyDocuments } from "../../../testing/untidy-documents.ts";
import { parseCastOverview } from "./cast-overview.ts";
import {
  addMissingCastEntries,
  cardsWithoutEntry,
  castCardOwnership,
  characterCardBlock,
  characterCardTitles,
  collectRelationLines,
  entriesWithoutCard,
  relationLineNames,
  removeCharacterCards,
  upsertCharacterCard,
} from "./character-cards.ts";

const overview = (...names: string[]) => `## 人物总览\n\n${names.map((name) => `- ${name}：`).join("\n")}\n\n`;

test.each([
  ["a card may be headed by an alias", ["林青（阿青）", "苏瑶"], ["阿青"], [["阿青", "林青（阿青）"]], ["苏瑶"], []],
  ["two who could claim a card", ["林青（甲）", "林青（乙）"], ["林青"], [], ["林青（甲）", "林青（乙）"], []],
  [
    "a full name has its card beside another form of it",
    ["林青", "林青（前世）"],
    ["林青", "林青（前世）"],
    [["林青（前世）", "林青（前世）"]],
    [],
    [],
  ],
  ["a card of nobody", ["林青"], ["苏瑶"], [], ["林青"], ["苏瑶"]],
  ["a note behind the name", ["林青"], ["林青（主角）"], [["林青（主角）", "林青"]], [], []],
  [
    "another person's, as long as he has his own",
    ["林青"],
    ["林青", "林青（前世）"],
    [["林青", "林青"]],
    [],
    ["林青（前世）"],
  ],
])("ownership: %s", (_, names, cards, owned, without, nobodys) => {
  const text = overview(...names) + cards.map((heading) => `## ${heading}\n`).join("\n");
  const entries = parseCastOverview(text);
  expect([...castCardOwnership(text, entries)].map(([heading, { name }]) => [heading, name])).toEqual(owned);
  expect(entriesWithoutCard(text, entries).map(({ name }) => name)).toEqual(without);
  expect(cardsWithoutEntry(text, entries)).toEqual(nobodys);
});

test("a card gets its line in the overview once, and only one that reads back as its own", () => {
  const text = `${overview("林青（阿青）")}## 阿青\n\n## 苏瑶\n\n## 苏瑶\n\n## 主角：顾言\n`;
  const { doc, added } = addMissingCastEntries(text);
  expect(added).toEqual(["苏瑶"]);
  expect(doc).toBe(text.replace("- 林青（阿青）：", "$&\n- 苏瑶："));
  expect(addMissingCastEntries(doc)).toEqual({ doc, added: [] });
  expect(addMissingCastEntries("## 苏瑶")).toEqual({ doc: "## 苏瑶", added: [] });
});

test("cards are put in, replaced and taken out one by one", () => {
  const text = "头\n\n## 林青\n一\n\n## 苏瑶\n二\n";
  expect(upsertCharacterCard(text, "## 林青 ##\n新\n")).toBe("头\n\n## 林青 ##\n新\n\n## 苏瑶\n二\n");
  expect(upsertCharacterCard(text, "## 顾言\n三")).toBe(`${text}\n## 顾言\n三\n`);
  expect(upsertCharacterCard(text, "没有标题")).toBe(text);
  expect(removeCharacterCards(text, ["苏瑶", "顾言"])).toBe("头\n\n## 林青\n一\n");
  expect(removeCharacterCards(text, [])).toBe(text);
});

test("untidy documents: putting a card back changes nothing", () => {
  for (const text of untidyDocuments({ titles: ["人物总览", "林青", "苏瑶"], lines: ["- 身份：医女", "一段。"] })) {
    for (const heading of characterCardTitles(text)) {
      expect(upsertCharacterCard(text, characterCardBlock(text, heading) ?? "")).toBe(text);
    }
  }
});

test("relation lines are gathered from the other cards", () => {
  const text =
    "## 人物总览\n- 甲 → 乙：x\n## 林青\n- 林青 → 苏瑶：师徒\n## 苏瑶\n-苏瑶↔顾言↔阿福\n- 林青 → 苏瑶：师徒\n## 顾言\n- 顾言 → 林青：仇";
  expect(collectRelationLines(text, "顾言")).toEqual(["- 林青 → 苏瑶：师徒", "-苏瑶↔顾言↔阿福"]);
  expect(relationLineNames(text.slice(text.indexOf("## 苏瑶")))).toEqual(["苏瑶", "顾言", "阿福", "林青"]);
  expect(relationLineNames("- 关系：林青 → 苏瑶：师徒\n- 弧光：怯懦 → 果断")).toEqual(["林青", "苏瑶"]);
});
