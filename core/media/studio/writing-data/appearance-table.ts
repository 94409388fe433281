/** Who appears in which of the latest chapters, and who has been away for too long. */
import type { StudioState } from "../../../studio/studio-protocol.ts";
import { html, type Markup } from "../../../text/markup.ts";
import { growing } from "../../shared/growing-list.ts";

const CHAPTERS_SHOWN = 30;
const ROWS_AT_ONCE = 30;

type Appearances = StudioState["appearances"];

const levelOf = (mentions: number) => (mentions === 0 ? 0 : mentions <= 2 ? 1 : mentions <= 5 ? 2 : 3);

export function appearanceTable(appearances: Appearances, written: readonly number[]): Markup {
  const chapters = written.slice(-CHAPTERS_SHOWN);
  const missing = new Set(appearances.warnings.map(({ name }) => name));
  const rows = [...appearances.characters].sort((a, b) => b.totalMentions - a.totalMentions);
  const draw = (at: number) => {
    const row = rows[at];
    return row
      ? drawRow(row, chapters, missing.has(row.name) ? appearances.currentIndex - row.lastChapter : 0)
      : html``;
  };
  return html`<section class="card">
    <h2>人物出场热力图</h2>
    ${
      rows.length === 0
        ? html`<p class="data-empty">在实体词表里登记人物后，这里会显示每章出场热力图（单字名不参与统计，可给人物加二字别名）。</p>`
        : html`<div class="heat-scroll"><table class="heat"><thead><tr><th class="heat-name" scope="col">人物</th>${chapters.map((index) => html`<th scope="col">${index}</th>`)}</tr></thead><tbody${growing("appearances", { count: rows.length, draw, portion: ROWS_AT_ONCE })}></tbody></table></div><p class="data-note">行：人物（按提及次数降序）；列：最近 ${chapters.length} 个已成文章节。色越深提及越多。</p>`
    }
  </section>`;
}

/** `absent`: for how many chapters, when that is too long. */
function drawRow(row: Appearances["characters"][number], chapters: readonly number[], absent: number): Markup {
  const { name, status, deathChapter, perChapter } = row;
  const isDead = status === "死亡" || deathChapter !== null;
  return html`<tr class="${isDead && "deceased"}${absent > 0 && " warned"}"><th class="heat-name" scope="row">${name}${isDead && "（死亡）"}${absent > 0 && html`<small> 已 ${absent} 章未出场</small>`}</th>${chapters.map(
    (index) => {
      const count = perChapter[index] ?? 0;
      return html`<td class="heat-cell h${levelOf(count)}" title="${name} 第${index}章 · ${count > 0 ? `出现 ${count} 次` : "未出场"}"></td>`;
    },
  )}</tr>`;
}

export function absentList({ warnings, currentIndex, warnAfter }: Appearances): Markup {
  return html`<section class="card">
    <h2>未出场预警</h2>
    ${
      warnings.length === 0
        ? html`<p class="data-empty">没有人物达到「${warnAfter} 章未出场」预警线（已故人物不预警）。</p>`
        : html`<ul class="absent-list">${warnings.map(
            ({ name, lastChapter }) =>
              html`<li><strong>${name}</strong> 已 ${currentIndex - lastChapter} 章未出场（最后出场：第${lastChapter}章）</li>`,
          )}</ul>`
    }
  </section>`;
}
