import type { PendingRequests } from "../messages";

/** The sessions whose agents wait for the person. */
export const waitingSessions = ({ permissions, askUsers, exitPlans }: PendingRequests): ReadonlySet<string> =>
  new Set([...permissions, ...askUsers, ...exitPlans].map(({ sessionId }) => sessionId));
