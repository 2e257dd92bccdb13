/** What strangers do is written down, but not as often as they do it: a flood would push all else out of the log. */
const MINUTE_MS = 60_000;
const MOST_LINES = 20;

export type VisitorLog = ReturnType<typeof createVisitorLog>;

export function createVisitorLog(now = Date.now) {
  let since = now();
  let told = new Set<string>();
  let untold = 0;

  return function note(line: string): void {
    if (now() - since >= MINUTE_MS) {
      if (untold > 0) console.warn(`[Remote] 另有 ${untold} 次陌生连接未逐条记录`);
      since = now();
      told = new Set();
      untold = 0;
    }
    if (told.has(line) || told.size >= MOST_LINES) untold += 1;
    else {
      told.add(line);
      console.info(line);
    }
  };
}
