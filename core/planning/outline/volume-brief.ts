/** Replies that say where a volume goes. */
import { normalizeMetaLine } from "../../project/outline/chapter-header.ts";
import { generatedText } from "../../text/generated-prose.ts";
import { splitLines } from "../../text/lines.ts";

const LEAD_IN_RE = /^(?:(?:修改|调整|改写)后的?|新的?)?\s*(?:本卷的?)?\s*/;
const OWN_LABEL_RE = /^卷?走向\s*[:：]/;
const OTHER_LABEL_RE = /^(?:建议章数|节奏相位|原作(?:剧情)?进度|卷灵感)\s*[:：]/;

/**
 * A volume's direction. Requests show it under its label, beside the other fields, and models like to copy these: in the
 * outline each stands under a label already.
 */
export function readBrief(reply: string): string {
  return splitLines(generatedText(reply))
    .flatMap((line) => {
      const plain = normalizeMetaLine(line, LEAD_IN_RE);
      if (OTHER_LABEL_RE.test(plain)) return [];
      return OWN_LABEL_RE.test(plain) ? [plain.replace(OWN_LABEL_RE, "").trim()] : [line];
    })
    .join("\n")
    .trim();
}
