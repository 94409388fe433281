/*
 * Checks which name wins where several fit, where an alias leads, and that escaping and linking
 * don't disturb each other.
 */
import { expect, test } from "vitest";
import { type Markup, setMarkup } from "../../../text/markup.ts";
import { linkifyEntities } from "./entity-names.ts";

/**
 * Shortens each link to `[name→title]`; a plain object takes the markup in place of a page
 * element.
 */
function source(markup: Markup | undefined): string {
  const element = { innerHTML: "" };
  if (markup) setMarkup(element as Element, markup);
  return element.innerHTML.replace(/<span[^>]*data-title="([^"]*)"[^>]*>(.*?)<\/span>/g, "[$2→$1]");
}

/**
 * Longest first, as `linkifyEntities` expects: "林青青" and "林青" begin alike, so order decides.
 */
const names = [
  { name: "林青青", title: "林青青" },
  { name: "阿青", title: "林青" },
  { name: "林青", title: "林青" },
  { name: "lt", title: "<某>" },
];

test.each([
  ["the longest name wins", "林青青和林青都来了", "[林青青→林青青]和[林青→林青]都来了"],
  ["an alias leads to its entity", "阿青！", "[阿青→林青]！"],
  ["no name is found inside an escape", "甲 < 乙 &lt; 丙", "甲 &lt; 乙 &amp;[lt→&lt;某&gt;]; 丙"],
  ["half a name is none", "林", "林"],
])("%s", (_, text, expected) => expect(source(linkifyEntities(names)?.(text))).toBe(expected));

test("a book without entities has plain chapters", () => expect(linkifyEntities([])).toBeUndefined());
