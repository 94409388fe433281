/** The people of a new book, as the model worked them out of its story engine. */

import { splitLines } from "../../text/lines.ts";
import { listItem } from "../../text/list-marks.ts";
import { trimEndOf } from "../../text/trim-end.ts";
import {
  escalationSteps,
  findLabelValue,
  type InlineLabels,
  inlineLabelPairs,
  joinedFields,
  type LabelledValue,
  labelledListLines,
  linesWithoutBold,
  replySection,
  splitSemicolons,
  stripReplyFence,
} from "./reply-reading.ts";

/** What drives a person, whichever side he is on. */
interface PersonCore {
  name: string;
  identity: string;
  want: string;
  need: string;
  wound: string;
  lie: string;
  arc: string;
}

interface ProtagonistProfile extends PersonCore {
  voice: string;
  relationships: string;
}

interface AntagonistProfile extends PersonCore {
  /** What he stands for, against the protagonist. */
  opposition: string;
  escalation: string[];
}

interface SupportingCharacter {
  name: string;
  identity: string;
  function: string;
  relationship: string;
  arc: string;
}

export interface CharacterBible {
  protagonist: ProtagonistProfile;
  antagonist: AntagonistProfile;
  supporting: SupportingCharacter[];
  relationshipMap: string;
  voiceNotes: string;
  /** The reply, from which the same record can be read again. */
  raw: string;
  /** The essentials were found. */
  parsed: boolean;
}

export function parseCharacterBible(reply: string): CharacterBible {
  const raw = stripReplyFence(reply);
  const lines = linesWithoutBold(raw);
  const protagonist = personPairs(replySection(lines, "主角"));
  const antagonist = personPairs(replySection(lines, "对手"));
  const bible = {
    protagonist: {
      ...personCore(protagonist),
      voice: findLabelValue(protagonist, /声音/),
      relationships: findLabelValue(protagonist, /关系/, /关系网/),
    },
    antagonist: {
      ...personCore(antagonist),
      opposition: findLabelValue(antagonist, /主题对立|反面|论点|对立/),
      escalation: escalationSteps(findLabelValue(antagonist, /升级/, /主角/)),
    },
    supporting: splitLines(replySection(lines, "配角")).flatMap(supportingCharacter),
    relationshipMap: replySection(lines, "关系网"),
    voiceNotes: replySection(lines, "声音笔记"),
  };
  const parsed = Boolean(bible.protagonist.name && bible.antagonist.name && bible.supporting.length);
  return { ...bible, raw, parsed };
}

const NAME_RE = /姓名|名字/;
const IDENTITY_RE = /身份/;

/**
 * One field to a line, or many behind the name: "姓名/身份：林青，医女；欲望：…；需求：…". A line of its own goes before a piece
 * of such a line.
 */
function personPairs(section: string): LabelledValue[] {
  const pairs = labelledListLines(splitLines(section));
  const nameAt = pairs.findIndex(({ label, value }) => value && NAME_RE.test(label));
  const named = pairs[nameAt];
  if (!named) return pairs;
  const [first = "", ...pieces] = splitSemicolons(named.value);
  const { name, identity } = IDENTITY_RE.test(named.label) ? nameAndIdentity(first) : { name: first, identity: "" };
  const behind = joinedFields(inlineLabelPairs([identity, ...pieces].join("；"), PERSON_LABELS));
  const told = [...behind].map(([label, value]) => ({ label, value }));
  return [{ label: "姓名", value: name }, ...pairs.filter((pair) => pair !== named), ...told];
}

const PERSON_LABELS: InlineLabels<string> = [
  ["身份", IDENTITY_RE],
  ["欲望", /欲望/],
  ["需求", /需求/],
  ["创伤", /创伤/],
  ["谎言", /谎言|误信/],
  ["弧光", /弧光/],
  ["声音", /声音/],
  ["对立", /反面|论点|对立/],
  ["升级", /升级/],
  ["关系", /关系/],
];

/** "林青，医女", "林青/医女" or "林青（医女）". */
function nameAndIdentity(text: string): { name: string; identity: string } {
  const end = text.search(/[：:，,/（(]/);
  if (end < 0) return { name: text, identity: "" };
  const identity = text.slice(end + 1).trim();
  return {
    name: text.slice(0, end).trim(),
    identity: /[（(]/.test(text.charAt(end)) ? trimEndOf(identity, "）)") : identity,
  };
}

function personCore(pairs: readonly LabelledValue[]): PersonCore {
  const name = findLabelValue(pairs, NAME_RE);
  return {
    name,
    identity: name && findLabelValue(pairs, IDENTITY_RE, NAME_RE),
    want: findLabelValue(pairs, /欲望/),
    need: findLabelValue(pairs, /需求/),
    wound: findLabelValue(pairs, /创伤/),
    lie: findLabelValue(pairs, /谎言|误信/),
    arc: findLabelValue(pairs, /弧光/),
  };
}

function supportingCharacter(line: string): SupportingCharacter[] {
  const fields = Object.fromEntries(joinedFields(inlineLabelPairs(listItem(line) ?? "", SUPPORTING_LABELS)));
  const character = { name: "", identity: "", function: "", relationship: "", arc: "", ...fields };
  // 阿穗（女儿，十七岁）, 阿穗：女儿
  if (!character.identity && /[：:]|[）)]$/.test(character.name)) {
    Object.assign(character, nameAndIdentity(character.name));
  }
  return character.name || character.function ? [character] : [];
}

const SUPPORTING_LABELS: InlineLabels<keyof SupportingCharacter> = [
  ["name", NAME_RE],
  ["identity", IDENTITY_RE],
  ["function", /功能/],
  ["relationship", /关系/],
  ["arc", /弧光/],
];

const PROTAGONIST_ESSENTIALS = [
  ["name", "姓名"],
  ["want", "欲望"],
  ["need", "需求"],
  ["wound", "创伤"],
  ["lie", "谎言"],
  ["arc", "弧光"],
  ["voice", "声音"],
] as const;

export function validateCharacterBible(bible: CharacterBible): string[] {
  const { protagonist, antagonist, supporting } = bible;
  const warnings: string[] = [];
  if (!bible.parsed) warnings.push("人物圣经解析不完整：已保留原文，可手动补全或重试。");
  const missing = PROTAGONIST_ESSENTIALS.flatMap(([field, label]) => (protagonist[field] ? [] : label));
  if (missing.length) warnings.push(`主角缺少 ${missing.join("、")}。`);
  if (!antagonist.name) warnings.push("对手缺少姓名/身份。");
  if (!antagonist.opposition) warnings.push("对手缺少「与主角的主题对立」：对手必须代表一个反面论点。");
  const levels = antagonist.escalation.length;
  if (levels < 3) warnings.push(`对手「升级」只有 ${levels} 级，至少 3 级。`);
  if (supporting.length < 3) warnings.push(`配角只有 ${supporting.length} 个，建议 3~5 个。`);
  for (const character of supporting) {
    if (!character.function) warnings.push(`配角「${character.name}」没有功能：不能是工具人。`);
  }
  if (!bible.relationshipMap.trim()) warnings.push("缺少关系网：谁欠谁、谁怕谁、谁利用谁。");
  if (!bible.voiceNotes.trim()) warnings.push("缺少声音笔记：主角叙述声音关键词与对话禁忌。");
  return [...new Set(warnings)];
}
