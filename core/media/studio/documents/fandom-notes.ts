/** What the archive of the source work needs beside its text: whether research is at hand, and how to fill it in. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";

const DAY_MS = 86_400_000;

type Research = StudioState["fandomResearch"];

function fandomResearchChip({ exists, usable, origin, savedAt }: Research, now = Date.now()): string {
  if (!exists) {
    return "检索底稿：无。开启「联网检索」生成成功后，底稿会自动存进素材箱；无检索能力的供应商可手填一份。";
  }
  if (!usable) {
    return "检索底稿：素材箱里有文件，但还没填够（至少 3 条「- 」开头的事实行），本次生成不会复用它。";
  }
  const from = origin === "search" ? "联网检索" : "手动填写";
  const saved = Date.parse(savedAt);
  const days = Math.max(0, Math.floor((now - saved) / DAY_MS));
  const age = Number.isNaN(saved) ? "" : days === 0 ? " · 今天" : ` · ${days} 天前`;
  return `检索底稿：已就绪（${from}${age}）。开启联网检索生成原作档案时会先问复用；复用即免一次检索费。`;
}

export function fandomNotes(research: Research): Markup {
  return html`<div class="fandom-notes">
    <p class="fandom-research${research.usable && " is-ready"}">${fandomResearchChip(research)}</p>
    ${fandomGuideBlock()}
  </div>`;
}

function fandomGuideBlock(): Markup {
  return html`<details class="fandom-guide">
      <summary>怎么填这份档案</summary>
      <p>同人专用：这里登记原作人物与设定，是全书生成内容的锚；非同人项目可忽略本文件。</p>
      <p>填好「原著名称」后可让 AI 起草名单与设定；「改编说明」可加一行「穿越时点：…」（穿越/重生同人的「先知」截止）；「原作关键事件」逐行写「事件名：一句话剧情」，命中的章会注入。</p>
    </details>`;
}
