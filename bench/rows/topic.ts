/** What the topic of a book costs: its promises held against a long volume, a new brief held against long reports. */
import { buildChapterEvidence } from "../../core/market/payoff/chapter-evidence.ts";
import { type PayoffSources, payoffPrecheck } from "../../core/market/payoff/precheck.ts";
import { checkPremiseText } from "../../core/market/topic/premise-check.ts";
import { longBookTexts } from "../book.ts";
import type { Row } from "../row.ts";

const PACK = "### 2.1 人物圣经\n- 主角：陆沉舟\n- 对手：欧阳无忌（院判）\n- 配角：阿尔·贝托\n- 配角：林中人";

const payoffCheck: Row = {
  id: "payoff-check",
  title: "the pack's promises against a book of one volume, besides reading it",
  bound: 100,
  growth: "linear",
  prepare(chapters) {
    // Made once, before the runs, so that they don't count the reading of the book. Chapters are
    // numbered from 1.
    const written = longBookTexts(chapters).chapters.map((text, at) => ({ index: at + 1, title: "", text }));
    // The same list stands for the planned and the written chapters: a volume that is written to
    // its end.
    const sources: PayoffSources = { markdown: PACK, volumeTitle: "正文", planned: written, written };
    return { run: () => [payoffPrecheck(sources), buildChapterEvidence(written)] };
  },
};

const REPORTS = 12;
const REPORT_LENGTH = 200_000;

const copyCheck: Row = {
  id: "copy-check",
  title: "a new brief against twelve reports of 200,000 characters",
  bound: 300,
  prepare(chapters) {
    const text = longBookTexts(chapters).chapters.join("");
    // Cuts the joined book into pieces side by side: 0 to 200,000, then 200,000 to 400,000, up to
    // 2,400,000. `slice` doesn't fail past the end, so a shorter book would quietly give short or
    // empty reports.
    const texts = Array.from({ length: REPORTS }, (_, at) => text.slice(at * REPORT_LENGTH, (at + 1) * REPORT_LENGTH));
    // 38 characters thirty times over, 1,140 in all.
    const brief = "## 一句话简介\n外卖员捡到一部能看到他人寿命的手机，从此每一单都是生死。\n".repeat(30);
    return { run: () => checkPremiseText(brief, { texts }) };
  },
};

export const TOPIC_ROWS = [payoffCheck, copyCheck];
