/**
 * What a model says of a story that it has written or read, in a line of its own: 精简版：, （修改后全文约 2100 字）,
 * 本章没有错别字，无需修改。 Where it says so in a way that isn't known yet, mostly a single word is missing here.
 */
import { madeOfWords, wordList } from "./known-words.ts";

const WORK = wordList(`
  修改 修正 修订 改动 改写 改正 改为 建议改为 更正 订正 校对 校正 校订 勘误 润色 扩写 缩写 压缩 精简 删减 续写 重写 调整 优化 创作 写作
  检查 通读 审读 核对`);
const FAULTS = wordList("错别字 错字 别字 笔误 病句 语病 错漏");
const STORY = wordList(`
  正文 全文 本章 这章 本文 章 章节 小节 段 段落 片段 选段 文字 文段 文本 版 版本 稿 稿件 终稿 部分 待改写片段
  开头 结尾 对话 对白 描写 细节 情节 节奏`);
const COUNTS = wordList("字 字数 字符 约 大约 左右 总 总计 合计 共 共计 统计 为");
const NOTES = wordList("说明 要点 总结 小结 记录 清单 列表 明细 对照 内容 点 处 之处 地方 主要 具体 本次");
const LINKS = wordList(`
  的 了 是 有 在 这 该 此 本 第 零 一 二 三 四 五 六 七 八 九 十 百 千 万 两 几 个 后 前 过 也 都 均 和 与 或 及 并 你 您 你的 您的 我
  以下 下面 如下 以上 上文 接 承接 接续 继续 其他 其它 其余 原文 原样 保留 已 已经 经 经过 对 将 把 给 按 按照 由 根据 要求 意见 请 好的
  完整 完成 全部 全 整 整体 最终 最新 新 结果 仔细 认真 逐字 逐句 再次 发现 找到 看到 存在 出现 明显 任何 没有 没 无 未 不 无误
  需要 需 须 用 必 作 做 进行 改 处理 标点 语法 用词 错误 问题 规范 正确 通顺 可以 直接 发布 使用`);

const isTalk = madeOfWords([WORK, FAULTS, STORY, COUNTS, NOTES, LINKS].flat());
const oneOf = (words: readonly string[]) => `(?:${words.join("|")})`;
const WORK_RE = new RegExp(oneOf([...WORK, ...FAULTS]));
const OWN_PART_RE = /正文|终稿|接上文|接续|待改写片段/;

const MAX_LENGTH = 60;
const SPOKEN_RE = /["“”「」『』]/;
const FRAMED_RE = /^\s*(?:[（(【[*#]|注[：:])/;

/** The parts of a line that a model may have said. */
function saidIn(line: string): string[] {
  return line.length > MAX_LENGTH || SPOKEN_RE.test(line) ? [] : line.split(/[，,；;。！!]/);
}

/** 修改后的正文如下：, 【修订稿】, 经检查，本章共有 2 处错别字，已修正： */
export function announcesText(line: string): boolean {
  const isLabel = FRAMED_RE.test(line) || /(?:[：:后稿版文]|如下)[）)】\]。\s]*$/.test(line);
  return (
    isLabel &&
    !line.includes("前") &&
    (WORK_RE.test(line) || OWN_PART_RE.test(line)) &&
    saidIn(line).length > 0 &&
    isTalk(line)
  );
}

/** （全文约 2100 字，比原文少了三成） A story writes its numbers out: 前后不过三字，却压得他喘不过气。 */
export function countsText(line: string): boolean {
  const isCount = (said: string) => /[0-9一二三四五六七八九十百千万]\s?字|字数/.test(said) && isTalk(said);
  const isOnText = (said: string) =>
    /[0-9]/.test(said) ? /[共约章文后]|字数/.test(said) : /[章文]|字数/.test(said) && isTalk(line);
  return saidIn(line).some((said) => isCount(said) && (FRAMED_RE.test(line) || isOnText(said)));
}

const END_MARK_RE =
  /^(?:(?:未完)?待续|本章未完|(?:本|第.{1,6})[章节](?:完|结束)|续写(?:部分)?(?:完|结束)|tobecontinued)$/i;

/** （未完待续）, ——本章完——, （未完待续，下一章更精彩） */
export function endsText(line: string): boolean {
  const [said = "", ...others] = saidIn(line);
  return END_MARK_RE.test(said.replace(/[^\p{L}\p{N}]/gu, "")) && (others.length === 0 || FRAMED_RE.test(line));
}

const FAULTLESS_RE = new RegExp(`${oneOf(FAULTS)}|(?:[无未没不]).{0,4}(?:${oneOf(WORK)}|改(?!变))`);

/** 经检查，本章没有错别字。 What the story has words for already, somebody there may say. */
export function speaksOfFaults(line: string, story = ""): boolean {
  return saidIn(line).some((said) => {
    const [fault] = FAULTLESS_RE.exec(said) ?? [];
    return fault !== undefined && isTalk(said) && !story.includes(fault);
  });
}

/** The same below a whole new version, which may end in 没有错别字，也没有结尾。 */
export function closesWithFaults(line: string): boolean {
  return speaksOfFaults(line) && isTalk(line) && (FRAMED_RE.test(line) || /[章文]|以上|检查|校对/.test(line));
}

const UNTOUCHED_RE =
  /^[^"“”「」『』。！？]{0,20}(?:正文|[原上下前后全]文|本章|段落|其[余他它]|别的)[^"“”「」『』。！？]{0,12}(?:[没未不](?:有|作|做)?[^，。]{0,2}[改动变]|保留|照旧|原样)/;

/** 信以外的正文我没有改。不过… For a text of which the rest is missing: elsewhere somebody in the story may say so. */
export function speaksOfUntouched(line: string): boolean {
  return UNTOUCHED_RE.test(line);
}

/** “发胡”应为“发糊”, 原文：墨迹发胡 */
const CORRECTION_RE = /[”」"']\s?(?:应|宜|改|→)|^[\s*>（(【-]{0,8}(?:原文|原句|修改[前后]?|改为|(?:修改)?建议)\**[：:]/;
/** 第2段 发胡 → 发糊, but 机器响了三秒 → 停了。 and 【体质 4 → 5】 */
const ARROW_RE = /→|[-=]>/;
const TOLD_RE = /[【。！？]/;

/** For a line that tells what should stand elsewhere. What the story does, too, is its own. */
export function correctsText(line: string, story = ""): boolean {
  const found = CORRECTION_RE.exec(line) ?? (TOLD_RE.test(line) ? null : ARROW_RE.exec(line));
  return found !== null && !story.includes(found[0]);
}

/** 修改说明：, 已修正的错别字：, （共修改 2 处错别字：“发胡”应为“发糊”）. A game has its 调整内容： */
export function beginsNotes(line: string): boolean {
  const [heading = "", ...notes] = line.trim().split(/[：:]/);
  const isNamed =
    /说明|要点|总结/.test(heading) || (notes.length > 0 && FRAMED_RE.test(line) && FAULTLESS_RE.test(heading));
  // 重写。 and 检查。 are sentences.
  const isTitle = notes.length > 0 || FRAMED_RE.test(line) || /主要|内容|[点处]$/.test(heading);
  const isList = isTitle && notes.join("").replace(/[*\s]/g, "") === "" && !/调整|优化/.test(heading);
  // （其余段落未改动） begins none.
  return (
    heading.length <= 20 &&
    !/[未没无不]/.test(heading) &&
    WORK_RE.test(heading) &&
    isTalk(heading) &&
    (isNamed || isList)
  );
}
