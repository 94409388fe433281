import { expect, test } from "vitest";
import { leastCpuTime } from "../../../testing/cpu-time.ts";
import { withKeptRest } from "./kept-rest.ts";

const FIELDS = "- 身份：船夫\n- 性格：话少，认死理\n- 目标：赎船";
const CARD = `${FIELDS}

### 外貌

瘦，左耳缺了一块。

### 过往

在水帮做过账房。`;
const LEDGERMAN = `${FIELDS}\n\n码头上人人叫他九爷。`;
const RULES = "1. **引灯**：看得见别人的灯。\n2. **续灯**：短寿三日。\n3. **换灯**：双方在场。\n4. **焚灯**：失明。";
const MONEY = "| 名 | 值 |\n|---|---|\n| 铜 | 一 |\n| 银 | 百 |\n| 油票 | 千 |";
const SEEDS = "1. 灯油（第1卷埋，第2卷收）\n2. 海图（第1卷埋，第3卷收）\n3. 当票（第2卷埋，第3卷收）";
const FOE = "裴衡说话慢，从不把话说满。\n他清掉了三个同僚。\n他怕黑，书房通宵点灯。";

test.each([
  ["all fields, and no sub-heading", "他改行", CARD, FIELDS.replace("船夫", "更夫"), CARD.replace("船夫", "更夫")],
  [
    "two fields of three",
    "换身份和目标",
    FIELDS,
    "- 身份：更夫\n- 目标：退休",
    FIELDS.replace("船夫", "更夫").replace("赎船", "退休"),
  ],
  ["what is too long", "外貌写短点", CARD, "### 外貌\n\n瘦。", CARD.replace("瘦，左耳缺了一块", "瘦")],
  [
    "a rule among its neighbours",
    "续灯改成五日",
    RULES,
    "1. **引灯**：看得见别人的灯。\n2. **续灯**：短寿五日。",
    RULES.replace("三", "五"),
  ],
  ["a rule with another number", "焚灯改成折寿", RULES, "1. 焚灯：折寿。", RULES.replace("失明", "折寿")],
  ["one more rule", "加一条盗灯", RULES, "1. **盗灯**：点不过三夜。", `${RULES}\n5. **盗灯**：点不过三夜。`],
  ["a row below the titles", "银改成五十", MONEY, "| 名 | 值 |\n|---|---|\n| 银 | 五十 |", MONEY.replace("百", "五十")],
  [
    "one of several much alike",
    "海图第2卷就收",
    SEEDS,
    "2. 海图（第1卷埋，第2卷收）",
    SEEDS.replace("1卷埋，第3", "1卷埋，第2"),
  ],
  [
    "a field that nobody spoke of",
    "性格改成话痨",
    `${FIELDS}\n- 弱点：怕火`,
    FIELDS.replace("话少，认死理", "话痨"),
    `${FIELDS.replace("话少，认死理", "话痨")}\n- 弱点：怕火`,
  ],
  ["a sentence on something else", "裴衡怕水", FOE, "他从不坐船。", `${FOE}\n他从不坐船。`],
])("a part leaves the rest: %s", (_, wish, old, reply, text) => expect(withKeptRest(old, reply, wish)).toBe(text));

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
    `${DOCTOR}\n他没有告诉任何人，只在楼顶喝酒。`,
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
  expect(withKeptRest(old, reply, "这里不要了")).toBe(text);
});

test.each([
  "一天五千（雨季照旧加价）。抽成的规矩不变——变的是收钱的人。",
  "她只带走了灯。其余的都没动。",
  "账本（原件保留在灯司）上只有一句话：“前面的都不改，最后一句删掉。”",
  "稿子被退过九次（批注：“开头保留，其余重写”），他一个字也没动。",
  "戏文年年改，只有最后一句不变。（观众等的就是那一句。）",
  "【时价】五千（其余属性不变）",
])("a story may speak of what stays: %s", (reply) => expect(withKeptRest(PRICE, reply, "重写")).toBe(reply));

test.each([
  ["fewer points, in new words", "精简到两行", CARD, "- 话少的船夫。\n- 攒钱赎船。"],
  ["what alone is to stay", "只留身份", CARD, "- 身份：船夫"],
  ["a card without its sub-headings", "下面两节删掉", CARD, FIELDS],
  ["a field that he has done with", "性格这块作废", FIELDS, FIELDS.replace(/\n- 性格.*/, "")],
  ["as many points as he wants", "改成两条", RULES, "1. **引灯**：看得见灯。\n2. **焚灯**：失明。"],
  [
    "a card with another paragraph",
    "写得狠一点",
    LEDGERMAN,
    `${FIELDS.replace("话少", "话毒")}\n\n欠债的到他门前先数指头。`,
  ],
  [
    "a list with another point",
    "写得狠一点",
    "- 不说谎\n- 不杀人\n- 初七烧灯",
    "- 不说谎\n- 初七烧灯\n- 只收活人的指头",
  ],
  ["another telling", "换个写法", FOE, "裴衡怕黑。\n三个同僚是他清掉的。\n话他从不说满。"],
])("a whole text is all there is: %s", (_, wish, old, reply) => expect(withKeptRest(old, reply, wish)).toBe(reply));

const CREED = `${FIELDS}\n\n1. 从不说谎。\n2. 从不杀人。\n3. 每月初七烧一盏灯。`;
const TABLE =
  "| 项目 | 内容 |\n| --- | --- |\n| 身份 | 誊抄匠 |\n| 秘密 | 怕镜子 |\n\n她抄过的都记得。\n\nTODO：她怕什么？";
const REST = "\n\n（其余内容保持不变）";

