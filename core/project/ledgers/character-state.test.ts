import { expect, test } from "vitest";
import {
  applyStateChanges,
  type CharacterState,
  isDeath,
  isReturn,
  parseCharacterState,
  parseStateChanges,
  pickCharacterStateLines,
  serializeCharacterState,
  showsLife,
  updatesWithoutPerson,
} from "./character-state.ts";

function person(name: string, fields: Record<string, string> = {}): CharacterState {
  return { name, fields: Object.entries(fields).map(([label, value]) => ({ label, value })) };
}

const BEFORE = [person("张三", { 位置: "青云山", 伤势: "左臂骨折" }), person("李四", { 位置: "京城" })];

const changed = (states: CharacterState[], reply: string) =>
  applyStateChanges(serializeCharacterState(states), parseStateChanges(reply));

test("a chapter's change list updates, adds and removes people", () => {
  const reply = `## 更新：张三
- 位置：雁门关
- 伤势：

## 移除：「李四」
## 新增：王五
- 位置：雁门关`;
  expect(changed(BEFORE, reply)).toBe("# 人物当前状态\n\n## 张三\n- 位置：雁门关\n\n## 王五\n- 位置：雁门关\n");
  expect(changed([], "## 王五\n- 位置：雁门关")).toBe("# 人物当前状态\n\n## 王五\n- 位置：雁门关\n");
});

test.each([
  ["a heading without a verb adds", "## 赵六\n- 位置：京城", ["add 赵六"]],
  ["a heading with another word counts for nothing", "## 张三：主角\n- 位置：京城", []],
  ["without a field there is nothing to change", "## 更新：张三\n无", []],
  ["the first change of a person counts", "## 修改：张三\n- 甲：1\n## 退场：张 三", ["update 张三"]],
  ["but not against his death", "## 更新：张三\n- 甲：1\n## 移除：张三\n- 状态：死亡", ["remove 张三"]],
  [
    "a person's fields are nobody else's, though his heading is not like the first",
    "**## 更新：张三**\n- 位置：山\n### 新增：王五\n- 位置：城头\n**移除：李四**",
    ["update 张三", "add 王五", "remove 李四"],
  ],
  [
    "one heading as it should be is enough",
    "### 更新：沈青\n- 位置：山\n## 更新：韩七\n- 位置：城头",
    ["update 沈青", "update 韩七"],
  ],
  ["three hashes are no heading", "### 更新：张三\n- 甲：1", []],
])("change lists: %s", (_, reply, changes) => {
  expect(parseStateChanges(reply).map(({ op, name }) => `${op} ${name}`)).toEqual(changes);
});

test("neither bold labels nor a fence get into the file", () => {
  const reply = "```markdown\n## **更新：张三**\n- **位置**：雁门关\n```";
  expect(parseCharacterState(changed(BEFORE, reply))[0]).toEqual(person("张三", { 位置: "雁门关", 伤势: "左臂骨折" }));
});

test("two lines with one label are both kept, and what is told to be gone goes", () => {
  const reply = "## 更新：张三\n- 关系：和好\n- 关系：欠李四一条命\n- 伤势：（已删除）";
  const [zhang] = parseCharacterState(changed(BEFORE, reply));
  expect(zhang).toEqual(person("张三", { 位置: "青云山", 关系: "和好；欠李四一条命" }));
});

test("a value may go on over the next lines", () => {
  expect(parseStateChanges("## 更新：张三\n- 伤势：\n  左臂\n骨折")[0]?.fields).toEqual([
    { label: "伤势", value: "左臂\n骨折" },
  ]);
});

test.each([
  ["is cleared", "## 更新：林青\n- 伤势：", "- 携带：旧信\n"],
  ["gets another value", "## 更新：林青\n- 伤势：痊愈", "- 伤势：痊愈\n- 携带：旧信\n"],
  [
    "stands before a new one",
    "## 更新：林青\n- 位置：江中",
    "- 伤势：左臂\n仍在渗血\n\n还发着热\n- 携带：旧信\n- 位置：江中\n",
  ],
  ["goes with the person", "## 移除：林青", ""],
])("a field over several lines %s, and the author's quotation stays", (_, reply, fields) => {
  const person = "## 林青\n> 原型是外公\n";
  const text = `${person}- 伤势：左臂\n仍在渗血\n\n还发着热\n- 携带：旧信\n`;
  const left = applyStateChanges(text, parseStateChanges(reply));
  expect(left.replace(/\n\n(?=-|$)/, "\n")).toBe(person + fields);
});

