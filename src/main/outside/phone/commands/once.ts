/**
 * A line that breaks takes the answer to a command along, and the phone sends the command again. What has been done is
 * not done twice, and answered the same; what was refused may be tried anew.
 */
const MOST_REMEMBERED = 500;

export type Once = ReturnType<typeof createOnce>;

export function createOnce() {
  const done = new Map<string, Promise<unknown>>();

  return function once<Answer>(key: string, work: () => Answer | Promise<Answer>): Promise<Answer> {
    const known = done.get(key) as Promise<Answer> | undefined;
    if (known) return known;
    const outcome = (async () => work())();
    done.set(key, outcome);
    outcome.catch(() => done.delete(key));
    if (done.size > MOST_REMEMBERED) done.delete(done.keys().next().value!);
    return outcome;
  };
}
