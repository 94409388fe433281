/** The four ways in which a model's much shorter text comes into a document, held against each other. */
import { describe, expect, test, vi } from "vitest";
import { type BookAtWork, openBookAtWork } from "../../../testing/book-at-work.ts";
import type { Question } from "../../../testing/scripted-author.ts";
import { ROOT } from "../../../testing/written-book.ts";
import { regenerateCharacterCard } from "../../planning/bible/regenerate-card.ts";
import { syncCanon } from "../../planning/canon/sync-canon.ts";
import { reviseProjectDoc } from "./revise-document.ts";
import { reviseStoryline } from "./revise-storyline.ts";

const UNREAD = { "novel.json": JSON.stringify({ title: ROOT }) };
const PEOPLE =
  "# 人物设定\n\n## 林舟\n\n- 身份：守夜人\n- 性格：倔\n\n左耳缺了一块，走路有点跛。\n\n## 苏瑶\n\n剑客，话少。\n";
const LINE =
  "# 故事主线\n\n## 一句话故事\n\n他要出城。\n\n## 主线梗概\n\n进城，被追，出城。\n\n## 配角线\n\n苏瑶。\n\n## 结局\n\n他走了，左耳缺了一块，再没有回来。\n";

interface Command {
  file: string;
  text: string;
  /** The section that comes back shorter, and another one. */
  sections: [changed: string, other: string];
  reply: string;
  done: RegExp;
  run(book: BookAtWork): Promise<void>;
}

const COMMANDS: Record<string, Command> = {
  "AI 修改": {
    ...{ file: "characters.md", text: PEOPLE, sections: ["林舟", "苏瑶"], reply: "## 更新：林舟\n- 身份：更夫" },
    done: /已按你的要求修改/,
    run: (book) => reviseProjectDoc(book.context, book.openCandidates, "characters", "他改行"),
  },
  单卡重生成: {
    ...{ file: "characters.md", text: PEOPLE, sections: ["林舟", "苏瑶"], reply: "## 林舟\n- 身份：更夫" },
    done: /人物卡「林舟」已更新/,
    run: (book) => regenerateCharacterCard(book.context, book.openCandidates),
  },
  设定回流: {
    ...{ file: "characters.md", text: PEOPLE, sections: ["林舟", "苏瑶"] },
    reply: "===人物设定===\n## 更新：林舟\n- 身份：更夫\n===世界观设定===\n无",
    done: /设定回流完成/,
    run: (book) => syncCanon(book.context),
  },
  按评审修订主线: {
    ...{ file: "synopsis.md", text: LINE, sections: ["结局", "配角线"], reply: "## 更新：结局\n他成了更夫。" },
    done: /已按评审意见修订/,
    run: (book) => reviseStoryline(book.context, book.project, "他改行"),
  },
};

const SAVES = ["", "the same section", "another one", "without the section"] as const;

function saveOf({ text, sections: [changed, other] }: Command, save: (typeof SAVES)[number]): string {
  const lineBelow = (title: string) => text.replace(`## ${title}\n`, `## ${title}\n\n刚写的一句。\n`);
  if (save === "the same section") return lineBelow(changed);
  if (save === "another one") return lineBelow(other);
  return save ? text.replace(new RegExp(`## ${changed}\\n[^#]*`), "") : text;
}

