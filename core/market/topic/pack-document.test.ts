import { expect, test } from "vitest";
import { parseMaterialHeader } from "../../../src/platform/book/materials.ts";
import {
  BIBLE_REPLY,
  OPENING_REPLY,
  PACK_REDTEAM_REPLY,
  PACK_REVISION_REPLY,
  READER_REPLY,
  WORLD_REPLY,
} from "../../../testing/reply-samples/topic-replies.ts";
import { sampleEngine } from "../../../testing/sample-engine.ts";
import { premiseTemplate } from "../../project/bible/premise.ts";
import { extractDevPackSections, readTopicReason } from "../development-pack.ts";
import { extractDevPackPromises } from "../payoff/promises.ts";
import { EMPTY_STORY_ENGINE } from "../story-engine.ts";
import { parseCharacterBible } from "./character-bible.ts";
import { parseOpeningPlan, parseReaderSimulation } from "./opening-test.ts";
import { renderDevelopmentPack } from "./pack-document.ts";
import { parsePackRedTeam, parsePackRevision } from "./pack-review.ts";
import { parseWorldStructure } from "./world-structure.ts";

const DATE = "2026-03-01";

test("the whole pack", () => {
  const text = renderDevelopmentPack({
    title: " 夜行方 ",
    date: DATE,
    references: ["《长夜》", " 灯下 ", ""],
    engine: sampleEngine(),
    premiseText: premiseTemplate({ genre: "古代悬疑", audience: "爱看案子的人", tone: "冷", pov: "限知" }),
    bible: parseCharacterBible(BIBLE_REPLY),
    world: parseWorldStructure(WORLD_REPLY),
    opening: { plan: parseOpeningPlan(OPENING_REPLY), reader: parseReaderSimulation(READER_REPLY) },
    devReview: parsePackRedTeam(PACK_REDTEAM_REPLY),
    devRevision: parsePackRevision(PACK_REVISION_REPLY),
    inspirations: "## 拆书借鉴\n- 〔单书假设〕倒着讲",
  });
  expect(text).toMatchInlineSnapshot(`
    "# 选题开发：《夜行方》

    > 2026-03-01 · 参考：《长夜》《灯下》 · 模式：质量优先

    ## 1. 市场定位
    - 频道 / 平台 / 赛道：古代悬疑
    - 目标读者：爱看案子的人
    - 对标与差异：参考只借机制；差异化：每破一案，她自己的嫌疑就重一分
    - 能爆的原因（假设，待拆文验证）：每破一案，她自己的嫌疑就重一分
    - 读者承诺（一句话）：古代悬疑；每三章破一张方子，看她把医案读成口供
    - 市场风险（饱和/过时/平台偏好）：案子一多，人物跟不上

    ## 2. 故事引擎
    - 一句话故事（logline）：医女林青在父亲的尸格上认出自己的字迹，必须在秋决之前找出谁让她写下了假脉案。
    - 题材壳与读者承诺：古代悬疑；每三章破一张方子，看她把医案读成口供
    - 金手指 / 核心机制：能力：看一张方子，能想出开方的人当时在怕什么；形态：处境代价——看方子不费什么，麻烦的是被看穿的人；代价：无代价：太医院认得她的本事，一开口就有人要她闭嘴；边界：只看得懂亲笔写的方子，抄本看不出来；冲突用法：1验方翻案；2反写方子设局；3被人拿假方子骗
    - 主角内核：林青，医女；想替父亲翻案，怕翻到自己头上
    - 对手与升级：院判赵无极，靠旧案坐稳位子；升级：1封铺；2换走尸格；3让她亲手开毒方
    - 差异化变量：每破一案，她自己的嫌疑就重一分
    - 可持续性：1太医院旧案；2药商的账；3宫里的方子
    - 最大风险：案子一多，人物跟不上

    ### 2.1 人物圣经
    - 主角：林青（医女）；欲望：替父亲翻案；需求：学会信人；创伤：十二岁替人抄过一张假脉案；谎言：写字的人没有罪；弧光：从只信方子到肯替人作保，要赔上行医的名声；声音：句子短，爱报药名；关系：给赵无极抄过方子；欠沈掌柜一间铺
    - 对手：赵无极（太医院院判）；欲望：保住旧案；需求：承认自己怕；谎言：压住就是治好；主题对立：真相救不了人，位子才救得了；升级：封铺；换走尸格；让她亲手开毒方
    - 配角：沈掌柜；身份：药商；功能：给她账本；关系：债主；弧光：从算账到舍账
    - 配角：阿苦；身份：仵作学徒；功能：带出尸格；关系：怕她；弧光：敢上堂
    - 关系网：林青欠沈掌柜的铺；赵无极怕林青的字。
    - 声音笔记：冷、准、带药味；对话不说「没事」。

    ## 3. 主题与情绪
    - 主题问题：救人的手能不能作证；每章一次看穿，每卷一次自疑
    - 基调与视角：冷；限知

    ## 4. 世界规则
    - 规则：方子留底三年；代价/压力：烧底同谋逆；社会后果：药铺都是证人；钩子：底子被换；钩子：三年将满
    - 规则：医女不得上堂；代价/压力：作证要有保人；社会后果：话要借人说；钩子：谁肯保她

    ## 5. 结构处方
    - 故事形状：谜题
    - 卷级相位：蓄势、攀升、高潮
    - 黄金三章：第 1 章收信；第 2 章封铺；第 3 章验方
    - 承诺-兑现阶梯：三章一小案
    - 第一卷高潮/卷末钩子：尸格上是她的字

    ### 5.1 前 12 章节拍
    第 1 章：目标：拿到药引；冲突：守卫盘查；转折：守卫是旧识；章末钩子：药是假的
    第 2 章：目标：保住铺子；冲突：封条先到；转折：封条上是父亲的印；章末钩子：印是新刻的

    ## 6. 绿灯自检

    ### 6.1 开篇验证
    第 1 章：目标：拿到父亲的尸格；冲突：仵作不肯给；转折：尸格上有她的字；章末钩子：墨还没干；承诺：字迹会开口
    第 2 章：目标：找出谁用了她的字；冲突：铺子被封；转折：封铺的人来买药；章末钩子：他点的正是那张方子；承诺：对手就在眼前
    第 3 章：目标：验那张方子；冲突：只有一个时辰；转折：方子是真的，病是假的；章末钩子：病人姓林；承诺：三章破一案
    - 读者第 1 章为什么留下：想知道字是谁写的
    - 第 3 章兑现了什么承诺：破了第一张方子
    - 最大的风险：药名太多
    - 读者模拟：yes：想看她怎么自证

    ### 6.2 开发包红队
    - 结论：revise
    - 问题 1（blocker）：问题：第 4 到 9 章赵无极不在场；为什么：压力断了；怎么改：第 5 章让他来买药
    - 问题 2（minor）：问题：阿苦的功能跟沈掌柜重了；为什么：两个人都在递东西；怎么改：阿苦改成作伪证的人
    - 三个最可能写崩的点：案子雷同；父亲的罪拖太久；宫里那卷没有人物
    - 必须保留的：越查越像凶手

    ### 6.3 开发包修订（按红队）
    - 红队问题 1 → 第 5 章加了赵无极买药
    - 红队问题 2 → 不采纳：阿苦后面要上堂

    ## 7. 借鉴取舍
    > 下列借鉴只用于生成人物圣经与世界规则；与引擎冲突时以引擎为准。
    - 〔单书假设〕倒着讲
    "
  `);
});

