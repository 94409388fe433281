/**
 * A long serial as its author would have it after years: 2,000 chapters, 6 million characters, with outline, ledgers,
 * materials and, on demand, kept versions. The same seed gives the same book, to the letter.
 */
import type { KnowledgeLedger, KnowledgeNote, KnowledgeRecord } from "../core/project/knowledge/ledger.ts";
import { randomFrom } from "./random.ts";

export interface LongBookOptions {
  chapters: number;
  /** Characters in a chapter, roughly. */
  chapterLength: number;
  /** Kept versions of every chapter. */
  versions: number;
  /** Characters of a version at most, for who needs only their number. */
  versionLength: number;
  seed: number;
}

/** A file of the book; the path begins at the book's own folder. */
interface BookFile {
  path: string;
  text: string;
}

const DEFAULTS: LongBookOptions = {
  chapters: 2000,
  chapterLength: 3000,
  versions: 0,
  versionLength: Number.POSITIVE_INFINITY,
  seed: 1,
};
const CHAPTERS_PER_VOLUME = 100;
const PEOPLE = 300;
/**
 * A fixed instant instead of the clock, so that the times in novel.json and in the names of kept
 * versions are the same on each run.
 */
const FIRST_DRAFT_AT = Date.UTC(2024, 0, 1);
const DAY_MS = 86_400_000;

const SURNAMES = [..."林苏沈顾陆江周许秦宋谢裴温叶楚萧容季白程"];
const GIVEN = [..."青瑶舟砚行之宁远昭晚秋寒山河清越微澜怀瑾知意长安景明"];
const PLACES = ["雁门关", "听雨楼", "落霞渡", "旧王城", "青石巷", "北境大营", "寒潭", "藏书阁", "渡口", "山门"];
const THINGS = ["玉佩", "密信", "断剑", "铜钥匙", "账册", "半枚虎符", "旧地图", "药方", "灯笼", "令牌"];
const TITLE_HEADS = ["雨夜", "旧城", "长街", "孤灯", "寒江", "边关", "深巷", "晨钟", "暮鼓", "空山"];
const TITLE_TAILS = ["来客", "惊变", "追兵", "故人", "密谈", "对峙", "脱身", "布局", "反击", "归途"];
const SENTENCES = [
  "{a}在{p}等到天色发白，也没有等来{b}。",
  "“你把{t}交出来，我放你走。”{a}说。",
  "{b}没有回头，只把{t}往袖子里收了收。",
  "风从{p}的方向吹过来，带着一股铁锈味。",
  "{a}想起三年前的那个晚上，{b}也是这样站在门口。",
  "“这件事，{b}知道多少？”",
  "他数了数脚步声，一共七个人，最轻的那个停在了窗下。",
  "{t}就压在桌角，谁都看得见，谁都没有伸手。",
  "雨停的时候，{p}的门开了一条缝。",
  "{a}笑了笑，把茶推到{b}面前：“凉了，就不好喝了。”",
  "城里的消息传得比马快，不到半天，{p}就空了。",
  "“走。”{b}压低声音，“再不走，就走不了了。”",
  "{a}今年二十七岁，在{p}已经住了九年。",
];

const ID_LETTERS = "abcdefghijklmnopqrstuvwxyz0123456789";

/** Chapter ids are eight characters; counting in base 36 keeps them apart. */
export function longBookChapterId(index: number): string {
  // Takes the base 36 digits from the lowest up and puts each in front; the digit 0 is "a". Index
  // 37 is 1 * 36 + 1 and gives "caaaaabb". Seven digits are enough for 36^7 chapters, and beyond
  // that ids would repeat.
  let rest = index;
  let id = "";
  for (let place = 0; place < 7; place++) {
    id = ID_LETTERS[rest % 36] + id;
    rest = Math.floor(rest / 36);
  }
  return `c${id}`;
}

