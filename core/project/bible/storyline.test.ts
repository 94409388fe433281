import { expect, test } from "vitest";
import { hasSynopsisMainline, losesSynopsisSection, parseSynopsis, storylineTemplate } from "./storyline.ts";

test("a new story line has all its sections, and nothing in them", () => {
  const text = storylineTemplate();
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
});

test("a new story line may lack what the old one never had, but its main part", () => {
  const text = "## 主线梗概\n进城。\n## 结局\n出城。\n## 备忘\n雪。";
  const drafts = {
    "no note": "## 主线梗概\n入城。\n## 结局\n出城。",
    "no ending": "## 主线梗概\n入城。\n### 结局\n出城。",
    "nothing in its main part": "## 主线梗概\n## 结局\n出城。",
  };
  const broken = Object.entries(drafts).filter(([, next]) => losesSynopsisSection(text, next));
  expect(broken.map(([name]) => name)).toEqual(["no ending", "nothing in its main part"]);
});
