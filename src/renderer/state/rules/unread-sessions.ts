// A finished run leaves its session unread: in the memory of the page, and as a mark that the session store keeps. In
// the mode "manual" only the user takes that away, in the mode "auto" looking at the session does.

export type ReadConfirmation = "manual" | "auto";

interface ModeChange {
  from: ReadConfirmation;
  to: ReadConfirmation;
  memoryUnreadIds: Iterable<string>;
  persistedUnreadIds: Iterable<string>;
  confirmedReadIds?: Iterable<string>;
}

/** What must be stored, and what the page must add and forget, so that a change of the mode loses no mark. */
export function planUnreadModeTransition({ from, to, confirmedReadIds = [], ...unread }: ModeChange) {
  const inMemory = new Set(unread.memoryUnreadIds);
  const persisted = new Set(unread.persistedUnreadIds);
  const confirmed = new Set(confirmedReadIds);
  const isToManual = from !== to && to === "manual";
  const isToAuto = from !== to && to === "auto";
  return {
    persistUnreadIds: isToManual ? [...inMemory].filter((id) => !persisted.has(id)) : [],
    seedMemoryUnreadIds: isToAuto ? [...persisted].filter((id) => !inMemory.has(id) && !confirmed.has(id)) : [],
    clearMemoryUnreadIds: isToAuto ? [...inMemory].filter((id) => confirmed.has(id)) : [],
  };
}

export const doesLookingConfirm = (mode: ReadConfirmation) => mode === "auto";
