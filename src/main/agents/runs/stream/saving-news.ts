import type { SavingListener } from "../../../workplace/sessions";

const QUIET_MS = 1_000;

/**
 * The steps of a turn are stored one after another, and each would be told twice, while the agent works. A session whose
 * next step comes soon stays "pending"; trouble is told at once.
 */
export function createSavingNews(tell: SavingListener): SavingListener {
  const savedSoon = new Map<string, NodeJS.Timeout>();
  return (sessionId, status, message) => {
    const timer = savedSoon.get(sessionId);
    clearTimeout(timer);
    savedSoon.delete(sessionId);
    const tellSaved = () => (savedSoon.delete(sessionId), tell(sessionId, "saved"));
    if (status === "saved") savedSoon.set(sessionId, setTimeout(tellSaved, QUIET_MS).unref());
    else if (status === "failed" || !timer) tell(sessionId, status, message);
  };
}
