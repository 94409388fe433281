import { expect, test } from "vitest";
import { dedupeRosterBlocks } from "../../project/bible/fandom-roster.ts";
import { archivistReply } from "../fandom-request.ts";
import { applyCanonAudit, parseCanonAudit } from "./canon-audit.ts";
import {
  collectLatinWordLines,
  dropOwnCharacterSections,
  sanitizeListLines,
  sanitizeRosterLines,
  splitCanonDraftSections,
  stripCitationMarks,
  unreadEntryLines,
} from "./reply-cleaning.ts";

const roster = (...lines: string[]) =>
  sanitizeRosterLines(lines.join("\n"), { keepNotes: true, orphanSubfields: "drop" });

test.each([
  [
    "a long name is cut, and stands whole in the text",
    ["- **卫宫士郎**：正义的伙伴", "- 伊莉雅丝菲尔·冯·爱因兹贝伦：圣杯之女", "  - 绝不：绝不会伤害士郎"],
    ["- 卫宫士郎：正义的伙伴", "- 伊莉雅丝菲尔：伊莉雅丝菲尔·冯·爱因兹贝伦，圣杯之女", "- 绝不：绝不会伤害士郎"],
  ],
  [
    "doubts go to the end of the line, labels of aliases go",
    ["- 芬格尔（存疑）：师兄", "- 苏茜（存疑）：副会长（存疑）", "* 路明非（化名：李嘉图）：学生"],
    ["- 芬格尔：师兄（存疑）", "- 苏茜：副会长（存疑）", "- 路明非（李嘉图）：学生"],
  ],
  [
    "brackets go before a name is cut",
    ["- 欧阳锋（西毒，白驼山庄的主人）：宗师"],
    ["- 欧阳锋：欧阳锋（西毒，白驼山庄的主人），宗师"],
  ],
  [
    "what is said of somebody who was left out is said of nobody",
    [
      "- 说话：慢",
      "- 路明非：学生",
      "他还年轻。",
      "- **说话：** 烂话",
      "1. 楚子航：会长",
      "  - 说话：冷",
      "- 恺撒：",
      "- 关系：x",
    ],
    ["- 路明非：学生", "- 说话：烂话"],
  ],
  [
    "prose is nobody's name, and the model's doubt of itself stays",
    [
      "以下是名单：",
      "- 以上人物如有遗漏，请您随时指出：谢谢",
      "- 【注意】我对这部作品了解有限，名单可能不全",
      "- 说话：x",
    ],
    ["【注意】我对这部作品了解有限，名单可能不全"],
  ],
])("cleaning a roster: %s", (_, lines, clean) => expect(roster(...lines)).toEqual(clean));

test("people who share a title all stay, however the model counts them and cites its sources", () => {
  const reply = "1）诺顿（龙王）：青铜与火之王[2]\n2）芬里厄（龙王）：大地与山之王【3】";
  expect(dedupeRosterBlocks(roster(archivistReply(reply)))).toEqual([
    "- 诺顿（龙王）：青铜与火之王",
    "- 芬里厄（龙王）：大地与山之王",
  ]);
});

test("how somebody speaks, and what he never does, stays below him; all else is told in his line", () => {
  const reply = [
    "- **楚子航**",
    "  - 身份：狮心会会长",
    "  - 能力：君焰",
    "  - 说话：句子短",
    "  - 关系：",
    "    - 路明非：师弟",
    "    - 恺撒：对手",
    "  - **绝不**",
    "    - 复活死者",
    "- 诺诺：师姐",
    "### 3. 恺撒",
    "- **身份**：学生会主席",
  ];
  expect(dedupeRosterBlocks(roster(archivistReply(reply.join("\n"))))).toEqual([
    "- 楚子航：狮心会会长；能力：君焰\n- 说话：句子短\n- 关系：路明非：师弟；恺撒：对手\n- 绝不：复活死者",
    "- 诺诺：师姐",
    "- 恺撒：学生会主席",
  ]);
});

test.each([
  ["on the level of his name", "- 姓名：楚子航\n- 别名：会长\n- 身份：狮心会会长\n- 姓名：诺诺\n- 身份：师姐"],
  ["below it", "- 姓名：楚子航\n  - 别名：会长\n  - 身份：狮心会会长\n- 诺诺：师姐"],
  ["below it in bold", "- **楚子航**\n  - **别名**：会长\n  - **身份**：狮心会会长\n- **诺诺**：师姐"],
])("nobody loses his name whose other names stand before what he is, %s", (_, reply) => {
  expect(roster(archivistReply(reply))).toEqual(["- 楚子航：狮心会会长；别名：会长", "- 诺诺：师姐"]);
});

test("why an entry is corrected doesn't come into the archive", () => {
  const reply = "## 错误修正\n- 名单｜路明非：\n  - 学生\n- 事件｜自由一日：乱斗\n  - 理由：原文如此";
  expect(parseCanonAudit(archivistReply(reply)).fixes).toEqual([
    { kind: "roster", name: "路明非", line: "学生" },
    { kind: "events", name: "自由一日", line: "乱斗" },
  ]);
});