test("of two fields with one label the first is cleared", () => {
  const text = "## 林青\n- 关系：乙，友\n- 关系：丙，仇\n";
  expect(applyStateChanges(text, parseStateChanges("## 更新：林青\n- 关系："))).toBe("## 林青\n- 关系：丙，仇\n");
});

test("a name is matched loosely only where one person can be meant", () => {
  const rename = (states: CharacterState[], name: string) =>
    parseCharacterState(changed(states, `## 更新：${name}\n- 位置：京城`))
      .filter(({ fields }) => fields.some(({ value }) => value === "京城"))
      .map((state) => state.name);
  expect(rename([person("张三", { 位置: "山" })], "《张三》")).toEqual(["张三"]);
  const namesakes = [person("张三", { 位置: "山" }), person("张 三", { 位置: "山" })];
  expect(rename(namesakes, "张三")).toEqual(["张三"]);
  expect(rename(namesakes, "张　三")).toEqual([]);
  expect(rename(namesakes, "__proto__")).toEqual([]);
});

test("who is there is known by his other names, and with what he is behind his name", () => {
  const entities = [
    { title: "张三", aliases: ["三哥", "大哥"] },
    { title: "李四", aliases: ["大哥"] },
  ];
  const names = ["三哥", "三哥（镖师）", "李四（掌柜）", "李四（少年）", "大哥"];
  const changes = names.map((name) => ({ op: "update" as const, name, fields: [{ label: "心情", value: name }] }));
  const moods = (change: (typeof changes)[number]) =>
    parseCharacterState(applyStateChanges(serializeCharacterState(BEFORE), [change], entities)).flatMap((state) =>
      state.fields.some(({ label }) => label === "心情") ? state.name : [],
    );
  expect(changes.map(moods)).toEqual([["张三"], ["张三"], ["李四"], [], []]);
  expect(updatesWithoutPerson(serializeCharacterState(BEFORE), changes, entities)).toEqual(["李四（少年）", "大哥"]);
});

test.each([
  ["an update without it", ["沈青（药铺当家）"], "更新：沈青", ["沈青（药铺当家） 渡口"]],
  ["he is told of as if he were new", ["沈青（药铺当家）"], "新增：沈青", ["沈青（药铺当家） 渡口"]],
  ["another one is another person", ["掌门（前任）"], "新增：掌门（现任）", ["掌门（前任） 山", "掌门（现任） 渡口"]],
  ["nobody knows which of two", ["掌门（前任）", "掌门（现任）"], "更新：掌门", ["掌门（前任） 山", "掌门（现任） 山"]],
  ["a stage of his life is no note", ["林青（前世）"], "更新：林青", ["林青（前世） 山"]],
  ["an update by another of his names", ["张三（镖师）"], "更新：掌门", ["张三（镖师） 渡口"]],
  [
    "whom the list of names calls so goes first",
    ["掌门（前任）", "张三"],
    "更新：掌门",
    ["掌门（前任） 山", "张三 渡口"],
  ],
])("a heading with a note behind the name: %s", (_, names, change, people) => {
  const before = serializeCharacterState(names.map((name) => person(name, { 位置: "山" })));
  const entities = [{ title: "张三", aliases: ["掌门"] }];
  const after = applyStateChanges(before, parseStateChanges(`## ${change}\n- 位置：渡口`), entities);
  expect(parseCharacterState(after).map(({ name, fields }) => `${name} ${fields[0]?.value}`)).toEqual(people);
});

test.each([
  ["存活（假死脱身）", true],
  ["仍活着，左臂有伤", true],
  ["实为假死", true],
  ["已复活", true],
  ["复活失败，魂飞魄散", false],
  ["生死不明", false],
  ["死亡", false],
])("who is %s has come back: %s", (status, isBack) => {
  expect(parseStateChanges(`## 更新：韩七\n- 状态：${status}`).map(isReturn)).toEqual([isBack]);
});

test.each([
  ["死亡（坠崖）", true],
  ["已死", true],
  ["战死于北关", true],
  ["死亡边缘", false],
  ["死亡倒计时六天", false],
  ["死亡（假死脱身）", false],
  ["重伤；战死", true],
])("who is %s is dead: %s", (status, isDead) => {
  expect(parseStateChanges(`## 更新：韩七\n- 状态：${status}`).map(isDeath)).toEqual([isDead]);
});