function personName(index: number): string {
  // The surname follows index % 20 and the first given character index / 20, so names cannot
  // coincide below 20 * 26 = 520, and the 300 people stay apart. Index 45: surname 5 is 江, rest 2
  // gives 舟, and (14 + 45) % 26 = 7 gives 远.
  const surname = SURNAMES[index % SURNAMES.length];
  const rest = Math.floor(index / SURNAMES.length);
  const first = GIVEN[rest % GIVEN.length];
  const second = GIVEN[(rest * 7 + index) % GIVEN.length];
  return `${surname}${first}${second}`;
}

export function longBookChapterTitle(index: number): string {
  // The head changes with each chapter and the tail with every tenth: chapter 12 takes head 2 and
  // tail 1, 长街惊变. Titles repeat after 100 chapters, so it is the number in a chapter's file name
  // that keeps its path unique.
  const head = TITLE_HEADS[index % TITLE_HEADS.length];
  const tail = TITLE_TAILS[Math.floor(index / TITLE_HEADS.length) % TITLE_TAILS.length];
  return `${head}${tail}`;
}

/** Chapter 2n plants clue n, chapter 4n pays it off. */
function clueTitle(clue: number): string {
  return `${THINGS[clue % THINGS.length]}之${clue}`;
}

/**
 * Pads but does not cut: 7 becomes 007, while 2000 keeps four digits. From 1000 on, file names
 * sorted as text are therefore no longer in chapter order.
 */
const threeDigits = (value: number) => String(value).padStart(3, "0");

