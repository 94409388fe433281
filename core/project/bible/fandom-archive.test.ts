import { expect, test } from "vitest";
import { parseFandomArchive, setFandomSourceName } from "./fandom-archive.ts";
import { fandomSettingsMentioning } from "./fandom-entries.ts";
import { fandomTemplate } from "./new-book-documents.ts";

test("the source work is named once, in the place made for it", () => {
  const named = setFandomSourceName(fandomTemplate(), " 龙族 ");
  expect(named).toBe(fandomTemplate().replace("- 名称：", "- 名称：龙族"));
  expect(setFandomSourceName(named, "别的书")).toBe(named);
  expect(setFandomSourceName("# 原作档案\r\n", "龙族")).toBe("# 原作档案\r\n\r\n## 原著名称\r\n\r\n- 名称：龙族\r\n");
  const typed = "## 原著名称\n\n龙族\n\n## 改编说明\n";
  expect(parseFandomArchive(setFandomSourceName(typed, "别的书")).source).toBe("龙族");
  expect(setFandomSourceName(typed, "别的书", "龙族")).toBe("## 原著名称\n\n- 名称：别的书\n\n## 改编说明\n");
});

test("a section whose fields nobody has filled in says nothing", () => {
  const { source, ...sections } = parseFandomArchive(setFandomSourceName(fandomTemplate(), "龙族"));
  expect([source, ...Object.values(sections)]).toEqual(["龙族", "", "", "", "", ""]);
});

test("a person gets the settings that name him", () => {
  const archive =
    "## 原作关键设定\n\n- 言灵：龙族的咒\n-  君焰：楚子航的言灵\n\n## 原作关键事件\n\n- 楚子航退学：没有\n";
  expect(fandomSettingsMentioning(archive, "楚子航")).toEqual(["-  君焰：楚子航的言灵"]);
  expect(fandomSettingsMentioning(archive, "")).toEqual([]);
});
