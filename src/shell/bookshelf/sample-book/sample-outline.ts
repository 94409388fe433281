/** The plan of the sample book: twelve chapters, of which the first three are written. */
import type { Outline, OutlineChapter } from "../../../../core/project/outline/outline-model.ts";
import { SAMPLE_TITLE } from "../known-books.ts";

/**
 * Chapters are numbered by position from `firstIndex`: 6 with four chapters gives 6 to 9, so the
 * next volume has to start at 10. The inspirations become one Markdown list.
 */
function volume(
  title: string,
  brief: string,
  inspiration: readonly string[],
  firstIndex: number,
  chapters: readonly (readonly [title: string, summary: string])[],
) {
  return {
    title,
    note: { free: [], brief, inspiration: inspiration.map((line) => `- ${line}`).join("\n") },
    chapters: chapters.map(
      ([chapterTitle, summary], at): OutlineChapter => ({ index: firstIndex + at, title: chapterTitle, summary }),
    ),
  };
}

/**
 * The volumes start at 1, 6 and 10, so the numbers run from 1 to 12 without a gap. A chapter added
 * to one volume shifts the start of those after it. The texts of the first three chapters are
 * joined to this plan by number alone, so reordering these would put a text under another title.
 * The premise states the number of chapters separately and must be changed along with it.
 */
export const SAMPLE_OUTLINE: Outline = {
  title: SAMPLE_TITLE,
  volumes: [
    volume(
      "第一卷 灯市口",
      "骆平从一盏不许点的马灯查到自己头上，确认七年前的十月十七，是他亲手忘掉的。",
      ["每点一盏灯，就少一件只有骆平自己知道的小事", "雨先到，人后到，真相最后到"],
      1,
      [
        ["修灯人", "骆平替一位老太太点亮儿子留下的煤油灯，照规矩忘掉了自己的一夜。"],
        ["雨夜来客", "许南乔冒雨送来哥哥许北川的马灯，只要修好，不许点亮。"],
        ["灯里的名字", "骆平在灯芯和油盘里认出自己的手艺和笔迹：「骆平，别点」，收灯人随即敲门。"],
        ["缺角的账本", "师父的旧账本缺了一角，许南乔拿出当年裹马灯的纸，两边正好对上。"],
        ["不亮的路灯", "馄饨摊的顾婶说，巷口的路灯是葛长庚自己拧灭的；骆平终于承认，他忘掉的就是师父失踪的那一夜。"],
      ],
    ),
    volume(
      "第二卷 收灯人",
      "骆平跟着被收走的坏灯走进长明行，找到师父，也找到秦望怕灯的缘故。",
      ["秦望越客气，屋里越冷"],
      6,
      [
        ["只收坏灯的人", "秦望开出三倍的价钱买马灯，骆平发现他只要坏的，亮过的一概不收。"],
        ["没有窗的铺子", "骆平以修灯师傅的身份混进长明行，看见满屋子已经点空的旧灯。"],
        ["点灯的老人", "替秦望点灯的人是葛长庚，他付掉了太多夜晚，已经不认得徒弟。"],
        ["炉膛里的火", "骆平从虎口的疤想明白，那一夜他从炉膛里抢出了马灯，而扔灯进去的人是秦望。"],
      ],
    ),
    volume(
      "第三卷 未点亮",
      "赶在拆街之前，让马灯在最多人看得见的时候亮一次。",
      ["最后一盏灯留着不点，让活着的人自己去想"],
      10,
      [
        ["拆街前夜", "秦望要在天亮前收走街上最后几盏灯，骆平挨家去喊，请街坊把灯都提到巷子里。"],
        ["最后一盏", "骆平当众点亮马灯，全街的人一起看见了七号仓库的放火人，守夜人的母亲坐在最前面。"],
        ["灯下客", "骆平忘掉了认识许南乔的那一夜，她站在门口重新说了一遍「修灯」；巷口的路灯，两个人留着没有点。"],
      ],
    ),
  ],
};
