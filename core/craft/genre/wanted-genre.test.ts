import { expect, test } from "vitest";
import { chapterProfileOf, emotionGenreOf, isRealisticSetting, mechanismGenreOf } from "./genre-matching.ts";
import { wantedGenre } from "./wanted-genre.ts";

test.each([
  ["都市异能，不要言情", "都市异能，"],
  ["无限流 别写宫斗", "无限流 "],
  ["不要言情、甜宠；要升级流", "；要升级流"],
  ["没有系统/重生，都市", "，都市"],
  ["不写言情、要悬疑", "、要悬疑"],
  ["仙侠，不想写言情", "仙侠，"],
  ["古代（没有系统）、宅斗", "古代（）、宅斗"],
  ["年代文没有空间、系统", "年代文"],
  ["没有系统的修仙、权谋", "修仙、权谋"],
  ["悬疑，没有太多的言情", "悬疑，"],
  ["悬疑，不要腻人的言情戏", "悬疑，"],
  ["悬疑，言情不要", "悬疑，"],
  ["不要言情只要权谋", "只要权谋"],
  ["都市，不写“系统”", "都市，"],
  ["无系统都市，不谈恋爱专心修仙", "都市，专心修仙"],
])("a genre that the author refuses isn't asked for: %s", (hint, wanted) => expect(wantedGenre(hint)).toBe(wanted));

test.each([
  ...["不想宅斗只想种田", "不想上班的都市异能", "无限流", "无敌流"],
  ...["别墅豪门", "别样年代", "别后重逢", "特别写实的年代文", "告别太平年代"],
])("refuses nothing: %s", (genre) => expect(wantedGenre(genre)).toBe(genre));

test("a book follows the genres that its text wants, not those that it refuses", () => {
  const genres = [
    "古代经营（没有系统，没有言情主线）",
    "悬疑推理（没有爱情线）",
    "没有金手指的言情",
    "古代（没有系统）、宅斗",
  ];
  expect(genres.map((genre) => chapterProfileOf(genre))).toEqual(["power", "suspense", "emotion", "emotion"]);
  expect([emotionGenreOf("年代文没有空间"), emotionGenreOf("修仙，无言情线")]).toEqual(["era", undefined]);
  expect(mechanismGenreOf("都市职场，没有系统")).toBe("realistic");
  expect(isRealisticSetting("都市职场，没有系统")).toBe(true);
});
