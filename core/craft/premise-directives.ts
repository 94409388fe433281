/** The author's choices for the whole book, from the 「写作口径」 section of his premise: platform, romance, tone. */

export type PacingPlatform = "fanqie" | "qidian";
export type Relationship = "no-cp" | "cp";
export type Tone = "dark" | "bright";

/** A field is absent where the author said nothing usable. */
export interface Directives {
  pacing?: PacingPlatform;
  relationship?: Relationship;
  tone?: Tone;
}

const DIRECTIVE_KEYS: ReadonlyMap<string, keyof Directives> = new Map([
  ["平台", "pacing"],
  ["发布平台", "pacing"],
  ["投放平台", "pacing"],
  ["关系线", "relationship"],
  ["感情线", "relationship"],
  ["关系", "relationship"],
  ["明暗", "tone"],
  ["色调", "tone"],
]);

/** 「没有CP」 contains 「有CP」: the refusal is looked for first. It may stand alone, or before a remark. */
const NO_CP_RE =
  /(?:无|没有?|(?:不要?|别)[写谈设]?|非)(?:cp|言情|感情线|恋爱)|nocp|无[男女]主|独狼|^(?:无|没有?|不[要设写])(?=$|[\p{P}\p{S}])/u;
/** 「无 主打兄弟情」. 「不要 太甜」 refuses no more than the sugar. */
const REFUSAL_BEFORE_BLANK_RE = /^(?:无|没有|不[设写])\s/;
const REFUSED_DARKNESS_RE = /(?:不要?|(?<!特)别)太?(?:偏暗|黑深残|黑暗|阴暗|灰暗|暗|压抑|阴郁)/g;

/** What a value says, blanks gone and in lower case; the first word that fits decides. `written` has its blanks. */
const VALUE_READERS: { [Field in keyof Directives]-?: (value: string, written: string) => Directives[Field] } = {
  pacing: (value) => {
    if (/不指定|通用|未定|none/.test(value)) return undefined;
    if (/番茄|免费|fanqie/.test(value)) return "fanqie";
    return /起点|阅文|付费|qidian/.test(value) ? "qidian" : undefined;
  },
  relationship: (value, written) => {
    if (NO_CP_RE.test(value) || REFUSAL_BEFORE_BLANK_RE.test(written)) return "no-cp";
    return /cp|言情|感情线|恋爱/.test(value) ? "cp" : undefined;
  },
  tone: (value) => {
    if (/黑深残|暗|压抑|阴郁/.test(value.replace(REFUSED_DARKNESS_RE, ""))) return "dark";
    return /^明|亮|轻松|温暖/.test(value) ? "bright" : undefined;
  },
};

/** Reads "平台：番茄" and its like, one to a line or several with "；" between them. Of two on one subject the later counts. */
export function parseDirectives(text = ""): Directives {
  const directives: Directives = {};
  for (const item of text.split(/[\r\n；;]/)) {
    const [, key = "", value = ""] = /^([^：:＝=]*)[：:＝=](.*)$/s.exec(item) ?? [];
    const field = DIRECTIVE_KEYS.get(key.trim());
    if (field) Object.assign(directives, readValue(field, value.trim()));
  }
  return directives;
}

/** Nothing for a value that says nothing, so that an earlier line stays in force. */
function readValue(field: keyof Directives, written: string): Directives {
  const result = VALUE_READERS[field](written.replace(/\s/g, "").toLowerCase(), written);
  return result ? { [field]: result } : {};
}
