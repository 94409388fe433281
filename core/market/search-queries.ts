/** What the web is asked about the market: who leads the lists, and what readers say about one book. */
import { askAll, QUESTION_SITE, type SearchQuery } from "../ai/web-search/search-batch.ts";

export function hotNovelRankingQueries(
  year: number,
  scope: { channel?: string; platform?: string; track?: string } = {},
): SearchQuery[] {
  const platform = scope.platform?.trim();
  const track = scope.track?.trim();
  const focus = track ? `（侧重赛道：${track}）` : "";
  return askAll(`整理当下热门网络小说榜单${focus}：需要书名、作者、平台、题材与热门原因`, [
    ...listQueries(year, platform, scope.channel),
    track ? `${track} ${year} 网文 爆款 新书 盘点` : `${year} 网文 爆款 新书 盘点`,
    track ? `${track} 小说 热门 排行榜` : "网络小说 排行榜 人气 完本 神作",
  ]);
}

function listQueries(year: number, platform: string | undefined, channel: string | undefined): string[] {
  if (platform) {
    return [
      `${platform} 热门小说 榜单`,
      `${platform} 爆款 书单`,
      `${platform} ${year} 新书 盘点`,
      `${platform} 完本 神作 口碑`,
    ];
  }
  return channel === "female"
    ? ["晋江文学城 金榜 热门", "番茄小说 女频 热榜 爆款", "起点女生网 热门小说", "知乎 盐选 女频 小说"]
    : ["起点中文网 月票榜 热门小说", "番茄小说 热榜 爆款书单", "晋江文学城 金榜 热门", "七猫 小说 畅销榜 热门"];
}

export function bookTeardownQueries(bookTitle: string): SearchQuery[] {
  const title = bookTitle.trim();
  return askAll(`《${title}》拆书分析：需要题材定位、金手指与主角设定、爽点结构、读者口碑与卖点`, [
    `${title} 小说 简介 内容梗概`,
    `${title} 主角 金手指 设定`,
    `${title} 评价 口碑 讨论`,
    `${title} 看点 爽点 卖点`,
    `${title} 怎么样 值得看 site:${QUESTION_SITE}`,
    `${title} 起点 番茄 晋江`,
  ]);
}
