/**
 * Around the entries that they were asked for, models praise, sum up and recommend: 总评：7.7/10，改完可以发。 That is no entry of
 * its own, and doesn't belong to the last one either.
 */

const JUDGED = "(?:来[看说]|而言|评[价分]|建议|意见|结论|印象|感受|推荐).{0,2}";
const SUMMARY = `总[评分结]|小结|结论|(?:综合|总体|总的)(?:${JUDGED})?|整体${JUDGED}|(?:优先|最终|个人)?推荐(?:顺序)?`;
const PRAISE = "(?:本章|全章|整体|主要)?的?(?:亮点|优点|闪光点)|值得(?:保留|肯定).{0,4}|[做写]得好的.{0,4}";
const END = "\\s?(?:[：:，,（(—–]|[0-9.]{1,4}\\s?[/／分]|$)";
const SUMMARY_RE = new RegExp(`^(?:${SUMMARY})${END}`);
const PRAISE_RE = new RegExp(`^(?:${PRAISE})\\s?(?:[：:（(]|$)`);

/** For a line without its mark. 总体节奏快 is a point like others. */
export function sumsUp(line: string): boolean {
  return SUMMARY_RE.test(line);
}

/** For the title or the label of what is said. 亮点太少 finds fault. */
export function isOnAll(title: string): boolean {
  return sumsUp(title) || PRAISE_RE.test(title);
}
