import type { AskUserRequest, ExitPlanModeRequest, PermissionRequest, RequestKind } from "@riziro/shared/messages";
import {
  ASKED_BACK,
  byKind,
  isAnswer,
  isReply,
  meaningOf,
  optionsIn,
  requestsInSight,
  saidToPermission,
  saidToPlan,
  type PersonRequest,
} from "@riziro/shared/permissions";
import { messageOfDraft } from "@riziro/shared/quotes";
import { mentionsOf, type AgentMessage } from "@riziro/shared/waiting-messages";
import { atom, useAtomValue, useStore, type PrimitiveAtom } from "jotai";
import { useEffect, useMemo } from "react";
import { aloud } from "../../../lib/aloud";
import { desktopAPI } from "../../../lib/desktop-api";
import { NOTICING_MS, writingSince } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { agentStateOf, answerRequest, noteAsking } from "../../../state/agents";
import type { DraftAtom } from "../../composer/draft";
import { buildMessageText, releaseFiles } from "../sending/agent-message";
import { sendDraft, type Way } from "../sending/send-draft";
import { begunAnswerOf } from "./begun-answer";
import { noFeedback } from "./plan-banner";
import { answersByQuestion, answerTexts, nothingAnswered } from "./question-answers";

/** By draft, for which request its words were begun. */
const begunFors = new WeakMap<DraftAtom, PrimitiveAtom<string | undefined>>();
function begunForOf(draft: DraftAtom): PrimitiveAtom<string | undefined> {
  const begunFor = begunFors.get(draft) ?? atom<string>();
  begunFors.set(draft, begunFor);
  return begunFor;
}

function useBegunFor(draft: DraftAtom, requestId: string | undefined): PrimitiveAtom<string | undefined> {
  const store = useStore();
  const begunFor = begunForOf(draft);
  useEffect(() => {
    const shownAt = performance.now();
    let wasEmpty = store.get(draft) === "";
    return store.sub(draft, () => {
      const isEmpty = store.get(draft) === "";
      if (wasEmpty && !isEmpty) store.set(begunFor, writingSince() >= shownAt + NOTICING_MS ? requestId : undefined);
      wasEmpty = isEmpty;
    });
  }, [store, draft, begunFor, requestId]);
  return begunFor;
}

const topmost = (requests: readonly PersonRequest[]) => requestsInSight(requests)[0]?.request;

/**
 * What is written below a request is meant as the answer: behind the turn it would wait for ever, since the turn waits for
 * the answer. Of several the topmost is answered. Below a call that waits for permission people also write what comes next,
 * which waits its turn. Undefined when nothing is asked, and for a text that was begun before anybody could read that.
 */
export function useAnswerInWords(sessionId: string, draft: DraftAtom) {
  const store = useStore();
  const request = topmost(useAtomValue(agentStateOf(sessionId).requests));
  const isWriting = useAtomValue(useMemo(() => atom((get) => get(draft) !== ""), [draft]));
  const requestId = request?.requestId;
  const begunFor = useBegunFor(draft, requestId);
  const isBegunForIt = useAtomValue(begunFor) === requestId;
  if (!request || (isWriting && !isBegunForIt)) return undefined;

  async function give(_: Store, __: string, message: AgentMessage): Promise<boolean> {
    noteAsking(sessionId);
    const taken = answer(request!, store, message).then(() => releaseFiles(message));
    return aloud("回答没有送达 Agent", taken);
  }
  return {
    /** A quick hand sends before this is drawn anew. Files alone say nothing, and commands are none; a path is no command. */
    isMeant: (text: string) =>
      store.get(begunFor) === requestId &&
      text.trim() !== "" &&
      !/^\/[a-z][^\s/]*(?:\s|$)/.test(text) &&
      (request.kind !== "permission" || isReply(text)),
    placeholder: placeholderBelow[request.kind],
    /** With the draft's files. */
    send: (text: string) => void sendDraft(store, sessionId, text, give),
  };
}

