/**
 * Notes on a person often have headings of their own, 简介 or 性格. These belong to him, whatever such words mean elsewhere, and
 * the line with his name is no title that others stand below.
 */
import type { TxtSection } from "./text-sections.ts";

const PERSON_POINT_RE =
  /^(?:人物|角色|个人)?(?:性格|身份|外貌|外形|容貌|长相|年龄|性别|口头禅)(?:特点|特征|描写|设定)?(?:$|[：:])/;
/** Also told of a house or a place. */
const SHARED_POINT_RE =
  /^(?:人物|角色|个人|基本)?(?:信息|资料|简介|介绍|背景|身世|经历|能力|技能|关系|目标|动机|弱点|秘密|弧光|结局)(?:$|[：:])/;
/** 女主：沈青. */
const NAMED_ROLE_RE = /^(?:[男女]主角?|主角|[男女]?配角?|反派)[0-9一二三四五六七八九十]?\s*[：:·—–-]+\s*\S/;

export function isPersonPoint(heading: string): boolean {
  return PERSON_POINT_RE.test(heading);
}

export function isPoint(heading: string): boolean {
  return isPersonPoint(heading) || SHARED_POINT_RE.test(heading);
}

/** The heading names somebody behind the part that he plays. */
export function isNamedRole(heading: string): boolean {
  return NAMED_ROLE_RE.test(heading);
}

/** 【人物】 without a text is the title of 【沈青】 and 【林月】 behind it, though the marks are the same. */
export function withNamesBelowTitles(
  sections: readonly TxtSection[],
  isTitle: (heading: string) => boolean,
  isName: (heading: string) => boolean,
): TxtSection[] {
  let titleDepth = -1;
  return sections.map((section, at) => {
    const { heading, body, depth } = section;
    if (depth > titleDepth && titleDepth >= 0) return section;
    if (depth === titleDepth && isPoint(heading)) return section;
    if (depth === titleDepth && isName(heading)) return { ...section, depth: depth + 0.25 };
    titleDepth = !body && isTitle(heading) && sections[at + 1]?.depth === depth ? depth : -1;
    return section;
  });
}

/** In 【沈青】 and 【性格】 nothing but the words tells that one stands below the other. */
export function withPointsBelowNames(
  sections: readonly TxtSection[],
  isName: (heading: string) => boolean,
): TxtSection[] {
  let nameDepth = -1;
  return sections.map((section, at) => {
    const { heading, body, depth } = section;
    if (isPoint(heading)) return depth <= nameDepth ? { ...section, depth: nameDepth + 0.5 } : section;
    const next = sections[at + 1];
    const isAbovePoint = next !== undefined && (body ? isPersonPoint(next.heading) : isPoint(next.heading));
    if (isAbovePoint && next.depth <= depth && isName(heading)) nameDepth = depth;
    else if (depth <= nameDepth) nameDepth = -1;
    return section;
  });
}

/** What stands right below the heading, and not below another one there. */
export function sectionsBelow(sections: readonly TxtSection[], at: number): TxtSection[] {
  const below: TxtSection[] = [];
  const depth = sections[at]?.depth ?? 0;
  for (let next = at + 1; (sections[next]?.depth ?? 0) > depth; next++) {
    const section = sections[next] as TxtSection;
    if (section.depth <= (below.at(-1)?.depth ?? section.depth)) below.push(section);
  }
  return below;
}
