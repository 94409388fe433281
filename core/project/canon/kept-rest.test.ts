import { expect, test } from "vitest";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { newLedgerText, newSectionText } from "./kept-rest.ts";

/** He is asked, and answers 留着. */
const withRest = (old: string, reply: string) => newSectionText(old, reply, { keepsRest: () => true });

const FIELDS = "- 身份：船夫\n- 性格：话少，认死理\n- 目标：赎船";
const CARD = `${FIELDS}

### 外貌

瘦，左耳缺了一块。

### 过往

在水帮做过账房。`;
const LEDGERMAN = `${FIELDS}\n\n码头上人人叫他九爷。`;
const RULES = "1. **引灯**：看得见别人的灯。\n2. **续灯**：短寿三日。\n3. **换灯**：双方在场。\n4. **焚灯**：失明。";
const MONEY = "| 名 | 值 |\n|---|---|\n| 铜 | 一 |\n| 银 | 百 |\n| 油票 | 千 |\n| 命票 | 一条命 |";
const SEEDS = "1. 灯油（第1卷埋，第2卷收）\n2. 海图（第1卷埋，第3卷收）\n3. 当票（第2卷埋，第3卷收）";
const CREED = `${FIELDS}\n\n1. 从不说谎。\n2. 从不杀人。\n3. 每月初七烧一盏灯。`;
const FOE = "裴衡说话慢，从不把话说满。\n他清掉了三个同僚。\n他怕黑，书房通宵点灯。";

const CAMPS = "**灯司**\n收灯税。\n\n**灯会**\n没有总部。\n\n**霍家**\n守北境，欠饷十一年。";
const LAST = "卷末他把船烧了。";
const CARPENTER = `林舟修了三年船，谁也没有告诉。\n\n老周在雨里等他。\n\n${LAST}`;
const HABITS = "- 怕黑\n- 抽烟，一天两包\n- 左撇子";

test.each([
  ["all fields, and no sub-heading", CARD, FIELDS.replace("船夫", "更夫"), CARD.replace("船夫", "更夫")],
  ["two fields of three", FIELDS, "- 身份：更夫\n- 目标：退休", FIELDS.replace("船夫", "更夫").replace("赎船", "退休")],
  ["a shorter sub-section", CARD, "### 外貌\n\n瘦。", CARD.replace("瘦，左耳缺了一块", "瘦")],
  [
    "a rule among its neighbours",
    RULES,
    "1. **引灯**：看得见别人的灯。\n2. **续灯**：短寿五日。",
    RULES.replace("三", "五"),
  ],
  ["a rule with another number", RULES, "1. 焚灯：折寿。", RULES.replace("失明", "折寿")],
  ["one more rule", RULES, "1. **盗灯**：点不过三夜。", `${RULES}\n5. **盗灯**：点不过三夜。`],
  ["a row below the titles", MONEY, "| 名 | 值 |\n|---|---|\n| 银 | 五十 |", MONEY.replace("百", "五十")],
  ["one of several much alike", SEEDS, "2. 海图（第1卷埋，第2卷收）", SEEDS.replace("1卷埋，第3", "1卷埋，第2")],
  ["a sentence on something else", FOE, "他从不坐船。", `${FOE}\n他从不坐船。`],
  ["a point with its number", CREED, "2. 手上有一条人命。", CREED.replace("从不杀人", "手上有一条人命")],
  ["a field for a row", MONEY, "- 油票：五十", MONEY.replace("千", "五十")],
  [
    "all rows, and no titles",
    MONEY,
    "- 铜：二\n- 银：百\n- 油票：千\n- 命票：一条命\n（其余不变）",
    MONEY.replace("一", "二"),
  ],
  [
    "fields with a model's marks",
    FIELDS,
    "- 性格（修改）：话多\n- 害怕（新增）：镜子",
    `${FIELDS.replace("话少，认死理", "话多")}\n- 害怕：镜子`,
  ],
  ["two fields in one remark", FIELDS, "- 身份：更夫\n- 性格、目标：不变", FIELDS.replace("船夫", "更夫")],
  [
    "one more field above a table",
    `${FIELDS}

${MONEY}`,
    "- 害怕：镜子",
    `${FIELDS}
- 害怕：镜子

${MONEY}`,
  ],
  [
    "one more row above a list",
    `${MONEY}

${FIELDS}`,
    "| 金 | 万 |",
    `${MONEY}
| 金 | 万 |

${FIELDS}`,
  ],
  ["one more field for a table", MONEY, "- 金：万", `${MONEY}\n| 金 | 万 |`],
  ["a paragraph under its title", CAMPS, "**灯会**\n总部在酒窖里。", CAMPS.replace("没有总部", "总部在酒窖里")],
  [
    "paragraphs in their order",
    CARPENTER,
    `他是码头上的木匠。\n\n${LAST}`,
    CARPENTER.replace(LAST, `他是码头上的木匠。\n\n${LAST}`),
  ],
  ["one of several points", `### 性格\n\n${HABITS}`, "### 性格\n\n- 烟戒了", `### 性格\n\n${HABITS}\n- 烟戒了`],
  [
    "a sentence in other words",
    `### 灯司\n\n夜里巡街。\n\n${FIELDS}`,
    "### 灯司\n\n管着灯。",
    `### 灯司\n\n管着灯。\n\n${FIELDS}`,
  ],
  ["a row for a field", FIELDS, "| 身份 | 更夫 |", FIELDS.replace("船夫", "更夫")],
  [
    "all points of a part, one of them with a colon",
    `${FIELDS}\n\n### 通行\n\n- 凭色牌上下：甲红乙黄\n- 灰牌不许上楼`,
    "### 通行\n\n- 凭色牌上下：甲红乙黄\n- 入夜前谁都可以走",
    `${FIELDS}\n\n### 通行\n\n- 凭色牌上下：甲红乙黄\n- 入夜前谁都可以走`,
  ],
])("the rest of a text stays, and the part finds its place: %s", (_, old, reply, text) => {
  expect(withRest(old, reply)).toBe(text);
});

