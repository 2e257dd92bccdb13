/** How pages, phones and Cores call what an agent asks the person. Elsewhere it is asked, answered and settled. */
import type {
  ApprovalEvent,
  PendingRequests,
  PersonAnswer,
  PersonRequest,
  PlanModeEvent,
  RequestEvent,
  RequestEventOnWire,
  RequestKind,
  RiziroEvent,
} from "../messages";

interface Names {
  asked: RequestEventOnWire["type"];
  settled: RequestEventOnWire["type"];
  listed: keyof PendingRequests;
  /** The message that answers it. */
  answer: "agent:permission:respond" | "agent:ask-user:respond" | "agent:exit-plan-mode:respond";
}

/** The first kind stands above the others wherever several wait. */
const names: Readonly<Record<RequestKind, Names>> = {
  permission: {
    asked: "permission_request",
    settled: "permission_resolved",
    listed: "permissions",
    answer: "agent:permission:respond",
  },
  question: {
    asked: "ask_user_request",
    settled: "ask_user_resolved",
    listed: "askUsers",
    answer: "agent:ask-user:respond",
  },
  plan: {
    asked: "exit_plan_mode_request",
    settled: "exit_plan_mode_resolved",
    listed: "exitPlans",
    answer: "agent:exit-plan-mode:respond",
  },
};
const kinds = Object.keys(names) as RequestKind[];

export function toWire(event: ApprovalEvent): RequestEventOnWire | PlanModeEvent {
  if (event.type === "asked") {
    return { type: names[event.request.kind].asked, request: event.request } as RequestEventOnWire;
  }
  if (event.type !== "settled") return event;
  const { kind, requestId, behavior } = event;
  return { type: names[kind].settled, requestId, ...(kind === "permission" && { behavior }) } as RequestEventOnWire;
}

/** Undefined for all other events. Not every Core says of what kind a request is, but each by the event's name. */
export function fromWire(event: RiziroEvent): RequestEvent | undefined {
  const kind = kinds.find((one) => names[one].asked === event.type || names[one].settled === event.type);
  if (!kind) return undefined;
  if (names[kind].asked === event.type) {
    const { request } = event as { request: PersonRequest };
    return { type: "asked", request: { ...request, kind } as PersonRequest };
  }
  const { requestId, behavior = "deny" } = event as { requestId: string; behavior?: "allow" | "deny" };
  return { type: "settled", kind, requestId, behavior };
}

export const requestsIn = (pending: PendingRequests): PersonRequest[] =>
  kinds.flatMap((kind) => pending[names[kind].listed].map((request) => ({ ...request, kind }) as PersonRequest));

export const asPending = (requests: readonly PersonRequest[]): PendingRequests =>
  Object.fromEntries(
    kinds.map((kind) => [names[kind].listed, requests.filter((request) => request.kind === kind)]),
  ) as unknown as PendingRequests;

/** The message, and what it carries. */
export const answerOnWire = ({ kind, ...answer }: PersonAnswer) => ({ name: names[kind].answer, answer });

/** What stands before the person: the oldest request of each kind, and how many wait behind it. */
export const requestsInSight = (requests: readonly PersonRequest[]): { request: PersonRequest; waiting: number }[] =>
  kinds.flatMap((kind) => {
    const [request, ...others] = requests.filter((each) => each.kind === kind);
    return request ? [{ request, waiting: others.length }] : [];
  });
