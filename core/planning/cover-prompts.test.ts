import { expect, test } from "vitest";
import { openBookAtWork } from "../../testing/book-at-work.ts";
import { commandGenerateCoverPrompt, parseCoverPromptCandidates, truncateCharacters } from "./cover-prompts.ts";

const PICTURE = "竖版构图，3:4，少年持剑立于雪山之巅";

test("a reply gives each picture once, without what stands around it", () => {
  const formLast = ["黑衣少年立在城楼上，身后火光冲天，竖版构图，3:4", "黑衣少年立在城楼上的竖版构图，3:4"];
  const reply = `1. 「${PICTURE}」\n2. 国漫：${PICTURE}\n3. 封面\n4. 竖版构图，3:4，\n   灯下的背影\n5. ${formLast.join("\n6. ")}`;
  expect(parseCoverPromptCandidates(reply)).toEqual([PICTURE, "竖版构图，3:4， 灯下的背影", ...formLast]);
});

test("a large cast is cut, and the model told so", () => {
  expect(truncateCharacters(` ${"人".repeat(1500)} `)).toBe("人".repeat(1500));
  expect(truncateCharacters("人".repeat(2000))).toMatch(/^人{1500}\n……（人物众多，仅附前 1500 字/);
  const cards = "## 林青\n\n- 外貌：左眉有疤\n\n## 苏瑶\n\n- 外貌：红衣";
  expect(truncateCharacters(`# 人物设定\n\n## 人物总览\n\n${"- 某人：配角\n".repeat(250)}\n${cards}`)).toBe(cards);
});

test("the author gets another batch, a little freer, and takes one picture along", async () => {
  const book = await openBookAtWork({
    settings: { temperatureCreative: 0.9 },
    replies: ["封面", `1. ${PICTURE}\n2. 灯`],
    answers: ["🔄 换一批", PICTURE],
  });
  await commandGenerateCoverPrompt(book.context);
  expect(book.requests.map(({ body }) => body.temperature)).toEqual([0.9, 1]);
  expect(book.author.questions.map(({ choices }) => choices)).toEqual([["🔄 换一批"], [PICTURE, "🔄 换一批"]]);
  expect(book.author.copied).toEqual([PICTURE]);
  expect(book.told()[0]).toBe("没解析出候选提示词，可「换一批」重试。");
});
