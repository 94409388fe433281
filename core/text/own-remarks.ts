/**
 * Models close a reply with a word about it: 以上为本次全部内容。（其余小节保持不变）（注：已按要求压缩到两千字。） Authors write such lines,
 * too, about their books: 以上人物不得入城。 What the model says names what was asked for, or the parts of a document.
 */

import { areOthersLeftAsIs } from "./left-as-is.ts";

const WORK = "控制在|压缩|整理|修改|改动|调整|补充|更新|精简|改写|输出|生成|扩写|完善|新增|删减|优化";
/** 其余卷宗原样封存 speaks of something else. */
const SECTIONS = "小节|章节|字段|栏目|卷块|各[章节卷]|[章节卷](?=[均都皆也保维不未无])";
const PARTS = `${SECTIONS}|条目|内容|部分|设定|人物|角色|段落|大纲|主线|世界观|档案`;

/** What a card tells of somebody. */
const FIELDS = "身份|年龄|性格|目标|动机|外貌|能力|武器|秘密|背景|口头禅|关系";

/** 已按你的要求整理, 已按要求压缩 */
const AS_ASKED = `已经?[按照依据根]+(?:[你您]|(?:作者|修改|字数|格式|约定)?的?要求.{0,6}(?:${WORK}))`;
/** 以上为本次全部内容, 以上是需要改动的两个小节 */
const ALL_DONE = `以上[就即便]?[为是](?:(?:本次|这次)的?(?:全部|所有|完整)?的?(?:回流)?的?(?:内容|回复|补丁|${WORK})|(?:本次|需要?|要)?(?:${WORK})[后过]?的.{0,6}(?:${PARTS}))`;
/** 以上台账依据主线整理, 以上评估仅供参考, 以上仅列出有变化的条目 */
const OF_REPLY = `以上(?:(?:${PARTS}|台账|名单|清单|词表|时间线|书目|节拍|摘要|评估|报告)[均都皆仅只]*(?:(?:依据|根据|基于|来自|取自)[^，。]{0,10}(?:正文|主线|检索|资料|大纲|引擎|创作要求)|供[^，。]{0,4}参考)|(?:补丁)?[仅只](?:列出?|给出|写出?|输出|包[含括])[^，。]{0,4}(?:${WORK}|变化|变动)的)`;
/** 以上设定围绕“缺页”展开，如需调整请告诉我。 */
const OFFER = "以上.{1,80}如[需有果][^「」“”。]{0,20}(?:告诉我|告知)[^「」“”]{0,3}$";

/** 全书共两卷，合计 16 章。 */
const COUNTED =
  "(?:全书|全卷|本卷|以上)共计?[ 0-9一二三四五六七八九十两]{1,5}[卷章][，,](?:合计|共计?|总计|已).{1,16}$";

/** 已按要求修改完毕，请查收。 Nobody is named who did it. */
const DONE = `(?:[^，。]{0,12}(?:${FIELDS}|${PARTS})[均都皆]*)?已经?(?:按照?|根据)[你您]?的?(?:修改)?(?:要求|意见)[^，。]{0,4}(?:${WORK})(?:完毕|完成|好)?了?(?:[，,。！!]\\s?请[^，。]{1,8})?[。！!]?$`;

const REMARK_RE = new RegExp(
  `^(?:${COUNTED}|${DONE}|${ALL_DONE}|${OF_REPLY}|${OFFER}|(?:以上|上述|本次|全文)[^，。]{0,6}${AS_ASKED})`,
);
/** 删去了重复的描写, 保留了伏笔, 增强悬念 */
const CUT =
  "(?:删[去减掉]|压缩|精简|合并|保留|加入|增加|补充|增强|强化|突出)了?[^，。]{0,12}(?:描写|情节|伏笔|对白|重复|修饰|画面感|节奏感|悬念|氛围|原意)";
