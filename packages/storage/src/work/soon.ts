/**
 * For what many changes share: once asked for, it is done when all that goes on at this moment is, before the program waits
 * for anything again, and also when it ends instead.
 */
export function createSoon(work: () => void): () => void {
  let isPlanned = false;

  function run(): void {
    if (!isPlanned) return;
    isPlanned = false;
    process.off("exit", run);
    work();
  }

  return () => {
    if (isPlanned) return;
    isPlanned = true;
    setImmediate(run);
    process.once("exit", run);
  };
}
