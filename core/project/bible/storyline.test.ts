import { expect, test } from "vitest";
import { hasAllSynopsisSections, hasSynopsisMainline, parseSynopsis, storylineTemplate } from "./storyline.ts";

test("a new story line has all its sections, and nothing in them", () => {
  const text = storylineTemplate();
  expect(hasAllSynopsisSections(text)).toBe(true);
  expect(text.endsWith("取用）\n")).toBe(true);
  const synopsis = parseSynopsis(text);
  expect(new Set(Object.values(synopsis))).toEqual(new Set([""]));
  expect(hasSynopsisMainline(synopsis)).toBe(false);
});

test("the story line is what was written beside the hint, under the last heading of its name", () => {
  const text = storylineTemplate().replace("## 结局", "## 主线梗概　\r\n\r\n第一幕\r\n\r\n## 结局");
  expect(parseSynopsis(text).mainline).toBe("第一幕");
  expect(hasSynopsisMainline(parseSynopsis(text))).toBe(true);
  expect(parseSynopsis(text.replace("##　", "##")).ending).toBe("");
  expect(hasAllSynopsisSections(text.replace("## 结局", "### 结局"))).toBe(false);
});
