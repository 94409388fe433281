/** One press changes the whole book: what is right has to come through as it is, and the common slips are mended all the same. */
import { expect, onTestFinished, test, vi } from "vitest";
import { bookFiles, openTestBook } from "../../../testing/written-book.ts";
import { fixProofreadBook } from "./fix-chapters.ts";
import { applyTypeset, planTypeset } from "./typeset-book.ts";
import { DEFAULT_TYPESET_OPTIONS } from "./typeset-text.ts";

/**
 * The characters of a common slip stand here by right, mostly because they belong to two
 * neighbouring words. In 以经义取士 the word is 经义, so turning 以经 into 已经 would spoil it. A rule that
 * is widened should be tried against these first. They stand apart from RIGHT because the test
 * without a dictionary uses them alone.
 */
const RIGHT_WORDS = [
  "朝廷以经义取士，已历百年。",
  "公司以经常迟到为由，把他辞退了。",
  "他的手掌已后发先至，按在了对方胸口。",
  "守军已后院起火，无力再战。",
  "这种买卖，还是少做为妙。",
  "平阳侯车上跳下一名侍卫。",
  "不过是个普通谍子，死了也没人在意。",
  "请按装箱单逐一核对。",
  "这种病菌并无耐药性。",
  "公司荣膺品牌价值榜首。",
  "他按装潢的价钱付了账。",
  "请按装货单清点，按装订线对折。",
  "他已后劲不足，阵线已后移三十里。",
  "她以经史传家，自负有以经天纬地之才。",
  "这种事，还是不做为好。",
  "永安侯车厢里点着灯，车旁无人。镇北侯车旁有八名骑士。",
  "这种涂料并无耐磨层。",
  "多重迭代的算法，重重迭迭的山。",
  "那幅射雕图旁边，是他素描摩托车的画。",
  "车迷团里数他年纪最大。",
  "地面塌陷井盖也不见了。",
  "崔氏以经学传家，是以经年不见，仍以经书为伴。",
  "汉儒以经解经，以经断狱。",
  "他以经三昧真火淬炼的飞剑迎敌，聊以经卷自娱，又以经查实的罪证上奏。",
  "他脚下一点，身子已后跃三丈；援兵未至，我军已后力不济。",
  "冠军侯车仗已过长街，宣平侯车至宫门，武安侯车骑三千。",
  "他身陷井中，大军已攻陷井陉。",
  "你肯去做为师便放心了。他一生只做为国为民的事，不做为虎作伥的勾当。我做为你好的事，也敢做为一方百姓请命的官。",
  "巡按装聋作哑，只按装在锦囊里的法子行事。",
  "他把玉简炼成了飞灰，避繁就简炼了三枚。",
  "那祟高约三丈，妖祟高踞神坛之上。",
  "他纵身飞渡假山，三年方渡假丹一关。",
  "骏马轻松驰过石桥，他登临摩崖石刻之下。",
  "他与北狄互通谍信，第三幅射鹿图里藏着名单。",
  "军中无耐寒的棉衣，将士无耐战之心。",
  "狂风自入场卷着黄沙，那年轻篾匠低头削竹。",
  "大捷告竣岭南平定，一如继往开来的先贤。",
  "芝兰球打得好，别再折磨菇凉了。",
];

/**
 * Adds marks, blanks and quotes that look like slips or leftover markup: the blanks to fill in
 * __年__月__日 are not emphasis, and the sign in 27" is no quotation mark.
 */
const RIGHT = [
  ...RIGHT_WORDS,
  "[屠龙刀](+15)掉在了地上。",
  "[经验值](350/1000) [火球术](Lv.3)",
  "签字日期：__年__月__日",
  "“It`s ok，I`m fine。”",
  "他发来(`・ω・´)，又发来(`・ω・´)。",
  "+ 50 经验，击杀野狼。",
  ">>12 楼上说得对。",
  "尾号**88和**66的两辆车都开走了。",
  "第一条 晚上十点之后不要出门。",
  "@许愿姐姐 您好，方便的话请回个电话。",
  "电报上写着：母病危 速归。",
  "电报上写着：“母病危 速归。”",
  "他在群里写道：“在忙 晚点说。”",
  "孩子们念着“人之初 性本善”，摇头晃脑。",
  "他说　你好",
  "三月五日 晴，有风。",
  '后来遇见一个老道士。"他停了停，又说："那老道士给了丹药。',
  '一台27"显示器，旁边是一台14"的笔记本。',
  "他停了停——北京—上海的列车要开了。",
  "周一—周五开门，三月—五月停业。",
  ">>> 正在接入神经网络。",
];

/**
 * Each pair is a slip and its mended form. Many are the counterparts of lines above: 以经 before a
 * verb is mended, and __要点__ does lose its underscores. A change to the rules has to satisfy both
 * lists.
 */