const PRICE = "一天换三千块，行情随雨季上涨。贩子收七成。";
const DOCTOR = "他手稳，话少，下了夜班在楼顶吃炒饭。他没有告诉任何人。\n\n他不信她的话。\n\n他怕没人接班。";
const VOLUME = "**【第2卷：夜市】**\n\n为了凑钱，她去夜市卖了三天寿命，发现账本上有老魏的名字。老魏早就还了债。";

test.each([
  ["a clause", PRICE, "一天换五千块。（行情和抽成的说法照旧）", PRICE.replace("三", "五")],
  ["a clause, with no brackets", PRICE, "一天换五千块。其余照旧。", PRICE.replace("三", "五")],
  ["one sentence more", PRICE, "（原有文字保留）初一停市。", `${PRICE}初一停市。`],
  [
    "a sentence between two",
    FOE.replaceAll("\n", ""),
    "（前文不变）他清掉了五个同僚。（后文不变）",
    FOE.replaceAll("\n", "").replace("三", "五"),
  ],
  ["a sentence that is quoted", PRICE, "一天换五千块，行情随雨季上涨。（“贩子收七成”保留）", PRICE.replace("三", "五")],
  [
    "what it passes over",
    "他六点起床，练一趟刀，七点出门。",
    "他五点起床，七点出门。（其余不变）",
    "他五点起床，练一趟刀，七点出门。",
  ],
  ["a value", FIELDS, "- 性格：话少，多疑（后半句不变）", FIELDS.replace("话少", "话少，多疑")],
  [
    "a paragraph cut short",
    DOCTOR,
    "他手稳，话少……（此段同前）\n\n他不信她的话。",
    DOCTOR.replace("\n\n他怕没人接班。", ""),
  ],
  [
    "a paragraph of several",
    DOCTOR,
    "他没有告诉任何人，只在楼顶喝酒。\n\n（另外两段不变）",
    `${DOCTOR}\n\n他没有告诉任何人，只在楼顶喝酒。`,
  ],
  [
    "a remark below the sentence",
    VOLUME,
    "**【第2卷：夜市】**\n\n为了凑钱，她在夜市借了高利贷，画押时看见账本上有老魏的名字。\n\n（老魏还债那句，接原文）",
    VOLUME.replace("去夜市卖了三天寿命，发现", "在夜市借了高利贷，画押时看见"),
  ],
  ["what is to go, and nothing else", PRICE, "删去“贩子收七成。”，前一句保留。", PRICE],
  ["points that are to go", RULES, `删除：\n${RULES.split("\n").slice(2).join("\n")}`, RULES],
])("what says that it leaves something out takes nothing away: %s", (_, old, reply, text) => {
  expect(withRest(old, reply)).toBe(text);
});

test.each([
  ["（第一段不变）\n\n她走了。\n\n（第三段不变）", DOCTOR.replace("他不信她的话", "她走了")],
  ["她走了。\n\n（后两段不变）", DOCTOR.replace(/^.*/, "她走了。")],
  ["（前两段不变）\n\n她走了。", DOCTOR.replace("他怕没人接班", "她走了")],
])("what is said to stay by its place leaves the other place to the new text: %j", (reply, text) => {
  expect(newSectionText(DOCTOR, reply)).toBe(text);
});