describe.each(Object.entries(COMMANDS))("%s", (_, command) => {
  test.each(SAVES)(
    "whatever he answers, nothing is lost or offered twice while another window saves: %s",
    async (save) => {
      for (const rest of [undefined, "留着", "去掉"]) {
        for (const choice of ["accept", "reject"]) {
          let isTurnedDown = false;
          const answer = async ({ kind, text, choices = [] }: Question) => {
            if (kind === "pick") return choices[0];
            if (kind === "input") return "他改行";
            if (kind === "diff") {
              isTurnedDown ||= choice === "reject";
              return choice;
            }
            if (!text.includes("要留着，还是去掉？")) return choices[0];
            await book.store.writeFile(`${ROOT}/${command.file}`, saveOf(command, save));
            return rest;
          };
          const files = { ...UNREAD, [command.file]: command.text };
          const book = await openBookAtWork({ files, replies: [command.reply], answers: Array(9).fill(answer) });
          await command.run(book);

          const story = `${rest}, ${choice}`;
          const text = book.read(command.file) ?? "";
          const isWritten = text.includes("更夫");
          const kept = book.leftovers().filter((name) => book.read(name)?.includes("更夫"));
          const isAside = kept.some((name) => !name.startsWith("pending-"));
          expect(isWritten || isAside || isTurnedDown, story).toBe(true);
          expect(kept, story).toHaveLength(isWritten ? 0 : 1);
          if (save.endsWith("section") && save.startsWith("the")) expect(text, story).toMatch(/刚写的一句|左耳|更夫/);
          if (save === "another one") expect(text, story).toContain("刚写的一句");
          const says = book.told().join("\n");
          if (!isAside) expect(command.done.test(says), story).toBe(isWritten);
          // With a save in between he has seen what became of it.
          if (isWritten && save !== "without the section" && rest) {
            expect(text.includes("左耳"), story).toBe(rest === "留着");
          }
        }
      }
    },
  );
});

const SEVERAL = "## 更新：结局\n他死了。\n\n## 更新：配角线\n苏瑶欠他一条命。";

test.each(["AI 修改", "按评审修订主线"])(
  "of two changes the one is named that finds no place any more: %s",
  async (name) => {
    const remove = async () => {
      await book.store.writeFile(`${ROOT}/synopsis.md`, LINE.replace("## 配角线\n\n苏瑶。\n\n", ""));
      return "去掉";
    };
    const book = await openBookAtWork({
      files: { "synopsis.md": LINE },
      replies: [SEVERAL],
      answers: [remove, "accept"],
    });
    if (name === "AI 修改") await reviseProjectDoc(book.context, book.openCandidates, "synopsis", "他死");
    else await reviseStoryline(book.context, book.project, "他死");
    expect(book.read("synopsis.md")).toContain("他死了。");
    expect(book.told().join()).toContain("有 1 处改动没对上现有条目：配角线。");
  },
);

test("who gets his first version back, since there is no other, isn't asked again what is to stay", async () => {
  const replies = ["## 更新：结局\n他死了。", { status: 401 }];
  const answers = ["去掉", "regenerate", "accept"];
  const book = await openBookAtWork({ files: { "synopsis.md": LINE }, replies, answers });
  await reviseStoryline(book.context, book.project, "他死");
  expect(book.read("synopsis.md")).toMatch(/## 结局\n\n他死了。\n$/);
});

test("who makes room and saves once more isn't asked again either", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const book = await openBookAtWork({ files: { "characters.md": PEOPLE }, replies: ["## 更新：林舟\n- 身份：更夫"] });
  book.store.beforeCall = ({ operation }) => {
    if (operation === "writeFile") throw new Error("磁盘已满");
  };
  const makeRoom = () => {
    book.store.beforeCall = undefined;
    return "再存一次";
  };
  book.author.expect("去掉", makeRoom);
  await reviseProjectDoc(book.context, book.openCandidates, "characters", "短点");
  expect(book.told()).toEqual(["人物设定已按你的要求修改。"]);
});

test("a card that says below that the rest stays is a part of the old one", async () => {
  const replies = ["## 林舟\n\n- 身份：城门外卖油饼的更夫，夜里也替人看灯\n- 性格：不倔，只是话少\n\n（其余不变）"];
  const answers = ["林舟", "他改行", "留着", "accept"];
  const book = await openBookAtWork({ files: { "characters.md": PEOPLE }, replies, answers });
  await regenerateCharacterCard(book.context, book.openCandidates);
  expect(book.read("characters.md")).toMatch(/卖油饼.*左耳/s);
});

test.each([
  ["turned down", "## 更新：时代背景\n盛世。"],
  ["of no use", "- 更新：\n  时代背景：盛世"],
])("when the second document is %s, he hears of the change in the first that found no place", async (_, world) => {
  const replies = [`===人物设定===\n## 更新：老周\n欠林舟一条命。\n===世界观设定===\n${world}`];
  const answers = [({ choices = [] }: Question) => choices[0], "reject"];
  const book = await openBookAtWork({ files: UNREAD, replies, answers });
  await syncCanon(book.context);
  expect(book.told()[0]).toContain("没对上现有条目：老周。");
});
