interface Soon {
  plan(): void;
  /** At once, if it is planned. */
  hurry(): void;
}

/**
 * For what many changes share: it is done when all that goes on at this moment is, before the program waits for anything
 * again, and also when it ends instead.
 */
export function createSoon(work: () => void): Soon {
  let planned: NodeJS.Immediate | undefined;

  function hurry(): void {
    if (!planned) return;
    clearImmediate(planned);
    planned = undefined;
    process.off("exit", hurry);
    work();
  }

  return {
    plan() {
      if (planned) return;
      planned = setImmediate(hurry);
      process.once("exit", hurry);
    },
    hurry,
  };
}