/** All files of the book, one after another, so that nobody has to hold 6 million characters at once. */
export function* longBookFiles(options: Partial<LongBookOptions> = {}): Generator<BookFile> {
  const { chapters, chapterLength, versions, versionLength, seed } = { ...DEFAULTS, ...options };
  // All random choices of one run come from this one stream, in the order in which the code asks
  // for them. An added, dropped or moved draw changes everything generated after it. Kept versions
  // draw nothing, so their number leaves the chapters as they are.
  const random = randomFrom(seed);
  // Relies on random(n) giving a whole number from 0 to n - 1.
  const pick = <T>(list: readonly T[]): T => list[random(list.length)] as T;
  const person = () => personName(random(PEOPLE));
  // {p} becomes a place, {t} a thing and every other letter a person. Each placeholder is a draw
  // of its own, so {a} and {b} can turn out to be the same person.
  const fill = (sentence: string) =>
    sentence.replace(/\{(.)\}/g, (_, kind) => (kind === "p" ? pick(PLACES) : kind === "t" ? pick(THINGS) : person()));

  const prose = (length: number): string => {
    const paragraphs: string[] = [];
    // Adds whole paragraphs of two to five sentences until the length is reached, so the text
    // overshoots by less than one paragraph. The blank lines between paragraphs are not counted. A
    // length of 0 gives an empty text.
    for (let written = 0; written < length; ) {
      let paragraph = "";
      for (let count = 2 + random(4); count > 0; count--) paragraph += fill(pick(SENTENCES));
      paragraphs.push(paragraph);
      written += paragraph.length;
    }
    return paragraphs.join("\n\n");
  };

  // The word count is the one asked for, not a measured one: this file goes out before any chapter
  // has been generated.
  const shelf = {
    words: chapters * chapterLength,
    written: chapters,
    updatedAt: new Date(FIRST_DRAFT_AT).toISOString(),
  };
  yield { path: "novel.json", text: `${JSON.stringify({ title: "长河旧事", shelf }, null, 2)}\n` };
  yield {
    path: "premise.md",
    text: "# 设定\n\n## 一句话简介\n\n一个守灯人查清旧王城灭门案，把失散的人一个个找回来。\n",
  };
  yield { path: "synopsis.md", text: `# 故事主线\n\n## 主线梗概\n\n${prose(800)}\n` };
  yield { path: "world.md", text: `# 世界观设定\n\n## 时代背景\n\n${prose(1500)}\n\n## 主要势力\n\n${prose(1500)}\n` };

  const cast = ["# 人物设定", "", "## 人物总览", ""];
  const cards: string[] = [];
  const entities = ["# 实体词表", ""];
  const states = ["# 人物当前状态", ""];
  // One pass fills four files, so the same 300 names appear in all of them. The overview lines and
  // the cards are collected apart because the whole overview stands before the first card.
  for (let index = 0; index < PEOPLE; index++) {
    const name = personName(index);
    cast.push(`- ${name}：${fill("常在{p}出没，随身带着{t}")}`);
    // Paragraph breaks are taken out because the character trait has to stay on one list line.
    cards.push(`## ${name}`, "", `- 身份：${fill("{p}的旧人")}`, `- 性格：${prose(120).replaceAll("\n\n", "")}`, "");
    entities.push(
      `## ${name}`,
      "",
      "- 类型：人物",
      "- 别名：",
      "- 状态：存活",
      `- 首现章：${1 + random(chapters)}`,
      "",
    );
    states.push(`## ${name}`, `- 位置：${pick(PLACES)}`, `- 持有：${pick(THINGS)}`, "");
  }
  // Picked places repeat, and the running number from 000 to 199 keeps the headings distinct.
  for (let index = 0; index < 200; index++) {
    entities.push(`## ${pick(PLACES)}${threeDigits(index)}号`, "", "- 类型：地点", "- 首现章：1", "");
  }
  yield { path: "characters.md", text: [...cast, "", ...cards].join("\n") };
  yield { path: "entities.md", text: entities.join("\n") };
  yield { path: "state.md", text: states.join("\n") };

  const outline = ["# 长河旧事", ""];
  const recap = ["# 前情提要", ""];
  const foreshadowing = ["# 伏笔与悬念台账", ""];
  const timeline = ["# 故事内时间线", ""];
  const volumes = ["# 卷摘要", ""];
  const review = ["# 体检报告", ""];
  const knowledge: KnowledgeLedger["chapters"] = {};
  /** Each chapter keeps three people in the dark and enlightens one, sooner or later, who was. */
  const open: KnowledgeRecord[] = [];
  const nextNote = (): KnowledgeNote => {
    // The splice takes the secret out of the open ones, so it is revealed once at most, and as the
    // very record that was planted. Drawing before the push below means that no chapter reveals a
    // secret of its own. Three are added per chapter, so chapter 11 still finds 30 and chapter 12,
    // with 33, is the first to reveal one.
    const known = open.length > 30 ? open.splice(random(open.length), 1) : [];
    const unknown = Array.from({ length: 3 }, () => {
      const thing = pick(THINGS);
      // Most secrets have words of their own; a few are about things that everybody talks of.
      const keywords = random(10) ? [`${pick(PLACES)}的${thing}`, `${thing}的来历`] : [thing];
      return { person: person(), fact: keywords.join("、"), keywords };
    });
    open.push(...unknown);
    return { known, unknown };
  };
  for (let index = 1; index <= chapters; index++) {
    const title = longBookChapterTitle(index);
    // Chapters 1, 101, 201 and so on open a volume. The last volume may be short: with 250
    // chapters, the third one runs from 201 to 250.
    if (index % CHAPTERS_PER_VOLUME === 1) {
      const volume = Math.ceil(index / CHAPTERS_PER_VOLUME);
      const last = Math.min(chapters, index + CHAPTERS_PER_VOLUME - 1);
      outline.push(`## 第${volume}卷 ${pick(PLACES)}`, "", `卷走向：${fill("{a}与{b}在{p}决裂")}`, "");
      volumes.push(`## 第${volume}卷 ${pick(PLACES)}（第${index}~${last}章）`, "", prose(600), "");
    }
    // The cid is the one that stands at the top of the chapter's own file and in its section of
    // review.md; all three places have to agree.
    outline.push(`### 第${index}章 ${title} <!-- cid:${longBookChapterId(index)} -->`, "", "细度：细纲");
    outline.push(`- 目的：${fill("让{a}拿到{t}")}`, `- 钩子：悬念未解｜${fill("{b}为什么在{p}")}`, "", prose(200), "");
    if (index % 4 === 0) outline.push(`- 伏笔：收${clueTitle(index / 4)}`, "");
    recap.push(`## 第${index}章 ${title} ${"★".repeat(1 + random(3))}`, "", prose(150), "");
    if (index % 2 === 0) {
      const clue = index / 2;
      const kind = clue % 2 ? "伏笔" : "悬念";
      foreshadowing.push(`## ${kind}：${clueTitle(clue)}`, `- 状态：${clue % 3 ? "埋设" : "回收"}`);
      foreshadowing.push(`- 埋设章：${index}`, `- 最近提及：${index}`, `- 回收章：${clue % 3 ? "" : index}`);
      foreshadowing.push(`- 关联人物：${person()}`, `- 内容：${fill(pick(SENTENCES))}`, "");
    }
    for (let event = 0; event < 3; event++) {
      // Chapters advance two days but have three events, so the last event of one falls on the day
      // of the next one's first: chapter 5 has days 10, 11 and 12, and chapter 6 starts on 12.
      timeline.push(`## ${title}·${event + 1}`, `- 章：${index}`, `- 时间：故事日 ${index * 2 + event}`, "- 间隔：");
      timeline.push("- 季节：", `- 地点：${pick(PLACES)}`, `- 人物：${person()}、${person()}`);
      timeline.push(`- 事件：${fill(pick(SENTENCES))}`, "");
    }
    review.push(`## 第${index}章 ${title}`, `<!-- cid:${longBookChapterId(index)} -->`, "");
    for (const dimension of ["节奏", "对白"]) {
      review.push(`### ${dimension}可以再紧一些`, "- 类型：章节体检", `- 维度：${dimension}`, "- 严重度：轻微");
      review.push(`- 引文：${fill(pick(SENTENCES))}`, `- 问题：${prose(40)}`, `- 建议：${prose(40)}`, "");
    }
    knowledge[index] = nextNote();
  }
  yield { path: "outline.md", text: outline.join("\n") };
  yield { path: "recap.md", text: recap.join("\n") };
  yield { path: "foreshadowing.md", text: foreshadowing.join("\n") };
  yield { path: "timeline.md", text: timeline.join("\n") };
  yield { path: "volume-summaries.md", text: volumes.join("\n") };
  yield { path: "review.md", text: review.join("\n") };
  yield {
    path: ".novel/knowledge.json",
    text: JSON.stringify({ v: 1, chapters: knowledge } satisfies KnowledgeLedger),
  };
  for (let index = 1; index <= 40; index++) yield { path: `materials/资料${threeDigits(index)}.md`, text: prose(3000) };

  // Chapters get a loop of their own, at the end, so that each text is made when the consumer asks
  // for it and can be dropped before the next.
  for (let index = 1; index <= chapters; index++) {
    const id = longBookChapterId(index);
    const text = `<!-- cid:${id} -->\n${prose(chapterLength)}\n`;
    yield { path: `chapters/${threeDigits(index)}-${longBookChapterTitle(index)}.md`, text };
    for (let version = 0; version < versions; version++) {
      // One draft a day, each a little longer than the one before.
      const at = FIRST_DRAFT_AT + version * DAY_MS + index * 60_000;
      // A counter in hexadecimal, not a digest of the text: chapter 3, version 5 gives 305, which
      // is 131 after thirteen zeros.
      const hash = (index * 100 + version).toString(16).padStart(16, "0");
      // Drafts are beginnings of the final text and stay shorter than it. With 10 versions of
      // 3,000 characters, the first has 3000 * 20 / 30 = 2,000 and the last 3000 * 29 / 30 =
      // 2,900.
      const written = Math.ceil((text.length * (version + 20)) / (versions + 20));
      // The file name below carries the length after this cut, so name and content agree even when
      // versionLength shortens the draft.
      const draft = text.slice(0, Math.min(written, versionLength));
      yield { path: `.novel/chapter-history/${id}/${at}-${hash}-save-${draft.length}.md`, text: draft };
    }
  }
}
