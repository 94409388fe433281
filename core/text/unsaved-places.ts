/** How the author is told where he has typed something that is in no file yet. */

const NAMED = 3;

/** "第4章、第7章"; of more than three the first ones, and how many there are: "第4章、第7章、第9章等 5 处". */
export function namePlaces(places: readonly string[]): string {
  const named = places.slice(0, NAMED).join("、");
  return places.length > NAMED ? `${named}等 ${places.length} 处` : named;
}

/** For chapters that a model is to read. */
export function saveForModel(...indexes: readonly number[]): string {
  return `${namePlaces(indexes.map((index) => `第${index}章`))}有未保存的修改，AI 只看得到已保存的正文：请先保存，再点一次。`;
}

/** For what would write there. */
export function saveFirst(places: readonly string[]): string {
  return `${namePlaces(places)}有未保存的修改：请先保存或取消，再点一次。`;
}