test("a review is read whose titles are labels in bold", () => {
  const reply = "**总体判断**：可靠\n\n**遗漏人物**：无\n\n**错误修正**：\n- 名单｜路明非：学生\n\n**误收条目**：无";
  expect(parseCanonAudit(archivistReply(reply))).toEqual({
    verdict: "可靠",
    missing: [],
    fixes: [{ kind: "roster", name: "路明非", line: "学生" }],
    removals: [],
  });
});

test.each([
  ["- 【名单】楚子航：会长", "- 名单｜楚子航：会长"],
  ["【名单】｜楚子航：会长", "名单｜楚子航：会长"],
  ["1. 【名单】楚子航：会长", "- 名单｜楚子航：会长"],
  ["- 名单｜路明非（化名：李嘉图）｜学生", "- 名单｜路明非（化名：李嘉图）：学生"],
  ["- 矛盾｜【名单】楚子航：会长", "- 矛盾｜名单｜楚子航｜会长"],
  ["- 相符｜【事件】自由一日", "- 相符｜事件｜自由一日"],
  ["- **矛盾** | 名单 | 楚子航 | 会长", "- 矛盾｜名单｜楚子航｜会长"],
])("a correction is brought into its form: %s", (line, plain) => {
  expect(archivistReply(`## 错误修正\n${line}`)).toBe(`## 错误修正\n${plain}`);
});

test("an entry that says what it is has its own name", () => {
  expect(archivistReply("- 【设定】言灵：咒\n- 设定：血统决定一切")).toBe("- 言灵：咒\n- 设定：血统决定一切");
});

test("a review of events alone needs no word for them", () => {
  const reply =
    "## 错误修正\n以下是修正：\n- 三峡屠龙：诺顿陨落\n- 【事件】自由一日：乱斗\n## 误收条目\n- 渡口夜战\n- 暂无";
  const { fixes, removals } = parseCanonAudit(archivistReply(reply), () => "events");
  expect(fixes.map(({ kind, name }) => `${kind} ${name}`)).toEqual(["events 三峡屠龙", "events 自由一日"]);
  expect(removals).toEqual([{ kind: "events", name: "渡口夜战" }]);
  expect(parseCanonAudit(archivistReply(reply)).removals).toEqual([]);
});

test("who took part in an event is told behind its name", () => {
  const reply = "## 错误修正\n1. 【事件】三峡屠龙\n   - 参与者：楚子航\n   - 结果：诺顿陨落";
  expect(parseCanonAudit(archivistReply(reply)).fixes).toEqual([
    { kind: "events", name: "三峡屠龙", line: "参与者：楚子航；结果：诺顿陨落" },
  ]);
});

test("an entry keeps its name, and a limit its word, above what is said of them", () => {
  const reply = "- **言灵**\n  - 内容：血统带来的力量\n\n## 原作红线\n**绝不**\n- 复活死者\n**必须**\n- 付出代价";
  expect(archivistReply(reply)).toBe("- 言灵：血统带来的力量\n\n## 原作红线\n- 绝不：复活死者\n- 必须：付出代价");
});

test("what stands below a missing person is about him", () => {
  const reply = "## 遗漏人物\n- 说话：x\n- 李嘉图：学生\n  - 说话：烂话\n  - 绝不：认输\n- 楚子航：会长\n  - 说话：冷";
  const audit = parseCanonAudit(archivistReply(reply));
  expect(audit.missing).toEqual(["- 李嘉图：学生\n- 说话：烂话\n- 绝不：认输", "- 楚子航：会长\n- 说话：冷"]);
  const { roster } = applyCanonAudit({ roster: "- 诺诺：师姐", settings: "", events: "" }, audit);
  expect(roster).toBe(["- 诺诺：师姐", ...audit.missing].join("\n"));
});

test("red lines need no colon", () => {
  const reply = "红线如下：\n- 绝不复活死者[2]\n* **必须**：言灵有代价\n1. 龙王不认输\n- 绝不：\n- 无";
  expect(sanitizeListLines(reply)).toEqual(["- 绝不复活死者", "- 必须：言灵有代价", "- 龙王不认输"]);
});

test("a list of red lines may begin with what must never be", () => {
  expect(sanitizeRosterLines("红线如下\n- 绝不：复活死者\n- 必须：言灵有代价")).toEqual([
    "- 绝不：复活死者",
    "- 必须：言灵有代价",
  ]);
});

test.each([
  ["路明非是学生'检索12", "路明非是学生"],
  ["路明非3a/是学生", "路明非是学生"],
  ["路明非是学生C3", "路明非是学生"],
  ["S 级混血种，第3/4卷登场", "S 级混血种，第3/4卷登场"],
])("citations: %s", (line, clean) => expect(stripCitationMarks(line)).toBe(clean));

