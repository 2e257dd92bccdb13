/** For a list that begins with those that meet the condition. */
export function lastIndexWhere<Item>(items: readonly Item[], meets: (item: Item) => boolean): number {
  let [start, end] = [0, items.length];
  while (start < end) {
    const middle = (start + end) >> 1;
    if (meets(items[middle]!)) start = middle + 1;
    else end = middle;
  }
  return start - 1;
}
