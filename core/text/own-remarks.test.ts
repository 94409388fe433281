import { expect, test } from "vitest";
import { isOwnAside, isOwnOpening, isOwnRemark } from "./own-remarks.ts";

test.each([
  "以上为本次全部内容，如上。",
  "以上为需要改动的两个小节，其余小节保持不变。",
  "以上是修改后的世界观设定。",
  "以上内容已按您的要求整理。",
  "其余章节保持不变。",
  "（其余小节保持不变）",
  "（其余内容保持不变）",
  "（其他人物状态均无变化）",
  "*（未提及的设定均未改动）*",
  "（注：已按要求压缩到两千字。）",
  "注：本次只改了地理，其余小节维持原样。",
  "（注：以上内容已按你的要求整理，未改动其他设定。）",
  "（其他小节与原文一致，此处略）",
  "（以上仅列出有变化的条目，其余保持不变）",
  "（共四章，已按要求控制在 300 字以内）",
  "（已压缩至约 260 字，删去了重复的描写。）",
  "（说明：保留了盐灯这一伏笔。）",
  "以上台账依据主线整理，未添加额外条目。",
  "> 注：以上内容仅依据检索结果整理。",
  "以上评估仅供参考，祝签约顺利！",
  "全书共两卷，合计 16 章。",
  "以上设定围绕“族谱缺页”这一核心矛盾展开，如需调整请告诉我。",
  "注：人物设定里他还写着“十七岁”，建议一并改掉，免得前后对不上。",
])("the model speaks of its reply: %s", (line) => expect(isOwnRemark(line)).toBe(true));

test.each([
  "以上三卷秘籍早已失传。",
  "以上人物不得入城。",
  "以上是守城的规矩。",
  "以上为本次科举的全部考题。",
  "以上规矩依据祖训定下。",
  "以上人物都来自正北的雪原。",
  "（注：守城须按旧例要求三日一换）",
  "（注：施法只动一处，其余部分保持不变）",
  "（他把那段情节也删去了。）",
  "其余设定保持原作不变。",
  "其余人物都留在城里。",
  "其余卷宗原样封存。",
  "（其他部分略有不同）",
  "（注：旧设定集里的地图不准，行商建议改走水路）",
  "（本章完）",
  "信使已按你的要求把地图修改好。",
])("the author speaks of his book: %s", (line) => expect(isOwnRemark(line)).toBe(false));

test("a story's last line may sound alike, but stands in no brackets, or in those of a game", () => {
  expect(isOwnAside("其余条目不变。")).toBe(false);
  expect(isOwnAside("【已根据你的选择更换剧本】")).toBe(false);
  expect(isOwnAside("（其余段落未改动）")).toBe(true);
});

test.each([
  ["好的，接着上文继续：", true],
  ["好的，从第13章继续写。", true],
  ["**以下是后续内容：**", true],
  ["（接上文）", true],
  ["好的，我明天再来接你。", false],
  ["我继续写：", false],
  ["继续。", false],
  ["以下人物不得入城：", false],
  ["（完）", false],
])("%s opens a reply that goes on: %s", (line, isOpening) => expect(isOwnOpening(line)).toBe(isOpening));
