interface Candidate {
  readonly id: string;
}

/** The candidates that were used last come first, the others keep their order. */
export function inOrderOfUse<Each extends Candidate>(candidates: readonly Each[], mru: readonly string[]): Each[] {
  const used = [...new Set(mru)].flatMap((key) => candidates.find(({ id }) => id === key) ?? []);
  return [...used, ...candidates.filter((candidate) => !used.includes(candidate))];
}

/** The place of the candidate that is next in that order, round at either end. -1 when there is none. */
export function cycleSwitcherCandidates(
  candidates: readonly Candidate[],
  currentId: string | null,
  mru: readonly string[],
  step: 1 | -1,
): number {
  const order = inOrderOfUse(candidates, mru);
  const place = order.findIndex(({ id }) => id === currentId);
  const next = place < 0 && step < 0 ? order.length - 1 : place + step;
  return candidates.indexOf(order[(next + order.length) % order.length]!);
}