/**
 * A yes or no that was begun before anybody could read the request is no answer to it, and later it would answer whatever the
 * agent asks then: it returns, and counts when it is sent once more. Undefined for other words.
 */
export function returnIfEarly(store: Store, sessionId: string, draft: DraftAtom, text: string): Way | undefined {
  const requestId = topmost(store.get(agentStateOf(sessionId).requests))?.requestId;
  if (!requestId || !["yes", "always", "no", "wait"].includes(meaningOf(text))) return undefined;
  return async () => {
    toast.warning("这句话比上面的请求先写，没有算作回答", { description: "请看过请求，再发送一次" });
    setTimeout(() => store.set(begunForOf(draft), requestId), NOTICING_MS);
    return false;
  };
}

const placeholderBelow: Readonly<Record<RequestKind, string>> = {
  permission: "回复“可以”或“不行”，可以接着写要怎么做；别的话排到本轮之后",
  question: "写下你的回答，发送后交给 Agent",
  plan: "写下对计划的意见，发送后交给 Agent",
};

/** The agent must have read what is more than a yes or no before the answer lets it go on: what to do instead, and files. */
async function tellAgent(store: Store, sessionId: string, message: AgentMessage): Promise<void> {
  const userMessage = await buildMessageText(store, sessionId, message);
  const manner = { interrupt: false, steers: true, beginsNone: true };
  await desktopAPI.queueAgentMessage({ sessionId, userMessage, uuid: message.id, ...mentionsOf(message), ...manner });
}

async function answerPermission(request: PermissionRequest, store: Store, message: AgentMessage): Promise<void> {
  const said = saidToPermission(request, messageOfDraft(message.text));
  if (!said) throw new Error(ASKED_BACK);
  const { isWish, ...answer } = said;
  if (isWish || message.attachments.length > 0) await tellAgent(store, request.sessionId, message);
  await answerRequest<"permission">(store, request, answer);
}

/** Answers the question that is shown. With the last one all answers go; until then the next one is shown. */
async function answerQuestion(request: AskUserRequest, store: Store, message: AgentMessage): Promise<void> {
  const { questions } = request;
  const said = messageOfDraft(message.text);
  const begun = begunAnswerOf(request, nothingAnswered(request));
  const { answers, place } = store.get(begun);
  const { selected, customText, showCustom } = answers[place]!;
  const question = questions[place]!;
  if (!isAnswer(question, said)) throw new Error(ASKED_BACK);
  if (message.attachments.length > 0) await tellAgent(store, request.sessionId, message);
  const named = optionsIn(question, said);
  // What they have ticked and written there is part of the answer.
  const own = [showCustom && customText.trim(), named.length === 0 && said].filter(Boolean).join("\n");
  const given = answers.with(place, {
    selected: named.length === 0 || question.multiSelect ? [...selected, ...named] : named,
    customText: own,
    showCustom: own !== "",
  });
  const texts = answerTexts(questions, given);
  const next = texts.indexOf("");
  if (next >= 0) store.set(begun, { answers: given, place: next });
  else await answerRequest<"question">(store, request, { answers: answersByQuestion(questions, texts) });
}

async function answerPlan(request: ExitPlanModeRequest, store: Store, message: AgentMessage): Promise<void> {
  const said = messageOfDraft(message.text);
  const { isWriting, feedback } = store.get(begunAnswerOf(request, noFeedback));
  const begun = isWriting ? feedback.trim() : "";
  const answer = begun ? { action: "feedback" as const, feedback: `${begun}\n${said}` } : saidToPlan(said);
  if (!answer) throw new Error(ASKED_BACK);
  if (message.attachments.length > 0) await tellAgent(store, request.sessionId, message);
  await answerRequest<"plan">(store, request, answer);
}

const answer = byKind<Promise<void>, [Store, AgentMessage]>({
  permission: answerPermission,
  question: answerQuestion,
  plan: answerPlan,
});
