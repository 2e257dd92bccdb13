/**
 * To show a file a page asks several things of it, one after the other: what it is, then what stands in it. They are answered
 * from one reading, unless the Core tells of a change meanwhile.
 */
const TOGETHER_MS = 2000;

export type RecentReadings<Content> = ReturnType<typeof createRecentReadings<Content>>;

export function createRecentReadings<Content>() {
  const recent = new Map<string, Promise<Content>>();
  return {
    read(key: string, read: () => Promise<Content>): Promise<Content> {
      const known = recent.get(key);
      if (known) return known;
      const reading = read();
      recent.set(key, reading);
      const drop = () => void (recent.get(key) === reading && recent.delete(key));
      reading.then(() => setTimeout(drop, TOGETHER_MS).unref(), drop);
      return reading;
    },
    forget: () => recent.clear(),
  };
}