test.each([
  [
    "a paragraph",
    "性格改成话痨，其他内容不要动",
    LEDGERMAN,
    FIELDS.replace("话少", "话多"),
    LEDGERMAN.replace("话少", "话多"),
  ],
  [
    "what stands below a table that loses a row",
    "秘密删掉",
    TABLE,
    TABLE.slice(0, TABLE.indexOf("\n| 秘密")),
    TABLE.replace("\n| 秘密 | 怕镜子 |", ""),
  ],
  [
    "all but the field that was to go",
    "目标去掉，性格改成话痨",
    LEDGERMAN,
    "- 身份：船夫\n- 性格：话痨",
    LEDGERMAN.replace("话少，认死理\n- 目标：赎船", "话痨"),
  ],
  [
    "all but the paragraph that was to go",
    "九爷那段不要",
    `${LEDGERMAN}\n\n### 外貌\n\n瘦。`,
    FIELDS,
    `${FIELDS}\n\n### 外貌\n\n瘦。`,
  ],
  [
    "all but the point with this number",
    "第2条删掉",
    CREED,
    CREED.replace("2. 从不杀人。\n3", "2"),
    CREED.replace("2. 从不杀人。\n3", "2"),
  ],
  [
    "the end of a volume",
    "第2卷开头改成借高利贷",
    `${VOLUME}\n\n卷末她烧了账本。`,
    VOLUME.replace("卖了三天寿命", "借了高利贷"),
    `${VOLUME.replace("卖了三天寿命", "借了高利贷")}\n\n卷末她烧了账本。`,
  ],
])("who says that the rest stays drops nothing else: %s", (_, wish, old, reply, text) => {
  expect(withKeptRest(old, reply + REST, wish)).toBe(text);
});

test("an instruction for one sentence takes no paragraph away", () => {
  const reply = "删去“贩子收七成。”，前一句保留。";
  expect(withKeptRest(PRICE, reply, "贩子那句去掉")).toBe(PRICE);
});

test("a paragraph that nobody spoke of stays, though the reply has all the fields", () => {
  expect(withKeptRest(LEDGERMAN, FIELDS.replace("船夫", "更夫"), "他改行")).toBe(LEDGERMAN.replace("船夫", "更夫"));
});

const NEW_CARD = "- 身份：更夫\n- 性格：温柔\n\n他记得每个人的生辰。";
test.each([
  ["the card", "重写他这个人", NEW_CARD, NEW_CARD],
  ["one field", "重写他的性格", "- 性格：温柔", CREED.replace("话少，认死理", "温柔")],
])("who has something written anew gets it as it comes, and the rest stays: %s", (_, wish, reply, text) => {
  expect(withKeptRest(CREED, reply, wish)).toBe(text);
});

const LIST = "- 身份：誊抄匠\n- 秘密：怕镜子\n\n她抄过的都记得。\n\nTODO：她怕什么？";
test.each([
  ["a list instead of it", "表格改成列表", TABLE, LIST, LIST],
  ["a field", "身份改成老板", TABLE, "- 身份：老板", TABLE.replace("誊抄匠", "老板")],
  ["one more field", "加上年龄", TABLE, "- 年龄：十九", TABLE.replace("怕镜子 |", "怕镜子 |\n| 年龄 | 十九 |")],
  [
    "a field for one of its cells",
    "油票改成五十",
    "| 名 | 值 | 用处 |\n|---|---|---|\n| 油票 | 100 灯钱 | 灯司 |",
    "- 油票：50 灯钱",
    "| 名 | 值 | 用处 |\n|---|---|---|\n| 油票 | 50 灯钱 | 灯司 |",
  ],
  ["a row for a list", "他改行", FIELDS, "| 身份 | 更夫 |", FIELDS.replace("船夫", "更夫")],
])("a table stays one, unless the author wants a list: %s", (_, wish, old, reply, text) => {
  expect(withKeptRest(old, reply, wish)).toBe(text);
});

test.each([
  ["the author calls it so", "第2条改成手上有人命", "2. 手上有一条人命。"],
  ["he does, and the reply has no number", "第二条改成手上有人命", "- 手上有一条人命。"],
  ["the point above it has kept its own", "他不该这么干净", "1. 从不说谎。\n2. 手上有一条人命。"],
])("a new text takes the place of the point with its number where %s", (_, wish, reply) => {
  expect(withKeptRest(CREED, reply, wish)).toBe(CREED.replace("从不杀人", "手上有一条人命"));
});

test("a label is set as the author sets his", () => {
  const reply = "**身份**：更夫\n- **性格：** 话少，认死理\n- **目标**：**赎**船";
  expect(withKeptRest(FIELDS, reply, "他改行")).toBe("身份：更夫\n- 性格： 话少，认死理\n- 目标：**赎**船");
});

test("thousands of lines in other words cost no noticeable time, nor does an endless one", async () => {
  const lines = (first: number) =>
    Array.from({ length: 3000 }, (_, line) =>
      Array.from({ length: 30 }, (_, at) =>
        String.fromCodePoint(0x4e00 + ((first + line * 31 + at * at * 7) % 997)),
      ).join(""),
    ).join("\n");
  expect(await leastCpuTime(() => withKeptRest(lines(1), lines(500)))).toBeLessThan(1000);
  expect(await leastCpuTime(() => withKeptRest(RULES, `1. ${"灯油".repeat(150_000)}`))).toBeLessThan(1000);
  const inOneLine = (first: number) => lines(first).replaceAll("\n", "。");
  expect(await leastCpuTime(() => withKeptRest(inOneLine(1), `${inOneLine(500)}（后半句不变）`))).toBeLessThan(2000);
});
