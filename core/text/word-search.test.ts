import { expect, test } from "vitest";
import { cpuTime } from "../../testing/cpu-time.ts";
import { markPlaces, wordSearch } from "./word-search.ts";

test("words are found in the order of the text, one within another too, and none overlaps itself", () => {
  const places = wordSearch(["林晚", "林晚晴", "哈哈", "林晚", ""])("林晚晴笑了：哈哈哈。林晚");
  expect(places).toEqual([
    { word: "林晚", start: 0 },
    { word: "林晚晴", start: 0 },
    { word: "哈哈", start: 6 },
    { word: "林晚", start: 10 },
  ]);
  expect([...markPlaces(12, places)].join("")).toBe("111000110011");
});

test("an endless word of a stranger's making doesn't stop the search", async () => {
  const endless = "*".repeat(300_000);
  const search = () => {
    const places = wordSearch([endless, `${endless}林晚`, "林晚"])(`${endless}林晚`);
    expect(places).toEqual([{ word: "林晚", start: 300_000 }]);
  };
  expect(await cpuTime(search)).toBeLessThan(1000);
});
