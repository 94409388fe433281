export function* inGroups<Item>(items: readonly Item[], size: number): Generator<Item[]> {
  for (let start = 0; start < items.length; start += size) yield items.slice(start, start + size);
}

/** Waits for all of them even after one has failed, because what is still on its way can't be undone; then fails. */
export async function settleAll(tasks: readonly Promise<unknown>[]): Promise<void> {
  const outcomes = await Promise.allSettled(tasks);
  const failed = outcomes.find((outcome) => outcome.status === "rejected");
  if (failed) throw failed.reason;
}

/** Runs the task for every item, at most `limit` at a time. Results stand in the order of the items. */
export async function mapSideBySide<Item, Result>(
  items: readonly Item[],
  limit: number,
  task: (item: Item, at: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const left = items.entries();
  const worker = async () => {
    for (const [at, item] of left) results[at] = await task(item, at);
  };
  await Promise.all(Array.from({ length: limit }, worker));
  return results;
}
