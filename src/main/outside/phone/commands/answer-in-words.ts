/** What is written on a phone while an agent asks something answers it, as it does below the request on a page. */
import {
  answerIn,
  ASKED_BACK,
  fromWire,
  isReply,
  requestsInSight,
  saidTo,
  saidToPermission,
} from "@riziro/shared/permissions";
import type { TextMessage } from "../../core";
import type { PhonePorts } from "../ports";

/** Who agrees sooner has not read the request yet. */
const NOTICING_MS = 2000;
const READ_FIRST = "Agent 刚刚提出一个请求，这句话没有算作回答。请看过请求，再发送一次。";

export function createAnswersInWords({ runs, person, goals }: Pick<PhonePorts, "runs" | "person" | "goals">) {
  const shownAt = new Map<string, number>();
  /** By request, to its questions in their order. */
  const begun = new Map<string, string[]>();
  runs.follow((_, payload) => {
    const event = payload.kind === "riziro_event" ? fromWire(payload.event) : undefined;
    if (event?.type === "asked") shownAt.set(event.request.requestId, Date.now());
    else if (event) for (const known of [shownAt, begun]) known.delete(event.requestId);
  });

  async function answerProposal({ sessionId, userMessage }: TextMessage): Promise<void> {
    const proposal = (await goals.proposals()).find((one) => one.sessionId === sessionId);
    const said = proposal && saidToPermission({}, userMessage);
    if (said && !said.isWish) await goals.answerProposal(proposal.id, said.behavior === "allow");
  }

  /** False when the message is no answer. Throws when it says neither yes nor no. */
  return async function answer(message: TextMessage): Promise<boolean> {
    const { sessionId, userMessage: text } = message;
    const requests = (await person.pendingRequests()).filter((one) => one.sessionId === sessionId);
    const request = requestsInSight(requests)[0]?.request;
    if (!request) {
      // An idle session hears it with its next turn.
      if (runs.isRunning(sessionId)) await answerProposal(message);
      return false;
    }
    // Below a call people also write what comes next.
    if (request.kind === "permission" && !isReply(text)) return false;
    const { requestId } = request;
    const answers = begun.get(requestId) ?? [];
    const said = saidTo(request, text, answers);
    if (!said) throw new Error(ASKED_BACK);
    if (said.isYes && Date.now() - (shownAt.get(requestId) ?? 0) < NOTICING_MS) throw new Error(READ_FIRST);
    if (request.kind === "question" && answers.length + 1 < request.questions.length) {
      begun.set(requestId, [...answers, answerIn(request.questions[answers.length]!, text)]);
      return true;
    }
    if (said.isWish) {
      const manner = { interrupt: false, steers: true, beginsNone: true };
      await person.join({ sessionId, userMessage: text, uuid: message.uuid, ...manner });
    }
    await person.answer(said.answer);
    return true;
  };
}
