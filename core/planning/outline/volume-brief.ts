/** A volume's direction as a model answers it. Requests show it under labels, and models like to copy these. */
import { normalizeMetaLine } from "../../project/outline/chapter-header.ts";
import { stripCodeFence } from "../../text/code-fence.ts";
import { splitLines } from "../../text/lines.ts";

const OWN_LABEL_RE = /^卷?走向\s*[:：]/;
const OTHER_LABEL_RE = /^(?:建议章数|节奏相位|原作(?:剧情)?进度|卷灵感)\s*[:：]/;

/** The text alone: in the outline it stands under a label of its own, and beside the other fields. */
export function readBrief(reply: string): string {
  return splitLines(stripCodeFence(reply))
    .flatMap((line) => {
      const plain = normalizeMetaLine(line, /^本卷的?\s*/);
      if (OTHER_LABEL_RE.test(plain)) return [];
      return OWN_LABEL_RE.test(plain) ? [plain.replace(OWN_LABEL_RE, "").trim()] : [line];
    })
    .join("\n")
    .trim();
}
