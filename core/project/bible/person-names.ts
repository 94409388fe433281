/** Names of people as authors and models write them: with aliases in brackets, with dots of many kinds, in part. */

/** Words in brackets that mark a form or a stage of a person and are no other name of him. */
const NAME_QUALIFIERS: ReadonlySet<string> = new Set([
  "人类",
  "魔鬼",
  "恶魔",
  "本体",
  "真身",
  "前世",
  "今生",
  "少年",
  "幼年",
  "成年",
  "老年",
  "未来",
  "过去",
  "平行",
  "平行世界",
]);
/** So do these, also as 第二分身. Whatever becomes of a double, the person himself is as he was. */
const DOUBLE_RE = /(?:分身|镜像|幻象|幻影|复制体|克隆体)$/;

function isQualifier(inside: string): boolean {
  return NAME_QUALIFIERS.has(inside) || DOUBLE_RE.test(inside);
}

/** A name that is any shorter occurs in every text by chance. */
export const MIN_NAME_FORM_LENGTH = 2;

/** Beyond any name: a whole paragraph as a "name" would have as many forms as characters. */
const MAX_GIVEN_NAME_LENGTH = 50;

export interface NameParts {
  /** The name without its bracketed parts. */
  base: string;
  aliases: string[];
  hasParens: boolean;
  /** Some bracket marks a form or stage: 林青（前世） is not 林青. */
  qualified: boolean;
}

/** Brackets of either width, also one of each. */
function splitBrackets(name: string): { outside: string; inside: string[] } {
  const inside: string[] = [];
  // A bracket that is never closed takes the rest at once: each one behind it would go through it all again.
  const outside = name.replace(/[（(]([^）)]*)([）)]|$)/g, (part, content: string, closing: string) => {
    if (!closing) return part;
    if (content.trim()) inside.push(content.trim());
    return "";
  });
  return { outside: outside.trim(), inside };
}

export function splitNameParts(name: string): NameParts {
  const { outside, inside } = splitBrackets(name);
  return {
    base: outside,
    aliases: inside.filter((content) => !isQualifier(content)),
    hasParens: /[（(]/.test(name),
    qualified: inside.some(isQualifier),
  };
}

/**
 * 苏瑶（将军） → 苏瑶. Nothing for a name without a note at its end, and for a stage or a double of a person: neither 林青（前世）
 * nor 林青（分身） is 林青.
 */
export function withoutNameNote(name: string): string | undefined {
  const written = name.trim();
  const start = Math.max(written.lastIndexOf("（"), written.lastIndexOf("("));
  const isNoted = start > 0 && /[）)]$/.test(written) && !splitNameParts(written).qualified;
  return isNoted ? written.slice(0, start).trim() : undefined;
}

const ALIAS_LABEL_RE = /^(?:化名|别名|真名|本名|译名|俗称|外号|又名)(?:\s?[：:])?\s?(?=..)/;

/** 化名李嘉图 → 李嘉图 */
export function withoutAliasLabel(alias: string): string {
  return alias.replace(ALIAS_LABEL_RE, "").trim();
}

/** Where the name at the beginning of a line ends, before the first colon outside brackets: 林青（化名：阿青）：医女. -1 for none. */
export function colonAfterName(text: string): number {
  let open = 0;
  for (let at = 0; at < text.length; at++) {
    const character = text.charAt(at);
    if (/[（(]/.test(character)) open++;
    else if (/[）)]/.test(character)) open--;
    else if (open <= 0 && /[：:]/.test(character)) return at;
  }
  // Behind a bracket that is never closed, any colon may end the name.
  return open > 0 ? text.search(/[：:]/) : -1;
}

/** The names under which a character card may stand for a line of the cast overview. */
export function splitCastName(name: string): { base: string; aliases: string[] } {
  const { outside, inside } = splitBrackets(name);
  return { base: outside || name.trim(), aliases: inside };
}

/** Every dot that a name may be written with becomes the one in the middle of the line, U+00B7. */
function normalizeNameDots(name: string): string {
  return name.replace(/[\u2022\u2027\uff65\u30fb]/g, "\u00b7");
}

/** 文青 is 沈文青, and 艾伦 is 艾伦·维克. But 小艾伦·维克 is another one than 艾伦·维克: with a dot, a name is whole. */
function isPartOfName(part: string, full: string): boolean {
  if (part.length < MIN_NAME_FORM_LENGTH || part.includes("\u00b7")) return false;
  return full.endsWith(part) || full.startsWith(`${part}\u00b7`);
}

export function sameCharacterName(a: string, b: string): boolean {
  const [nameA, nameB] = [normalizeNameDots(a), normalizeNameDots(b)];
  if (nameA === nameB) return true;
  const [partsA, partsB] = [splitNameParts(nameA), splitNameParts(nameB)];
  if (partsA.base && partsA.base === partsB.base && !partsA.qualified && !partsB.qualified) return true;
  // What both have in their brackets proves nothing: models put titles there, and there are four 龙王.
  if (partsA.aliases.includes(partsB.base) || partsB.aliases.includes(partsA.base)) return true;
  if (partsA.hasParens || partsB.hasParens || partsA.base === partsB.base) return false;
  return isPartOfName(partsA.base, partsB.base) || isPartOfName(partsB.base, partsA.base);
}

/** What a text may call the person: the name, its parts, and the given name without ever more of the family name. */
export function personNameForms(name: string): string[] {
  const { base, aliases } = splitNameParts(name);
  // 艾伦·维克 has his given name in front.
  const forms = [name.trim(), base, ...aliases, ...normalizeNameDots(base).split("\u00b7", 1)];
  const longest = Math.min(base.length - 1, MAX_GIVEN_NAME_LENGTH);
  for (let length = longest; length >= MIN_NAME_FORM_LENGTH; length--) forms.push(base.slice(-length));
  return [...new Set(forms)].filter((form) => form !== "");
}

export function findMentionedNames(names: readonly string[], text: string): string[] {
  if (!text.trim()) return [];
  return names.filter((name) =>
    personNameForms(name).some((form) => form.length >= MIN_NAME_FORM_LENGTH && text.includes(form)),
  );
}
