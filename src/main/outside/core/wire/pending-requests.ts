/** What waits for the person in the sessions of a Core. */
import { messageOf } from "@riziro/shared";
import type { CorePendingRequests } from "@riziro/shared/core";
import type { GoalProposal } from "@riziro/shared/messages";
import { callFor } from "./calls";
import type { Ask } from "./form";
import { listSessions } from "./new-sessions";

export async function pendingRequests(ask: Ask): Promise<Required<CorePendingRequests>> {
  // Both ways give a list of answers, the common request a list of one, so what follows need not
  // tell them apart. The error handler sits beside the first one and sees only failures of this
  // request; those of `inEachSession` go straight to the caller.
  const all = (await ask({ type: "pending_requests" }).then(
    (answer) => [answer],
    (error: unknown) => {
      if (messageOf(error).includes("unsupported command")) return inEachSession(ask);
      throw error;
    },
  )) as Partial<CorePendingRequests>[];
  // An answer may leave out any of the lists. Without the defaults, `flatMap` would put an
  // undefined entry among the requests.
  return {
    permissions: all.flatMap(({ permissions = [] }) => permissions),
    askUsers: all.flatMap(({ askUsers = [] }) => askUsers),
    exitPlans: all.flatMap(({ exitPlans = [] }) => exitPlans),
    goalProposals: all.flatMap(({ goalProposals = [] }) => goalProposals),
  };
}

export const goalProposals = async (ask: Ask): Promise<GoalProposal[]> => (await pendingRequests(ask)).goalProposals;

/** Older Cores know no other way. */
async function inEachSession(ask: Ask): Promise<unknown[]> {
  const sessions = await listSessions(ask);
  const name = "agent:get-pending-requests";
  // The answers keep the order of the sessions. One failing session fails the whole, so the person
  // is not shown a part as if it were everything.
  return Promise.all(sessions.map(({ id }) => ask(callFor("session", [name, [id]]))));
}
