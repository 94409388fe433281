/**
 * Whether somebody lives, as the words about him tell it. Models have many for a death, and as many for one that only seems to
 * be. Whoever is told dead may neither speak nor act in the chapters to come, so nothing counts here that leaves a doubt.
 */

const oneOf = (words: string) => `(?:${words.trim().split(/\s+/).join("|")})`;

const DEATH = oneOf(`
  死亡 死 战死 病死 惨死 身死道消 魂飞魄散 形神俱灭 神形俱灭 身亡 阵亡 亡故 而亡 而死 已故 病故 去世 过世 逝世 离世 病逝 仙逝 与世长辞
  牺牲 殉国 殉职 遇害 被杀 伏诛 伏法 殒命 丧命 毙命 丧生 陨落 坐化 圆寂 驾崩 自[尽刎缢] 咽气 断气 气绝 同归于尽 尸骨无存 葬身[^之，。；]{0,3}`);
const KILLED = oneOf(
  "[杀刺打害砍劈射勒掐毒淹绞咬炸烧]死 所杀 所害 杀害 斩杀 击杀 诛杀 毒杀 击毙 处决 处死 斩首 枪决 灭口 斩(?=于)",
);
const ADVERB = "(?:已经?|当场|最终|终于|不幸|意外|壮烈|英勇|确认)?";
/**
 * 坠崖身亡 and 重伤不治，身亡 tell his own end, but 兄长身亡 tells another one's. Causes are put together in more ways than a list
 * of words could hold; what counts is that none of these characters stands for somebody.
 */
const CAUSE =
  "[重伤势过不治坠跳崖楼落跌水溺淹中毒发箭枪弹力竭失血休克多病复冻饿自尽刎缢杀爆焚服难产受刑遭遇刺袭被害暗，]{0,10}";
const PURPOSE = "(?:为了?[救护保掩挡守][^，,。；]{1,10})?";
/** 死亡倒计时 and 死在旦夕 are no death yet, and 牺牲左臂 never is. */
const END = "(?=$|于|在(?!即|旦夕|眼前)|了$|沙场|[\\s，,。；;、！!：:/（(—])";
const DEAD_RE = new RegExp(`^${ADVERB}${PURPOSE}(?:${CAUSE}${ADVERB}${DEATH}|被(?!迫)[^，,。；]{0,10}${KILLED})${END}`);

/** For who won't appear again. 兄长战死，远走他乡 may be read as his own death then: he doesn't speak either way. */
const DEAD_WHO_LEFT_RE = new RegExp(`(?:${DEATH}|${KILLED})${END}`);

/** 死亡（假死脱身）, 死亡（对外）, 死亡，尸首未见 and 死亡，残魂附于玉佩: he may well speak again. */
const DOUBT_RE = new RegExp(
  `${oneOf(`
  假 伪 佯死 装死 诈死 疑似 存疑 传闻 传言 误传 谣传 据传 据说 以为 认为 误会 自称 宣称 宣布 对外 名义 官方 可能 也许 待定 待确认 未确认
  未证实 未遂 险些 差点 未死 没死 未见尸 尸.{0,2}[未没不] 失踪 (?:生死|下落|去向)不明 未卜 活 醒 获救 被救 无恙 犹在 尚[在余] 实则 实为 实际 其实
  复生 重生 重来 还魂 转世 夺舍 附[身于在] 寄[身于在] 残魂 魂魄(?!散|俱|尽) 元神(?!散|俱|尽) 灵体 鬼魂 分身 替身 本体
  前世 梦 幻 游戏 回溯 [读回]档 下线 龟息 倒计时 倒数 [日天]后 边缘 即将 预[言知感] 计划 暂时`)}|[?？]|[（(]其?[父母兄弟姐妹妻夫儿女祖师].?[）)]`,
);

/** A value may be put together of what several lines say. */
const partsOf = (status: string) => status.split(/[；;\n]/).map((part) => part.replaceAll("**", "").trim());

export function saysDead(status: string, hasLeft = false): boolean {
  const deadRe = hasLeft ? DEAD_WHO_LEFT_RE : DEAD_RE;
  return !DOUBT_RE.test(status) && partsOf(status).some((part) => deadRe.test(part));
}

/** For what stands behind a name: 战死 and nothing else. 战死，影子 is no longer about him alone. */
export function isOwnDeath(note: string): boolean {
  const [death] = DEAD_RE.exec(note) ?? [];
  if (death === undefined || DOUBT_RE.test(note)) return false;
  const [, ...more] = note.slice(death.length).split(/[，,；;、]/);
  return more.every((part) => saysDead(part.trim()));
}

/** For what stands beside the chapter of a death: there 死亡 is enough, in whatever words. */
export function isDeathRecorded(status: string): boolean {
  return saysDead(status) || (status.includes("死亡") && !DOUBT_RE.test(status));
}

const ALIVE_RE = new RegExp(
  `^(?:[但却已仍还并尚竟]|实为|其实|原来|活着)*${oneOf(`
  存活 活着 在世 健在 生还 幸存 获救 被救 归来 死里逃生 [假诈装佯]死 死而复生 复活 复生 重生 还魂 夺舍
  (?:未|没有?|不曾)(?:真的?|真正)?(?:死|身亡|战死|牺牲|遇害)`)}`,
);
const NOT_ALIVE_RE = /失败|无望|未果|未能|[回追]忆|梦|幻/;

/** For somebody who was thought dead. 复活失败 leaves him so. */
export function saysAlive(status: string): boolean {
  if (saysDead(status) || NOT_ALIVE_RE.test(status)) return false;
  return partsOf(status).some((part) => part.split(/[，,]/).some((clause) => ALIVE_RE.test(clause)));
}