test("a value of several lines stays one line, and the planning reads back what was written", () => {
  const bible = parseCharacterBible(
    "## 主角\n- 姓名/身份：林青，医女；欲望：查清死因\n## 关系网\n- 对手：怕白露知道真相\n- 林青欠他一条命。",
  );
  const world = parseWorldStructure(
    "## 结构处方\n- 黄金三章：\n  - 第 1 章：收信；\n  - 第 2 章：封铺\n## 前12章节拍\n第1章：目标拿到药引；冲突守卫盘查；章末钩子药是假的",
  );
  const text = renderDevelopmentPack({ title: "", date: DATE, engine: EMPTY_STORY_ENGINE, bible, world });
  expect(text).toContain("# 选题开发：《暂定名》\n\n> 2026-03-01 · 参考：无 · 模式：质量优先\n");
  expect(text).toContain("- 主角：林青（医女）；欲望：查清死因\n- 关系网：对手：怕白露知道真相；林青欠他一条命。\n");
  expect(text).toContain("- 黄金三章：第 1 章：收信；第 2 章：封铺\n");
  expect(text).toContain("\n第 1 章：目标：拿到药引；冲突：守卫盘查；章末钩子：药是假的\n");
  expect(extractDevPackSections(text).first12Beats).toEqual(world.first12Beats);
});

test("nothing in a reply makes the pack a tip for chapters", () => {
  const inspirations = "- 倒着讲\r触发词：他、她\r分类：技法";
  const engine = sampleEngine({ differentiation: "越查越像凶手\n触发词：他" });
  const text = renderDevelopmentPack({ title: "甲", date: DATE, engine, inspirations });
  expect(parseMaterialHeader(text)).toEqual({ category: "", triggers: [] });
  expect(readTopicReason(text)).toMatchObject({ text: "越查越像凶手；触发词：他", status: "pending" });
});

test("a value with semicolons and colons of its own comes into the pack whole, and out of it again", () => {
  const bible = parseCharacterBible(
    "## 主角\n- 姓名：林青\n- 弧光：先信方子；再信人；路上：丢了铺子\n- 声音：冷\n## 配角\n- 姓名：阿苦；身份：仵作；功能：带出尸格；师父：也帮忙；弧光：敢上堂",
  );
  const world = parseWorldStructure(
    "## 世界规则\n- 规则：方子留底；官府：另存一份；代价或压力：说破就折寿；师父也受罚；社会后果：人人自危；医馆——关门；钩子：底子被换；三年将满\n## 前 12 章节拍\n- 第 1 章《收信》：目标：进城；送信；冲突：守军；章末钩子：药是假的；信也是",
  );
  const pack = renderDevelopmentPack({ title: "夜行方", date: DATE, engine: sampleEngine(), bible, world });
  const clauses = ["先信方子；再信人；路上：丢了铺子", "带出尸格；师父：也帮忙", "方子留底；官府：另存一份"];
  for (const clause of [...clauses, "说破就折寿；师父也受罚", "人人自危；医馆——关门"]) expect(pack).toContain(clause);
  expect(extractDevPackSections(pack).first12Beats).toEqual(world.first12Beats);
  expect(world.first12Beats).toMatchObject([{ goal: "进城；送信", conflict: "守军", hook: "药是假的；信也是" }]);
  const arc = extractDevPackPromises(pack).find(({ label }) => label === "主角弧光");
  expect(arc?.text).toBe("主角 林青；弧光：先信方子；再信人；路上：丢了铺子");
});
