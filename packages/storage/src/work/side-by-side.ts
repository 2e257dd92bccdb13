/**
 * The same work on many items, of which only so many are under way at a time. Its answers stand in the order of the items.
 * After a failure nothing more begins, and it is told when nothing is under way any more.
 */
export async function sideBySide<Item, Result>(
  items: Iterable<Item>,
  atOnce: number,
  work: (item: Item) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  // One list for all lanes: the first that fails ends it for the others too.
  const left = (function* () {
    yield* [...items].entries();
  })();
  const lanes = Array.from({ length: atOnce }, async () => {
    for (const [place, item] of left) results[place] = await work(item);
  });
  for (const lane of await Promise.allSettled(lanes)) if (lane.status === "rejected") throw lane.reason;
  return results;
}