const MENDED = [
  ["雨以经停了。", "雨已经停了。"],
  ["他必竟是我师父。", "他毕竟是我师父。"],
  ["从此已后，再没有人提起那口井。", "从此以后，再没有人提起那口井。"],
  ["做为兄弟，他很无耐。", "作为兄弟，他很无奈。"],
  ["他在侯车室里坐了一夜。", "他在候车室里坐了一夜。"],
  ["他一脚踩进了陷井。", "他一脚踩进了陷阱。"],
  ["她以经学会了御剑，师父以经年过花甲。", "她已经学会了御剑，师父已经年过花甲。"],
  ["事情以经过去了，他以经十六岁，以经没有退路。", "事情已经过去了，他已经十六岁，已经没有退路。"],
  ["他的剑以经出鞘，敌军以经逼近城墙。", "他的剑已经出鞘，敌军已经逼近城墙。"],
  ["你做为师父该教他，小心陷井！", "你作为师父该教他，小心陷阱！"],
  ["今日已后恩断义绝，我已后会小心的。", "今日以后恩断义绝，我以后会小心的。"],
  ["做为父亲，他把剑做为嫁妆，在门上按装了机关。", "作为父亲，他把剑作为嫁妆，在门上安装了机关。"],
  ["机关陷井密布，他们在打兰球，文笔简炼。", "机关陷阱密布，他们在打篮球，文笔简练。"],
  ["去海边渡假，抱着祟高的敬意。", "去海边度假，抱着崇高的敬意。"],
  ["他看 到了灯塔。", "他看到了灯塔。"],
  ["他说：“你看 到了吗？”", "他说：“你看到了吗？”"],
  ["官府不做为，阵法重迭。", "官府不作为，阵法重叠。"],
  ["他今年十六岁—却杀过人。", "他今年十六岁——却杀过人。"],
  ["中 文", "中文"],
  ["他停了一下—然后笑了。", "他停了一下——然后笑了。"],
  ['他问："你是谁?""我是你哥。"', "他问：“你是谁？”“我是你哥。”"],
  ["他知道，**林晚**已经走了，这是__要点__。", "他知道，林晚已经走了，这是要点。"],
  ["![地图](images/01.png)和[说明](https://example.com/a)", "地图和说明"],
] as const;

/**
 * Numbering from 101 keeps clear of the book's own chapters, such as 002: the first line becomes
 * chapters/101-夜路.md.
 */
const pathOf = (at: number) => `chapters/${at + 101}-夜路.md`;

/** Each line is a chapter of its own. */
async function openLines(lines: readonly string[]) {
  const book = await openTestBook(bookFiles(Object.fromEntries(lines.map((line, at) => [pathOf(at), line]))));
  // A function, because the files must be read after the change and not when the book is opened.
  // The order is that of the lines, so a failing comparison points at the sentence.
  return { ...book, texts: () => lines.map((_, at) => book.read(pathOf(at))) };
}

async function fixed(lines: readonly string[]) {
  const { project, texts } = await openLines(lines);
  await fixProofreadBook(project);
  return texts();
}

/**
 * Takes the same way as a whole book does: first a plan from the default options, then its
 * application.
 */
async function typeset(lines: readonly string[]) {
  const { project, texts } = await openLines(lines);
  await applyTypeset(project, await planTypeset(project, DEFAULT_TYPESET_OPTIONS));
  return texts();
}

test("what is right stays", async () => {
  expect(await fixed(RIGHT)).toEqual(RIGHT);
  // Opens a second book, so typesetting starts from the raw lines and not from what the fixes
  // left.
  expect(await typeset(RIGHT)).toEqual(RIGHT);
});

test("common slips are mended", async () => {
  const mended = MENDED.map(([, text]) => text);
  expect(await fixed(MENDED.map(([slip]) => slip))).toEqual(mended);
  expect(await typeset(MENDED.map(([slip]) => slip))).toEqual(mended);
});

test("a device without a dictionary spoils no word either, and mends as much", async () => {
  // The new object inherits the rest of Intl and hides Segmenter alone; the real Intl isn't
  // touched.
  vi.stubGlobal("Intl", Object.create(Intl, { Segmenter: { value: undefined } }));
  // Modules loaded at the top may have taken up the segmenter already. After the reset, the import
  // below evaluates them again under the stub, so it has to come last.
  vi.resetModules();
  // Registered before the checks, so that Intl comes back even when one of them fails.
  onTestFinished(() => void vi.unstubAllGlobals());
  const { proofreadText } = await import("./proofread-text.ts");
  // Calls the text function directly, as the book helpers above still hold the modules loaded with
  // the real Intl.
  expect(RIGHT_WORDS.map((text) => proofreadText(text).fixed)).toEqual(RIGHT_WORDS);
  expect(MENDED.map(([slip]) => proofreadText(slip).fixed)).toEqual(MENDED.map(([, text]) => text));
});
