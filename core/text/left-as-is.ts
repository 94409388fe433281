/**
 * Asked for changes alone, a model likes to name what has none as well: "- 伤势：不变", （其余内容同原文）, 第4章：略. Such words never take
 * a text's place: whoever puts a reply into what is there already knows them from here.
 *
 * A model says so in a few words, in ever new order, and in no others. One that isn't among them makes a text of its own of
 * it: 照旧住在城西, 未改变策略, 其余的人都没动. So what is missing here is mostly a single word.
 */
import { madeOfWords, wordList as words } from "./known-words.ts";

/** What the reply leaves out. */
const LEFT_OUT = words(`
  其余 其他 其它 别的 余 余下 剩余 剩下 后续 此前 此后 之后 前面 中间 后面 前文 后文 以上 以下 上述
  原 原有 现有 已有 旧有 未提及 没提到 未列出 未涉及 未修改 未改动 未变更`);
/** What a text consists of. */
const PARTS = words(`
  内容 设定 部分 条目 条 项 信息 资料 文字 文本 文档 文件 字段 段落 段 小节 节 细节 描述 描写 对话 正文 情节 剧情
  人物 角色 卡 性格 关系 目标 状态 背景 外貌 势力 世界观 主线 支线 故事 故事线 时间线 节点 基础
  名单 清单 名册 总览 条款 栏目 栏 写法 填写 走向 节奏 结尾 末尾 开头 设计 安排 句 句子 首句 末句 说法`);
const CHAPTERS = words(`
  章 章节 卷 卷块 大纲 梗概 标题 第 序号 号 位 位置 顺序 次序 依次 顺延 前移 后移 移至 移到 提前 推后 延后 挪 对调 互换 推进`);
/** What it is the same as. */
const SOURCES = words(`
  原文 原稿 原值 原版 原来 初始 初稿 前稿 旧版 旧值 上文 上一版 上一稿 上一章 上章 之前 先前 版本 开始前 结束时`);
const SAME = words(`
  不变 不动 依旧 依然 如故 一如既往 没变 没动 未变 照旧 照录 如旧 一致 相同 一样 原样 原状 现状 同 同上 如上 如前 按原 照原 依原 为准
  略 从略 略去 省略 沿用 维持 保持 延续 不受影响 未提及 未涉及 见 详见 参见 参照 参考 正文已定 接原文 中略`);
const NOT = words("无 未 尚未 没 没有 未有 尚无 不 无须 无需");
const CHANGED = words("动 改 改动 修改 改变 变 变化 变动 变更 更新 调整 新增 不同");
const BETWEEN = words("作 做 新 需 需要 用 发生 任何 明显 显著 实质性");
/** Somebody's memory may be 保留, too. */
const KEPT = "保留";
/** 为节省篇幅，此处不再重复列出 */
const EXCUSES = words(`
  为 为了 节省 避免 篇幅 有限 限制 所限 因 由于 故 此处 这里 不再 一一 另行 重复 列出 贴出 输出 赘述 展开 说明
  请 没有 涉及 提及 提到 影响 所述 所示 写成 写好 写完 已写 已定`);
/** 原内容保留，仅补充： */
const ADDITIONS = words("补充 追加 增加 添加 如下 几点 几条 仅 只 并 给出");
const LINKS = words(`
  的 了 个 是 与 和 跟 及 按 按照 照 依 以 由 从 在 到 至 起 前 后 半 即可 就 也 仍 仍然 还 还是 均 都 皆 全 全部 一律 完全 基本
  各 所有 几 你 您 已 已经 暂 暂时 目前 本 本次 该 此 这 两 一 二 三 四 五 六 七 八 九 十 百 零 注 备注`);

const KNOWN = [
  LEFT_OUT,
  PARTS,
  CHAPTERS,
  SOURCES,
  SAME,
  NOT,
  CHANGED,
  BETWEEN,
  [KEPT],
  EXCUSES,
  ADDITIONS,
  LINKS,
].flat();
/** 与原作一致 speaks of the work that a fan fiction is about, 原作人物名单 of what the book notes on it. */
const SOURCE_WORK_RE = /原作(?!人物名单|关键|红线|档案)/;
const isMadeOf = (list: readonly string[]) => {
  const isMade = madeOfWords(list);
  return (text: string) => !SOURCE_WORK_RE.test(text) && isMade(text);
};
const isMadeOfKnownWords = isMadeOf(KNOWN);
const MAX_LENGTH = 60;

