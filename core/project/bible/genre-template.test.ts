import { expect, test } from "vitest";
import { parseGenreTemplate, templateOpeningInspiration } from "./genre-template.ts";
import { worldTemplate } from "./new-book-documents.ts";
import { parsePremise, premiseTemplate } from "./premise.ts";

const TEMPLATE = `# 题材模板：
# 题材模板 : 都市悬疑
>
> 谎言与真相
> 第二句
## 创作要求
散
### 卖点（核心悬念）
谁在说谎
### 卖点（金手指）
### 备注
别写
### 基调

## 世界观
### 1983
旧城
### 城市

雾都
### 空
## 黄金三章
1. 第 1 章：尸体
2、 电话
  - 回声

# 别的名字
`;

test("a template fills premise, world and opening of a new book", () => {
  // The second as an editor on a desktop saves it.
  for (const text of [TEMPLATE, `\uFEFF${TEMPLATE.replaceAll("\n", "\r\n")}`]) {
    const template = parseGenreTemplate(text);
    if (!template) throw new Error("no template");
    expect(template).toMatchObject({
      name: "都市悬疑",
      blurb: "谎言与真相",
      premise: { hook: "谁在说谎" },
      premiseTitles: { hook: "卖点（核心悬念）" },
      openingBeats: ["第 1 章：尸体", "电话", "回声", "# 别的名字"],
    });
    const premise = premiseTemplate(template.premise, template.premiseTitles);
    expect(premise).toContain("## 卖点（核心悬念）\n\n谁在说谎\n");
    expect(premise).not.toContain("备注");
    expect(parsePremise(premise).hook).toBe("谁在说谎");
    expect(worldTemplate(template.world)).toBe("# 世界观设定\n\n## 1983\n\n旧城\n\n## 城市\n\n雾都\n");
  }
});

test("a file without a name before its first section is no template", () => {
  expect(parseGenreTemplate("## 创作要求\n# 名字")).toBeNull();
});

test("the opening becomes the first volume's inspiration", () => {
  expect(templateOpeningInspiration({ name: "都市悬疑", openingBeats: ["第 1 章：尸体"] })).toBe(
    "参考题材模板《都市悬疑》的黄金三章结构：\n- 第 1 章：尸体",
  );
  expect(templateOpeningInspiration({ name: "空", openingBeats: [] })).toBe("参考题材模板《空》的黄金三章结构：");
});
