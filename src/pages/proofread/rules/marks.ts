/** Marks of the wrong width, number or form: , ... -- 。。 */
import { beginsWord } from "../../../../core/text/ordinary-words.ts";
import { HAN, hasHan, isAsciiWord, isChinese, type ProofFinding } from "./finding.ts";

const FULL_WIDTH: Readonly<Record<string, [mark: string, name: string]>> = {
  ",": ["，", "逗号"],
  ".": ["。", "句号"],
  "!": ["！", "感叹号"],
  "?": ["？", "问号"],
  ":": ["：", "冒号"],
  ";": ["；", "分号"],
};

/** What foreign names are mostly written with. */
const NAME_CHARACTERS = new Set(
  "阿艾爱安奥巴班贝本比彼宾波伯勃博布查达戴丹德登蒂丁杜多恩尔法菲费弗佛芙福盖戈格葛哈海汉赫亨胡华怀霍基吉加贾简杰金卡凯坎康考科克肯库昆拉" +
    "莱兰朗劳雷勒里理利丽莉历列林琳卢鲁路露伦罗洛马玛迈麦曼梅门蒙米密莫默姆穆纳娜奈南内尼妮诺欧帕派佩皮珀普奇契乔琼瑞萨塞赛桑森沙莎史舒斯丝司" +
    "苏索塔泰坦汤唐特提图托瓦威韦维卫魏温文翁沃乌伍西希锡夏肖谢辛休雅亚扬耶叶伊依易英尤约泽詹珍朱兹佐翰顿逊" +
    "万丘冯因埃堡士夫奎廉敏昂柯梵汀瑟治白芬薇迪道邦",
);

/**
 * 约翰.史密斯, 一.总则: many type the dot in a name or behind a number as a full stop, and a fix would end the sentence there.
 * Between two words it only ends one where the text ends its other sentences so.
 */
function findDotsWithinWords(text: string): (at: number) => boolean {
  let endsSentencesSo: boolean | undefined;
  return (at) => {
    if (!hasHan(text.charAt(at - 1)) || !hasHan(text.charAt(at + 1))) return false;
    endsSentencesSo ??= (text.match(HALF_WIDTH_END_RE)?.length ?? 0) > text.split("。").length - 1;
    return !endsSentencesSo || [at - 1, at + 1, at + 2].every((place) => NAME_CHARACTERS.has(text.charAt(place)));
  };
}

const HALF_WIDTH_END_RE = new RegExp(`[${HAN}]\\.(?=[\\s"”」]|$)`, "g");

export function findHalfWidthMarks(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  const isWithinWords = findDotsWithinWords(text);
  for (const { 0: mark, index: start } of text.matchAll(/[,.!?:;]/g)) {
    if (!isInChineseText(text, start) || (mark === "." && isWithinWords(start))) continue;
    const [replacement = "", name] = FULL_WIDTH[mark] ?? [];
    const message = `中文行文里用了半角${name}，建议改为全角「${replacement}」`;
    findings.push({ rule: "punctWidth", severity: "warning", message, start, end: start + 1, replacement });
  }
  return findings;
}

/** Behind Chinese, and before more of it or the end of the line. Runs of marks and 3.14 are something else. */
function isInChineseText(text: string, at: number): boolean {
  const isLike = (character: string) => character === '"' || isChinese(character);
  if (!isLike(text.charAt(at - 1))) return false;
  let next = at + 1;
  while (text[next] === " " || text[next] === "\t") next++;
  const after = text.charAt(next);
  return isLike(after) || (next === at + 1 && (after === "" || after === "\n"));
}

const NEAR_ELLIPSIS = "，。！？；：“”‘’（）《》";

export function findEllipses(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  for (const { 0: run, index: start } of text.matchAll(/\.{3,}|。{3,}|…+/g)) {
    const end = start + run.length;
    const neighbours = [text.charAt(start - 1), text.charAt(end)];
    const place = { rule: "ellipsis", start, end, replacement: "……" } as const;
    if (run.startsWith("…")) {
      if (run.length > 1 || !neighbours.some(hasHan)) continue;
      const message = "单个省略号「…」建议写满六点「……」（中文排版规范）";
      findings.push({ ...place, severity: "info", message });
    } else if (
      neighbours.some((character) => character !== "" && (hasHan(character) || NEAR_ELLIPSIS.includes(character)))
    ) {
      const message = "省略号建议用中文六点「……」，不要用三个英文句点或三个句号";
      findings.push({ ...place, severity: "warning", message });
    }
  }
  return findings;
}

/** 三月—五月, 周一—周五, 二〇一九—二〇二三年. */
const TIME_SPAN_RE = /^[〇零一二三四五六七八九十年月日号点时]—.{0,2}[〇零一二三四五六七八九十]/;

export function findDashes(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  const hasPauses = text.includes("——");
  for (const { 0: run, index: start } of text.matchAll(/-{2,}|—+/g)) {
    const end = start + run.length;
    const neighbours = [text.charAt(start - 1), text.charAt(end)];
    if (/^——/.test(run) || neighbours.some(isAsciiWord) || !neighbours.some(hasHan)) continue;
    // Who writes his pauses as they should be may well mean 北京—上海.
    const isBetweenWords = hasPauses && beginsWord(text, start - 2) && beginsWord(text, end);
    if (run === "—" && (isBetweenWords || TIME_SPAN_RE.test(text.slice(Math.max(0, start - 1), end + 3)))) {
      const message = "单个「—」如果是停顿，应写成「——」；连接地名、时间的可以留着";
      findings.push({ rule: "dash", severity: "info", message, start, end });
      continue;
    }
    const message = "中文破折号应写两个全角破折号「——」，不要用连字符或单个破折号";
    findings.push({ rule: "dash", severity: "warning", message, start, end, replacement: "——" });
  }
  return findings;
}

export function findDoubledMarks(text: string): ProofFinding[] {
  const findings: ProofFinding[] = [];
  for (const { 0: run, index: start } of text.matchAll(/([，。、；：])\1+/g)) {
    // Three full stops were meant as an ellipsis.
    if (run.startsWith("。。。")) continue;
    const message = `重复标点「${run}」，保留一个即可`;
    const replacement = run.charAt(0);
    findings.push({ rule: "dupPunct", severity: "warning", message, start, end: start + run.length, replacement });
  }
  return findings;
}
