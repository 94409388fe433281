/** A serial of years moves in: from the author's text file to a backup on his next device. */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { decodeTextBytes } from "../src/platform/decode-text.ts";
import { longBookFiles } from "../testing/long-book.ts";
import { unpackZip } from "../testing/zip-files.ts";
import { stickAfter } from "./book-kit.ts";
import { accept, notice, press, studioOf, useShelf } from "./shelf-kit.ts";

const shelf = useShelf();

const CHAPTERS = 150;
const [NAME, MISSPELT] = ["谢灵犀", "谢灵溪"];
const ENTITIES = `# 实体词表\n\n## ${NAME}\n- 类型：人物\n- 别名：\n- 状态：存活\n- 首现章：1\n- 死亡章：\n`;
const CANON = `===人物设定===\n## 新增：${NAME}\n守灯人。\n===世界观设定===\n无`;

/** One chapter in so many has the name wrong. */
function manuscript(oneIn: number): string {
  const chapters = [...longBookFiles({ chapters: CHAPTERS, chapterLength: 400 })].filter(({ path }) =>
    path.startsWith("chapters/"),
  );
  return chapters
    .map(({ text }, at) => {
      const name = (at + 1) % oneIn === 0 ? MISSPELT : NAME;
      return `第${at + 1}章 旧事${at + 1}\n${text.replace(/^<!--.*-->\n/, "")}\n${name}推开了门。\n`;
    })
    .join("\n");
}

async function importManuscript(page: Page, oneIn: number) {
  await press(page, /^导入/);
  const chooser = page.waitForEvent("filechooser");
  await press(page, "已有正文（写好的章节）");
  await (await chooser).setFiles({ name: "长河.txt", mimeType: "text/plain", buffer: Buffer.from(manuscript(oneIn)) });
  await press(page, `确认，导入 ${CHAPTERS} 章`);
  await press(page, "确定");
  return studioOf(page);
}

/** The list of entities tells the checks which spelling is right. */
async function extractEntities(page: Page) {
  shelf.provider.answer([ENTITIES]);
  const studio = studioOf(page);
  await studio.getByRole("button", { name: "检查中心" }).first().click();
  await studio.getByRole("button", { name: "从正文提取" }).first().click();
  await accept(page);
  await notice(page, /^实体词表已生成。正文较多，本次读了前 \d+ 章（共 150 章）/);
}

const misspeltChapters = (page: Page) =>
  page.evaluate(
    (name) =>
      new Promise<number>((resolve, reject) => {
        const opening = indexedDB.open("quillery");
        opening.onerror = reject;
        opening.onsuccess = () => {
          const files = IDBKeyRange.bound("f:长河/chapters/", "f:长河/chapters/\uffff");
          const reading = opening.result.transaction("entries").objectStore("entries").getAll(files);
          reading.onerror = reject;
          reading.onsuccess = () => {
            opening.result.close();
            resolve(reading.result.filter((text) => String(text).includes(name)).length);
          };
        };
      }),
    MISSPELT,
  );

test("a long serial is imported, mended, understood and carried to another device", async () => {
  const page = await shelf.openWithKey();
  const studio = await importManuscript(page, 10);

  await studio.getByRole("button", { name: "书架", exact: true }).click();
  await studio.getByRole("searchbox", { name: "搜索章节" }).fill("第123章");
  await expect.poll(() => studio.locator(".chapter-row:visible").count()).toBe(1);
  await studio.getByRole("button", { name: /第123章/ }).click();
  await studio.getByRole("button", { name: "编辑", exact: true }).click();
  const text = studio.getByRole("textbox").first();
  await text.fill(`他又添了一句。\n${await text.inputValue()}`);
  await studio.getByRole("button", { name: "保存", exact: true }).click();
  await studio.getByText("已保存", { exact: true }).waitFor();

  await extractEntities(page);
  await studio.getByRole("button", { name: `一键替换为「${NAME}」` }).click();
  await press(page, "全部替换");
  await notice(page, /等 15 章里的「谢灵溪」替换为「谢灵犀」（共 15 处）/);

  shelf.provider.answer([CANON]);
  await studio.getByRole("button", { name: "概览" }).first().click();
  await studio.getByText("设定同步滞后 150 章").click();
  await studio.getByRole("button", { name: "同步设定增量" }).click();
  // What is offered is what one request can hold.
  await press(page, /^回流第 1~\d+ 章（推荐，其余 \d+ 章下次接着读）$/);
  await accept(page);
  await notice(page, /已吸收到第 \d+ 章/);

  await studio.getByRole("button", { name: "返回书架" }).click();
  await press(page, "更多操作");
  await press(page, /^导出$/);
  const saving = page.waitForEvent("download");
  await press(page, /^项目备份/);
  const chunks: Buffer[] = [];
  for await (const chunk of await (await saving).createReadStream()) chunks.push(chunk);
  const zip = Buffer.concat(chunks);
  const entries = await unpackZip(new Uint8Array(zip));
  const edited = entries.find(({ name }) => name.includes("chapters/123-"));
  expect(edited && decodeTextBytes(edited.data)).toMatch(/他又添了一句。[\s\S]*谢灵犀推开了门。/);

  const other = await shelf.open();
  await press(other, /^导入/);
  const chooser = other.waitForEvent("filechooser");
  await press(other, "zip 项目备份");
  await (await chooser).setFiles({ name: "长河.zip", mimeType: "application/zip", buffer: zip });
  await studioOf(other)
    .getByText(/^150\/150 章 · /)
    .waitFor();
  expect(await misspeltChapters(other)).toBe(0);
});

test("a name is replaced to the end after the page died half-way", async () => {
  const page = await shelf.openWithKey();
  await importManuscript(page, 1);
  await extractEntities(page);
  await studioOf(page)
    .getByRole("button", { name: `一键替换为「${NAME}」` })
    .click();
  await stickAfter(page, 50);
  await press(page, "全部替换");
  await expect.poll(() => misspeltChapters(page)).toBeLessThan(CHAPTERS);
  await page.close();

  const next = await page.context().newPage();
  await next.goto(page.url());
  await studioOf(next)
    .getByRole("button", { name: `一键替换为「${NAME}」` })
    .first()
    .click();
  expect(await misspeltChapters(next)).toBeGreaterThan(0);
  await press(next, "全部替换");
  await notice(next, /^已把第/);
  expect(await misspeltChapters(next)).toBe(0);
});
