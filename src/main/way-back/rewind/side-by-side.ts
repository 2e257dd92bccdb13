const AT_ONCE = 16;

/** For work on many files: each waits for the disk, and few are in memory at a time. Nothing goes on after a failure. */
export async function sideBySide<Item, Result>(items: readonly Item[], work: (item: Item) => Promise<Result>) {
  const results: Result[] = [];
  for (let at = 0; at < items.length; at += AT_ONCE) {
    for (const outcome of await Promise.allSettled(items.slice(at, at + AT_ONCE).map(work))) {
      if (outcome.status === "rejected") throw outcome.reason;
      results.push(outcome.value);
    }
  }
  return results;
}