test("what became of somebody may stand behind his name, and the name of the dead may go on", () => {
  const read = (reply: string) =>
    parseStateChanges(reply).map((change) => [change.name, isDeath(change), isReturn(change)]);
  expect(
    read("## 移除：韩七（战死）\n## 更新：苏瑶（将军）\n- 位置：渡口\n## 新增：裴九（假死归来）\n- 位置：渡口"),
  ).toEqual([
    ["韩七", true, false],
    ["苏瑶（将军）", false, false],
    ["裴九", false, true],
  ]);
  expect(read("## 移除：韩七（假死）\n- 状态：死亡\n## 移除：苏瑶（战死，影子）\n- 状态：死亡")).toEqual([
    ["韩七", false, false],
    ["苏瑶（战死，影子）", true, false],
  ]);
  expect(read("## 移除：皇帝\n- 状态：死亡\n## 新增：皇帝\n- 身份：原太子")).toEqual([["皇帝", false, false]]);
});

test.each([
  ["新增：皇帝\n- 身份：原太子，新登基", true],
  ["新增：皇帝（新帝）\n- 位置：太和殿", true],
  ["更新：韩七\n- 状态：左臂有伤", true],
  ["更新：韩七\n- 状态：沉冤昭雪", false],
  ["新增：韩七\n- 身份：林舟的亡兄", false],
  ["新增：韩七\n- 位置：茶棚", false],
])("after his death, 「%s」 shows that somebody of that name lives: %s", (change, isAlive) => {
  expect(parseStateChanges(`## ${change}`).map(showsLife)).toEqual([isAlive]);
});

test("the file reads back as it was written, people without fields aside", () => {
  const states = [person("张三", { 位置: "青云山\n后山", 伤势: "" }), person("张三", { 备注: "化名" }), person("李四")];
  expect(parseCharacterState(serializeCharacterState(states))).toEqual(states.slice(0, 2));
});

test("a prompt gets the people it is about first, each on one line, as far as the budget goes", () => {
  const states = [
    ...BEFORE,
    person("王五", { 位置: "雁门关\n城楼", 心事: "思乡", 伤势: "" }),
    person("赵六", { 伤势: "" }),
  ];
  expect(pickCharacterStateLines(states, 1000, ["", "王五登楼"]).split("\n")).toEqual([
    "- 王五：位置 雁门关 城楼；心事 思乡",
    "- 张三：位置 青云山；伤势 左臂骨折",
    "- 李四：位置 京城",
  ]);
  expect(pickCharacterStateLines(states, 10, ["王五登楼"])).toBe("- 李四：位置 京城");
  expect(pickCharacterStateLines(states, 0)).toBe("");
  const crowd = Array.from({ length: 60 }, (_, n) => person(`路人${n}`, { 位置: "城里" }));
  const lines = pickCharacterStateLines([...crowd, person("沈青（药铺当家）", { 位置: "药铺" })], 100, ["沈青上船。"]);
  expect(lines).toMatch(/^- 沈青（药铺当家）：位置 药铺\n/);
  const planFirst = pickCharacterStateLines(states, 1000, ["王五登楼", "张三、李四送他到楼下"]);
  expect(planFirst.match(/(?<=- )../g)).toEqual(["王五", "张三", "李四"]);
});

test("who comes back with a note behind his name is the one who was dead", () => {
  const state = "# 人物当前状态\n\n## 裴九\n- 状态：死亡\n";
  const notes = "## 新增：裴九（假死归来）\n- 状态：存活\n- 位置：渡口";
  expect(applyStateChanges(state, parseStateChanges(notes))).toBe(
    "# 人物当前状态\n\n## 裴九\n- 状态：存活\n- 位置：渡口\n",
  );
});

test("a value that a chapter's notes call unchanged stays as it was", () => {
  const state =
    "# 人物当前状态\n\n## 林舟\n- 位置：城里\n- 伤势：左臂\n- 关系：疏远\n- 佩剑：在鞘\n- 心情：平静\n\n## 沈青\n- 位置：渡口\n";
  const notes =
    "## 更新：林舟\n- 位置：墙外\n- 伤势：不变\n- 关系：不变，但更警惕\n- 佩剑：不见了\n- 心情：与之前不同\n\n## 更新：沈青\n- 位置：（同上一章）";
  expect(applyStateChanges(state, parseStateChanges(notes))).toBe(
    state
      .replace("城里", "墙外")
      .replace("疏远", "不变，但更警惕")
      .replace("在鞘", "不见了")
      .replace("平静", "与之前不同"),
  );
});
