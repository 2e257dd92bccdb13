/**
 * A line that breaks takes the answer to a command along, and the phone sends the command again. What has been done is
 * not done twice; what was refused may be tried anew.
 */
const MOST_REMEMBERED = 500;

export function createOnce() {
  const done = new Map<string, Promise<void>>();

  return function once(key: string, work: () => unknown): Promise<void> {
    const known = done.get(key);
    if (known) return known;
    const outcome = (async () => {
      await work();
    })();
    done.set(key, outcome);
    outcome.catch(() => done.delete(key));
    if (done.size > MOST_REMEMBERED) done.delete(done.keys().next().value!);
    return outcome;
  };
}
