/** The look of an exported Word document. Word finds headings and contents by the styles' names. */

const W = "http://schemas.openxmlformats.org/wordprocessingml/2006/main";

/**
 * The ids by which document.ts refers to a style. A new member also needs an entry in LOOKS: the
 * compiler doesn't ask for it, and Word would show such paragraphs without their look.
 */
export type DocxStyle = "BodyText" | "Title" | "Subtitle" | "Heading1" | "Heading2" | "TOCVolume" | "TOCEntry";

interface StyleLook {
  id: DocxStyle;
  /**
   * Not interchangeable with the id: Word's own heading style is called "heading 1" in lower case,
   * while paragraphs refer to Heading1.
   */
  name: string;
  /** Properties of the paragraph and of its text, each list in the order that the format demands. */
  paragraph: string;
  text: string;
}

/** In half-points. */
const size = (halfPoints: number) => `<w:sz w:val="${halfPoints}"/><w:szCs w:val="${halfPoints}"/>`;
/**
 * Replaces the font of East Asian characters only. Latin letters and digits in headings keep Times
 * New Roman from the defaults.
 */
const HEADING_FONT = '<w:rFonts w:eastAsia="黑体"/>';
/**
 * Keeps a heading from standing alone at the foot of a page.
 */
const KEEP_WITH_NEXT = "<w:keepNext/>";
const NO_INDENT = '<w:ind w:firstLineChars="0"/>';
const justified = (side: "both" | "center" | "left") => `<w:jc w:val="${side}"/>`;
/**
 * Counts from 0: level(0) is the first level in Word's navigation pane.
 */
const level = (outline: number) => `<w:outlineLvl w:val="${outline}"/>`;

/**
 * The numbers depend on each other. Text of size 24 is 12 pt, so the two characters of indent are
 * 24 pt, or 480 twentieths; whoever changes the size of BodyText has to change firstLine too. A
 * line of 360 with the rule auto is counted in 240ths of a line, which makes 1.5 lines.
 */
const LOOKS: readonly StyleLook[] = [
  {
    id: "BodyText",
    name: "Body Text",
    // Two characters, once in characters and once in twentieths of a point for those who only know these.
    paragraph: `<w:spacing w:line="360" w:lineRule="auto"/><w:ind w:firstLineChars="200" w:firstLine="480"/>${justified("both")}`,
    text: size(24),
  },
  {
    id: "Title",
    name: "Title",
    paragraph: `<w:spacing w:before="3600" w:after="480" w:line="360" w:lineRule="auto"/>${justified("center")}`,
    text: `${HEADING_FONT}<w:b/>${size(52)}`,
  },
  {
    id: "Subtitle",
    name: "Subtitle",
    paragraph: `<w:spacing w:before="120" w:after="120" w:line="360" w:lineRule="auto"/>${justified("center")}`,
    text: `${HEADING_FONT}<w:color w:val="595959"/>${size(24)}`,
  },
  {
    id: "Heading1",
    name: "heading 1",
    paragraph: `${KEEP_WITH_NEXT}<w:pageBreakBefore/><w:spacing w:before="480" w:after="360"/>${NO_INDENT}${justified("center")}${level(0)}`,
    text: `${HEADING_FONT}<w:b/>${size(36)}`,
  },
  {
    id: "Heading2",
    name: "heading 2",
    paragraph: `${KEEP_WITH_NEXT}<w:spacing w:before="360" w:after="240"/>${NO_INDENT}${justified("center")}${level(1)}`,
    text: `${HEADING_FONT}<w:b/>${size(32)}`,
  },
  {
    id: "TOCVolume",
    name: "TOC Volume",
    paragraph: `<w:spacing w:before="240" w:after="120"/>${NO_INDENT}${justified("left")}`,
    text: `${HEADING_FONT}<w:b/>${size(26)}`,
  },
  {
    id: "TOCEntry",
    name: "TOC Entry",
    paragraph: `<w:spacing w:after="80"/><w:ind w:left="420" w:firstLineChars="0"/>${justified("left")}`,
    text: size(23),
  },
];

export function docxStylesXml(): string {
  const fonts =
    '<w:rFonts w:ascii="Times New Roman" w:hAnsi="Times New Roman" w:cs="Times New Roman" w:eastAsia="宋体"/>';
  // Holds for whatever a style leaves open. Heading1, for example, sets only the space before and
  // after, and takes its line spacing of 360 from here.
  const defaults = [
    `<w:rPrDefault><w:rPr>${fonts}${size(24)}<w:lang w:val="en-US" w:eastAsia="zh-CN"/></w:rPr></w:rPrDefault>`,
    `<w:pPrDefault><w:pPr><w:spacing w:line="360" w:lineRule="auto"/>${justified("both")}</w:pPr></w:pPrDefault>`,
  ];
  // Each style in LOOKS is based on this one, so it has to exist under exactly this id. As the
  // default it also applies to paragraphs that name no style.
  const normal =
    '<w:style w:type="paragraph" w:default="1" w:styleId="Normal"><w:name w:val="Normal"/><w:qFormat/></w:style>';
  // Whoever presses Enter behind a heading in Word goes on in body text, because of w:next. Ids,
  // names and properties go in unescaped, as they are constants.
  const styles = LOOKS.map(
    ({ id, name, paragraph, text }) =>
      `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:basedOn w:val="Normal"/>` +
      `<w:next w:val="BodyText"/><w:qFormat/><w:pPr>${paragraph}</w:pPr><w:rPr>${text}</w:rPr></w:style>`,
  );
  // The format wants the defaults ahead of the styles.
  return `<w:styles xmlns:w="${W}"><w:docDefaults>${defaults.join("")}</w:docDefaults>${normal}${styles.join("")}</w:styles>`;
}
