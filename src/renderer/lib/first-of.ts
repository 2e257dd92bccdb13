/** The first index that is meant, where all behind it are meant too; the count when none is. */
export function firstOf(count: number, isMeant: (index: number) => boolean): number {
  let [low, high] = [0, count];
  while (low < high) {
    const middle = (low + high) >> 1;
    if (isMeant(middle)) high = middle;
    else low = middle + 1;
  }
  return low;
}