test("points that are named by their numbers stay, and lines of dots are none", () => {
  expect(newSectionText(RULES, "1. 看灯：夜里看灯。\n2-4. 不变")).toBe(RULES.replace(/^.*/, "1. 看灯：夜里看灯。"));
  expect(withRest(HABITS, "- 怕黑\n- ……\n- 右撇子")).toBe(`${HABITS}\n- 右撇子`);
});

test.each([
  "一天五千（雨季照旧加价）。抽成的规矩不变——变的是收钱的人。",
  "她只带走了灯。其余的都没动。",
  "账本（原件保留在灯司）上只有一句话：“前面的都不改，最后一句删掉。”",
  "稿子被退过九次（批注：“开头保留，其余重写”），他一个字也没动。",
  "戏文年年改，只有最后一句不变。（观众等的就是那一句。）",
  "【时价】五千（其余属性不变）",
])("a story may speak of what stays: %s", (reply) => expect(newSectionText(PRICE, reply)).toBe(reply));

test("only what the text has already can stay as it is", () => {
  const text = `${FIELDS}\n- 惩罚：同前`;
  expect(newSectionText(FIELDS, text)).toBe(text);
  const card = "### 弧光\n\n不变。\n\n### 外貌\n\n瘦。";
  expect(newSectionText("", `${card}\n\n（其余人物保持不变）`)).toBe(card);
  expect(newSectionText("", `${card}\n\n（灯荒时也不变）`)).toBe(`${card}\n\n（灯荒时也不变）`);
});

test.each([
  ["a point is gone, and the others are counted anew", RULES, RULES.replace(/\n2.*\n3/, "\n2").replace("4.", "3.")],
  ["a part is gone", CARD, CARD.slice(0, CARD.indexOf("\n\n### 过往")).replace("船夫", "更夫")],
  ["it stood between two copies", `${RULES}\n5. 灭灯：折寿。`, `${RULES.replace(/\n2.*/, "")}\n5. 灭灯：失聪。`],
  ["all is told in new prose", FOE, "三个同僚是他清掉的，话他从不说满。他在人前不提灯。"],
  ["a point is another one", "- 不说谎\n- 不杀人\n- 初七烧灯", "- 不说谎\n- 初七烧灯\n- 只收活人的指头"],
  ["a paragraph is another one", LEDGERMAN, `${FIELDS}\n\n欠债的到他门前先数指头。`],
  [
    "a part has other points",
    `${FIELDS}\n\n### 口头禅\n\n- 不必谢\n- 拿钱来`,
    `${FIELDS}\n\n### 口头禅\n\n- 天晴了\n- 走慢些`,
  ],
])("nobody is asked, and the new text stands as it was written, where %s", (_, old, reply) => {
  expect(withRest(old, reply)).toBe(reply);
});

test("all that a ledger holds stays, down to the last field", () => {
  const known = "# 时间线\n\n## 挂灯\n- 章：1\n- 地点：永巷\n- 事件：挂灯人来了\n- 备注：伏笔\n\n## 灭灯\n- 章：2";
  const reply = "# 时间线\n\n## 挂灯\n- 章：\n- 地点：灯楼\n- 事件：（不变）\n\n## 点灯\n- 章：3\n- 地点：";
  expect(newLedgerText(known, reply)).toBe(`${known.replace("永巷", "灯楼")}\n\n## 点灯\n- 章：3\n- 地点：`);
});

test("a label is set as the author sets his", () => {
  const reply = "**身份**：更夫\n- **性格：** 话少，认死理\n- **目标**：**赎**船";
  expect(newSectionText(FIELDS, reply)).toBe("身份：更夫\n- 性格： 话少，认死理\n- 目标：**赎**船");
});

test("thousands of lines in other words cost no noticeable time, nor does an endless one", async () => {
  const lines = (first: number) =>
    Array.from({ length: 3000 }, (_, line) =>
      Array.from({ length: 30 }, (_, at) =>
        String.fromCodePoint(0x4e00 + ((first + line * 31 + at * at * 7) % 997)),
      ).join(""),
    ).join("\n");
  expect(await leastCpuTime(() => withRest(lines(1), lines(500)))).toBeLessThan(1000);
  expect(await leastCpuTime(() => withRest(RULES, `1. ${"灯油".repeat(150_000)}`))).toBeLessThan(1000);
  const inOneLine = (first: number) => lines(first).replaceAll("\n", "。");
  expect(await leastCpuTime(() => withRest(inOneLine(1), `${inOneLine(500)}（后半句不变）`))).toBeLessThan(2000);
});