/** 人物设定里还写着十七岁，建议一并改掉 */
const ADVICE = `(?:设定|大纲|主线|总览|人物卡|世界观).*建议(?:也|一并|同步|同时|顺[便带])[^，。]{0,4}(?:${WORK}|改)`;
/** 仅修改了性格一项, 与沈舟的关系未受影响 */
const ONLY = `^(?:本次|这次|此次)?[仅只](?:${WORK})了?[^，。]{0,12}(?:${FIELDS}|${SECTIONS}|[一二两三几0-9][项处条栏句段])[。]?[*）)】]*$`;
const UNTOUCHED = `^(?:[与和][^，。]{1,12}的)?(?:${FIELDS})[均都皆]*[未不]受影响`;
const ASIDE_RE = new RegExp(
  `${ONLY}|${UNTOUCHED}|(?:^|[，；])${CUT}|${ADVICE}|^其[余他它][均都皆]?保持(?:不变|原样)|^以上[^，。]{0,8}未(?:超出|脱离|偏离)|${AS_ASKED}|[未没]有?(?:改动|修改|变动|调整)(?:其[余他它]|未提及)`,
);
/** In brackets, or behind 注：. */
const ASIDE_START_RE = /^[*>\s]{0,4}(?:[（(【][*]{0,2}(?:(?:备?注|说明)[：:]\s?)?|(?:备?注|说明)[：:]\s?)/;

/** Of such characters alone consists what a model says when it goes on with a text: nobody in a story does. */
const GOING_ON =
  "[紧接着继续往补写完全以下面是剩余的后其上前文内容正部分章节小段输出整本我们来会将为你您从第这到处断开始0-9一二三四五六七八九十，,]";
const OPENING_RE = new RegExp(
  `^(?:(?:好的|当然|没问题|明白了?|收到)[，,。！!]\\s?(?=.*[续接剩余补后])${GOING_ON}{2,24}[：:。！!]?|(?=.*(?:[上前]文|剩[余下]|后续|接下来))(?:以下|下面|接|继续|续)${GOING_ON}{1,20}[：:]|[（(【](?=接|继?续)${GOING_ON}{1,12}[）)】][：:]?)$`,
);

/** 好的，接着上文继续： 以下是剩余部分： （接上文） */
export function isOwnOpening(line: string): boolean {
  return line.length <= 40 && OPENING_RE.test(line.replaceAll("*", "").trim());
}

/** In a story: 【已根据你的选择更换剧本】 is a game's there. */
export function isOwnAside(line: string): boolean {
  return !/^[*>\s]{0,4}【(?!(?:备?注|说明)[：:])/.test(line) && isAside(line);
}

/** （完） is a model's below a text that was to be changed, unless the author has it there. */
export function isEndMark(line: string): boolean {
  return /^[\s*—-]*[（(【](?:全文)?(?:完|完毕|结束)[）)】][\s*—-]*$/.test(line);
}

const PARTS_RE = new RegExp(PARTS);
const SECTIONS_RE = new RegExp(SECTIONS);
const TOLD_PARTS_RE = new RegExp(`${SECTIONS}|内容|设定`);

/** 以上是改动的小节，其余小节保持不变。 Some part of the line names what stays. */
function saysOthersStay(line: string, parts = SECTIONS_RE): boolean {
  return line.split(/[，,；;。]/).some((part) => parts.test(part) && areOthersLeftAsIs(part));
}

function isAside(line: string): boolean {
  const opening = ASIDE_START_RE.exec(line)?.[0] ?? "";
  const text = line.slice(opening.length);
  if (opening === "") return false;
  const isRest = PARTS_RE.test(text) && areOthersLeftAsIs(text);
  return isRest || saysOthersStay(text, TOLD_PARTS_RE) || ASIDE_RE.test(text) || REMARK_RE.test(text);
}

export function isOwnRemark(line: string): boolean {
  return isAside(line) || saysOthersStay(line) || REMARK_RE.test(line.replace(/^[*>\s]{0,4}/, ""));
}