const oneOf = (list: readonly string[]) => `(?:${list.join("|")})`;
const LEFT_OUT_RE = new RegExp(oneOf(LEFT_OUT));
/** 不见了, 不再沿用 and 改变现状 say the opposite. */
const DENIED = "(?<!不|没|未|不再|改变|改变了)";
const STAYS_RE = new RegExp(`${DENIED}${oneOf(SAME)}|${oneOf(NOT)}.{0,8}${oneOf(CHANGED)}`);
const KEPT_RE = new RegExp(`${DENIED}${KEPT}`);
/** 除上述修改外, 移到「喜酒」之前 */
const EXCEPT_RE = /除.{1,20}外|「[^」]{1,20}」(?=一?章?之?[前后])/;
/** "- 伤势：—", "- 伤势：..." */
const DASH_RE = /^\s*(?:[—–-]{1,2}|[….]{2,6})\s*$/;
const SPOKEN_RE = /^[\s>*-]*[“「『]/;
const IN_BRACKETS_RE = /^[\s>*…—.-]*[（(【[]/;

/** 其余各章（涨水、三根指头） names them. */
const NAMED_RE = /^([\s>*（(]*(?:其余|其他|其它)[^（()）。，]{0,8})[（(][^（()）]{1,40}[）)]/;

/** For a value, or for all that stands below a heading. */
export function isLeftAsIs(said: string): boolean {
  const text = said.replace(NAMED_RE, "$1");
  if (text.length > MAX_LENGTH || SPOKEN_RE.test(text)) return false;
  if (DASH_RE.test(text)) return true;
  const saysSo = STAYS_RE.test(text) || (KEPT_RE.test(text) && LEFT_OUT_RE.test(text));
  return saysSo && isMadeOfKnownWords(text.replace(EXCEPT_RE, ""));
}

/** 渡口（不变） is 渡口, in a heading as well as in a value. */
export function withoutLeftNote(text: string): string {
  const [, written = "", note = ""] = /^(.*\S)\s?[（(]([^（()）]{1,30})[）)]\s*$/s.exec(text) ?? [];
  return isLeftAsIs(note) ? written : text;
}

/** For a line that stands for others: 其他章同原文 */
export function areOthersLeftAsIs(line: string): boolean {
  return LEFT_OUT_RE.test(line) && isLeftAsIs(line);
}

/** For a line that stands for the rest of the text around it: （其余内容保持不变）, （此处从略） */
export function isRestLeftAsIs(line: string): boolean {
  return (LEFT_OUT_RE.test(line) || IN_BRACKETS_RE.test(line)) && !line.includes("章") && isLeftAsIs(line);
}

/** For a reply that was to be a text, and may say why it is none: 经检查无矛盾，维持原文。 */
export function isExplainedAsLeft(said: string): boolean {
  if (isLeftAsIs(said)) return true;
  // 他改叫守夜人（其余照旧，未作改动） has a text above the words.
  const isOneSentence = said.length <= MAX_LENGTH && !/\n|\S[（(]/.test(said);
  const [last = ""] = said.split(/[，,；;]/).slice(-1);
  return isOneSentence && !/^其[余他它]/.test(last) && isLeftAsIs(last);
}

/** How a model judges what is there before it leaves that alone. */
const JUDGED = words(`
  经 经过 核对 核查 检查 比对 对照 审阅 通读 查看 发现 看到 存在 认为 觉得 建议 可以 直接 使用 好的 我 对 进行 当前 整体 很 非常 十分 较 都已
  完整 完善 完备 齐全 充分 清晰 清楚 合理 自洽 通顺 准确 明确 符合 要求 漏洞 矛盾 冲突 错误 遗漏 问题 逻辑 结构 其中
  份 词表 实体 台账 事件 记录 收录 提取 创作要求 故事主线 原作 档案 题材 卖点 基调 主题 读者 简介 核心冲突 主角`);
const isJudgement = madeOfWords([...KNOWN, ...JUDGED]);
const CHANGED_RE = new RegExp(oneOf(CHANGED));

/**
 * For a sentence of a reply that was to bring changes: 经核对，现有词表已完整，无需新增。 One that has words of its own may be a change
 * in another form than was asked for.
 */
export function findsNothingToChange(said: string): boolean {
  const parts = said.split(/[，,；;。！!]/);
  const isChange = (part: string) => CHANGED_RE.test(part) && !STAYS_RE.test(part);
  const saysSo = /^[\s（(*-]*暂?无[\s）)*。]*$/.test(said) || parts.some((part) => STAYS_RE.test(part));
  return saysSo && isJudgement(said) && !parts.some(isChange);
}

/** What a text has, and hardly anything in a story. */
const TEXT_RE =
  /(?:沿用|保持|维持|[同接照按])?[原前后上下]文|[前中后下从]略|^略|其[余他它]内容|文字|描[写述]|说[法明]|部分|[段句]/g;
const END_RE = new RegExp(`${oneOf([...SAME, ...SOURCES, ...CHANGED, KEPT])}[\\s，,；;。]*$`);

/** For an aside within a text, whatever it calls the part that stays: 抽成的说法照旧, 借时间那句接原文 */
export function isTextLeftAsIs(said: string): boolean {
  if (!END_RE.test(said)) return false;
  const ends = Array.from(said.matchAll(TEXT_RE), ({ index }) => said.slice(index));
  return ends.some((end) => isLeftAsIs(end) || (KEPT_RE.test(end) && isMadeOfKnownWords(end)));
}

const CHANGES = words("删 删去 删除 删掉 去掉 移除 改为 改成 换成");
const CHANGES_RE = new RegExp(oneOf(CHANGES));
const isMadeOfChangeWords = isMadeOf([...KNOWN, ...CHANGES, "把", "将"]);

/** For a line that says what to do with a text, and gives none. What it quotes is left out: 删去，前一句保留 */
export function tellsChange(said: string): boolean {
  return CHANGES_RE.test(said) && !isToldGone(said) && isMadeOfChangeWords(said);
}

const STAYS = "不变|(?<!记忆)保留|照[旧录]|沿用|省略|从略|(?<=[（(])略|原样|同[前上原]文?|无需|[未不]作改?变?动|顺延";
/** （朝廷、灯司两处不变） */
const ASIDE_RE = new RegExp(`^[\\s….>*-]*(?:[（(【[]|<!--)[^】]*(?:不动|不改|${STAYS}).*(?:[）)】\\]]|-->)[\\s。*…]*$`);
/** 原有规则保留，新增： But 其他势力按兵不动 is a story's, and so is whatever has a clause of its own. */
const OTHERS_RE = new RegExp(
  `^[\\s>*-]*(?:备?注[：:])?(?:其[余他它]|原[有文内]|现有|前.?段)[^，,；;。]*(?:${STAYS})(?:[\\s，,；;：:。](.*))?$`,
  "s",
);

/** For a line of a document that speaks of what stands there already, in whatever words. In a story somebody may. */
export function speaksOfOld(line: string): boolean {
  if (isLeftAsIs(line)) return true;
  if (line.length > MAX_LENGTH || SOURCE_WORK_RE.test(line)) return false;
  const [first = ""] = line.split(/[，,；;。]/);
  const [onOthers, more = ""] = OTHERS_RE.exec(line) ?? [];
  // 其余内容不变，仅修改了年龄。
  if (ASIDE_RE.test(line) || areOthersLeftAsIs(first)) return true;
  return onOthers !== undefined && isMadeOfKnownWords(more);
}

/** 已删除 without brackets may be what became of somebody's files. */
const GONE_RE =
  /^(?:删除|[（([【](?:并入[^（()）]{1,12}[，,])?(?:[此该本][条项处卷节段])?已?(?:删除|删去|删掉|移除|去掉).{0,30}[）)\]】]|~~[^~]+~~)$/;

/** For a value, or a line that is struck through. */
export function isToldGone(said: string): boolean {
  return GONE_RE.test(said.replace(/^- /, "").trim());
}

/** For a line that stands for a part of a story. （其余不变） below a game's panel is none, nor is 【其余内容不变】. */
export function isStoryLeftOut(line: string): boolean {
  const isAside = IN_BRACKETS_RE.test(line) && !/[【[]/.test(line);
  const saysSo = (text: string) =>
    (/原[文稿]|段落|正文/.test(text) || (isAside && /内容|部分|情节|剧情|[段文稿]/.test(text))) && isLeftAsIs(text);
  // （以上为第一段，其余段落保持不变，可直接替换）
  return saysSo(line) || (isAside && line.split(/[，,；;。]/).some((part) => LEFT_OUT_RE.test(part) && saysSo(part)));
}

/** The same in more words, for where a part of the story is missing: （从「守门的弟子」开始不变） */
export function standsForMissing(line: string): boolean {
  const isAside = line.length <= MAX_LENGTH && ASIDE_RE.test(line) && !/[【[]/.test(line);
  return isAside || isStoryLeftOut(line) || isRestLeftAsIs(line);
}
