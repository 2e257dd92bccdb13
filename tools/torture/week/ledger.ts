/** What people have written, and whether it was taken. Each text holds a number of its own, by which it is found again. */

const places = ["agent", "chat", "todo", "event", "goal"] as const;
export type Place = (typeof places)[number];
export type Found = Record<Place, readonly string[]>;

export function createLedger() {
  const written = new Map<string, { place: Place; isTaken: boolean; deed: string; isRefused(mark: string): boolean }>();

  return {
    /** Something new that somebody is about to write. Once its word has been taken it has to be there. */
    begin(
      place: Place,
      deed: string,
      isRefused: (mark: string) => boolean = () => false,
    ): { mark: string; taken(): void } {
      const entry = { place, isTaken: false, deed, isRefused };
      const mark = `「${written.size + 1}」`;
      written.set(mark, entry);
      return { mark, taken: () => void (entry.isTaken = true) };
    },
    /** What was taken is there once, and what was refused or broken off at most once. */
    async compare(read: () => Promise<Found>): Promise<string[]> {
      const due = Array.from(written, ([mark, entry]) => ({ mark, ...entry }));
      const found = await read();
      const counts = new Map<string, number>();
      for (const place of places) {
        for (const mark of found[place].flatMap((text) => [...new Set(text.match(/「\d+」/g))])) {
          counts.set(place + mark, (counts.get(place + mark) ?? 0) + 1);
        }
      }
      return due.flatMap(({ mark, place, isTaken, deed, isRefused }) => {
        const count = counts.get(place + mark) ?? 0;
        return count === 1 || (count === 0 && (!isTaken || isRefused(mark))) ? [] : [`${deed}${mark}：有 ${count} 份`];
      });
    },
  };
}
