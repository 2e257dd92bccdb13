/** What is written on a phone while an agent asks something answers it, as it does below the request on a page. */
import {
  answerIn,
  ASKED_BACK,
  isReply,
  saidToPermission,
  saidToPlan,
  type PersonRequest,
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
    if (payload.kind !== "riziro_event") return;
    const { event } = payload;
    if ("request" in event) shownAt.set(event.request.requestId, Date.now());
    else if ("requestId" in event && event.requestId) {
      shownAt.delete(event.requestId);
      begun.delete(event.requestId);
    }
  });

  async function topmost(sessionId: string): Promise<PersonRequest | undefined> {
    const { permissions, askUsers, exitPlans } = await person.pendingRequests();
    const isMeant = (request: PersonRequest) => request.sessionId === sessionId;
    return permissions.find(isMeant) ?? askUsers.find(isMeant) ?? exitPlans.find(isMeant);
  }

  async function answerProposal({ sessionId, userMessage }: TextMessage): Promise<void> {
    const proposal = (await goals.proposals()).find((one) => one.sessionId === sessionId);
    const said = proposal && saidToPermission({}, userMessage);
    if (said && !said.isWish) await goals.answerProposal(proposal.id, said.behavior === "allow");
  }

  /** False when the message is no answer. Throws when it says neither yes nor no. */
  return async function answer(message: TextMessage): Promise<boolean> {
    const { sessionId, userMessage: text } = message;
    const request = await topmost(sessionId);
    if (!request) {
      // An idle session hears it with its next turn.
      if (runs.isRunning(sessionId)) await answerProposal(message);
      return false;
    }
    const { requestId, runId } = request;
    const response = { requestId, sessionId, runId };
    const isRead = Date.now() - (shownAt.get(requestId) ?? 0) > NOTICING_MS;
    if ("questions" in request) {
      const answers = [...(begun.get(requestId) ?? [])];
      answers.push(answerIn(request.questions[answers.length]!, text));
      if (answers.length < request.questions.length) begun.set(requestId, answers);
      else {
        const given = request.questions.map(({ question }, place) => [question, answers[place]!] as const);
        await person.answerQuestions({ ...response, answers: Object.fromEntries(given) });
      }
      return true;
    }
    // Below a call people also write what comes next.
    if ("toolName" in request && !isReply(text)) return false;
    if ("toolName" in request) {
      const said = saidToPermission(request, text);
      if (!said) throw new Error(ASKED_BACK);
      const { isWish, ...decision } = said;
      if (decision.behavior === "allow" && !isRead) throw new Error(READ_FIRST);
      // The agent must know what to do instead before the refusal lets it go on.
      if (isWish) {
        const manner = { interrupt: false, steers: true, beginsNone: true };
        await person.join({ sessionId, userMessage: text, uuid: message.uuid, ...manner });
      }
      await person.answerPermission({ ...response, ...decision });
      return true;
    }
    const said = saidToPlan(text);
    if (!said) throw new Error(ASKED_BACK);
    if (said.action === "approve_edit" && !isRead) throw new Error(READ_FIRST);
    await person.answerPlan({ ...response, ...said });
    return true;
  };
}