test("a section of the book's own people goes with all below it; a heading that names the source's doesn't", () => {
  const kept = "## 原作人物名单（不含原创角色）\n- 路明非：学生\n";
  const own = "### 本书原创角色\n- 林舟：穿越者\n#### 配角\n- 阿七：x\n";
  const rest = "#### 原作反派\n- 赫尔佐格：博士\n## 其他\n- 诺诺：师姐";
  expect(dropOwnCharacterSections(kept + own + rest)).toBe(kept + rest);
});

test("settings, events and red lines are told apart by their headings, whatever stands in brackets", () => {
  const reply =
    "- 言灵：咒\n## 二、原作关键事件（按时间）\n- 自由一日：乱斗\n## 原作红线\n- 绝不：复活\n## 补充\n- 龙文：字";
  expect(splitCanonDraftSections(reply)).toEqual({
    settings: "- 言灵：咒\n- 龙文：字",
    events: "- 自由一日：乱斗",
    redline: "- 绝不：复活",
  });
});

test("English words are named, but for those of the source's own title", () => {
  const text = "- 间桐樱：possessive 的 Fate 少女，very very shy cute girl\n- 远坂凛：S 级\nHello";
  expect(collectLatinWordLines(text, ["fate"])).toEqual([
    { line: "间桐樱：possessive 的 Fate 少女，very very shy cute girl", words: ["possessive", "very", "shy"] },
  ]);
});

const AUDIT = `## 总体判断
部分存疑：后两部了解不多

## 遗漏人物
- 李嘉图：学生
2. **楚子航**：会长

## 错误修正（3 处）
- 名单｜路明非：学生（而非教授）
- 设定｜言灵：血统带来的咒（存疑）
- 事件｜自由一日：学院乱斗C3
- 事件｜三峡屠龙：诺顿陨落
- 名单|诺诺：用错了竖线

## 误收条目
- 名单｜诺诺：别的作品
- 事件｜不存在的事`;

test("a review is applied: people keep their names and details, events are found without their brackets", () => {
  const audit = parseCanonAudit(AUDIT);
  expect(audit.verdict).toBe("部分存疑：后两部了解不多");
  const sections = {
    roster: "- 路明非（李嘉图）：教授\n- 说话：烂话\n- 诺诺：红发",
    settings: "- 言灵：魔法\n- 龙文：字",
    events: "- 自由一日（第一部）：考试",
  };
  expect(applyCanonAudit(sections, audit)).toEqual({
    roster: "- 路明非（李嘉图）：学生\n- 说话：烂话\n- 楚子航：会长",
    settings: "- 言灵：血统带来的咒（存疑）\n- 龙文：字",
    events: "- 自由一日（第一部）：学院乱斗\n- 三峡屠龙：诺顿陨落",
  });
});

test("a person is removed by his exact name where there is one, else in every form", () => {
  const remove = (roster: string) =>
    applyCanonAudit(
      { roster, settings: "", events: "" },
      { verdict: "", missing: [], fixes: [], removals: [{ kind: "roster", name: "明非" }] },
    ).roster;
  expect(remove("- 明非：甲\n- 路明非（学生）：乙")).toBe("- 路明非（学生）：乙");
  expect(remove("- 路明非：甲\n- 诺诺：乙")).toBe("- 诺诺：乙");
});

test("people stay whose names stand before a dash, and a sentence without a name is told as unread", () => {
  const reply = [
    "1. 沈白（药师）——话只说半句",
    "   - 说话：短——从不解释",
    "2. **阿芷**（徒弟）——怕火",
    "- 陆望——城主：面上和气",
    "- 老柯：药贩",
    "- 塔下的药只能夜里采，见光就废",
  ].join("\n");
  expect(roster(archivistReply(reply))).toEqual([
    "- 沈白（药师）：话只说半句",
    "- 说话：短——从不解释",
    "- 阿芷（徒弟）：怕火",
    "- 陆望：城主：面上和气",
    "- 老柯：药贩",
  ]);
  expect(unreadEntryLines(archivistReply(reply))).toEqual(["塔下的药只能夜里采，见光就废"]);
});

test("a review takes nobody out whom it keeps, and adds nobody of whom it says nothing", () => {
  const reply =
    "## 遗漏人物\n- 塔灵：无\n- 阿芷：徒弟（说明：怕火）\n## 错误修正\n- 事件｜塔祭：塔倒（理由：原文如此）\n## 误收条目\n- 名单｜老柯：不是误收";
  expect(parseCanonAudit(reply)).toEqual({
    verdict: "",
    missing: ["- 阿芷：徒弟（说明：怕火）"],
    fixes: [{ kind: "events", name: "塔祭", line: "塔倒" }],
    removals: [],
  });
});

test("an event keeps a name with a dash in it, and is corrected under that name", () => {
  const events = "- 第一部——入学：坐船\n- 第一部——下江：找门";
  expect(sanitizeRosterLines(archivistReply(events)).join("\n")).toBe(events);
  const audit = parseCanonAudit("## 错误修正\n- 事件｜第一部——下江：找青铜门");
  expect(applyCanonAudit({ roster: "", settings: "", events }, audit).events).toBe(
    "- 第一部——入学：坐船\n- 第一部——下江：找青铜门",
  );
});
