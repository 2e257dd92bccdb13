import type { AskUserRequest, ExitPlanModeRequest, PermissionRequest } from "@riziro/shared/messages";
import {
  ASKED_BACK,
  isReply,
  optionsIn,
  saidToPermission,
  saidToPlan,
  type PersonRequest,
} from "@riziro/shared/permissions";
import { draftOfMessage, messageOfDraft } from "@riziro/shared/quotes";
import { mentionsOf } from "@riziro/shared/waiting-messages";
import { atom, useAtomValue, useStore } from "jotai";
import { useEffect, useMemo, useState } from "react";
import { aloud } from "../../../lib/aloud";
import { desktopAPI } from "../../../lib/desktop-api";
import { NOTICING_MS, writingSince } from "../../../lib/hands";
import type { Store } from "../../../state";
import { agentStateOf, noteAsking, removeRequest } from "../../../state/agents";
import { putBack, type DraftAtom } from "../../composer/draft";
import { newMessage } from "../sending/agent-message";
import { begunAnswerOf } from "./begun-answer";
import { noFeedback } from "./plan-banner";
import { answersByQuestion, answerTexts, nothingAnswered } from "./question-answers";

/**
 * What is written below a request is meant as the answer: behind the turn it would wait for ever, since the turn waits for
 * the answer. Of several the topmost is answered. Below
 * a call that waits for permission people also write what comes next, which waits its turn. Undefined when nothing is asked, and for a text that was begun before
 * anybody could read that.
 */
export function useAnswerInWords(sessionId: string, draft: DraftAtom) {
  const store = useStore();
  const { permissions, questions, plans } = useAtomValue(agentStateOf(sessionId).requests);
  const request: PersonRequest | undefined = permissions[0] ?? questions[0] ?? plans[0];
  const isWriting = useAtomValue(useMemo(() => atom((get) => get(draft) !== ""), [draft]));
  const requestId = request?.requestId;
  /** For which request the words in the field were begun. */
  const [begunFor] = useState(() => atom<string>());
  const isBegunForIt = useAtomValue(begunFor) === requestId;
  useEffect(() => {
    const shownAt = performance.now();
    let wasEmpty = store.get(draft) === "";
    return store.sub(draft, () => {
      const isEmpty = store.get(draft) === "";
      if (wasEmpty && !isEmpty) store.set(begunFor, writingSince() >= shownAt + NOTICING_MS ? requestId : undefined);
      wasEmpty = isEmpty;
    });
  }, [store, draft, begunFor, requestId]);
  if (!request || (isWriting && !isBegunForIt)) return undefined;
  const [placeholder, answer] =
    "toolName" in request
      ? [
          "回复“可以”或“不行”，可以接着写要怎么做；别的话排到本轮之后",
          (text: string) => answerPermission(request, text),
        ]
      : "questions" in request
        ? ["写下你的回答，发送后交给 Agent", (text: string) => answerQuestion(store, request, text)]
        : ["写下对计划的意见，发送后交给 Agent", (text: string) => answerPlan(store, request, text)];
  return {
    /** A quick hand sends before this is drawn anew. */
    isMeant: (text: string) => store.get(begunFor) === requestId && (!("toolName" in request) || isReply(text)),
    placeholder,
    send(text: string): void {
      noteAsking(sessionId);
      const taken = answer(text).then((isOver) => isOver && removeRequest(store, sessionId, request.requestId));
      void aloud("回答没有送达 Agent", taken).then((isTaken) => isTaken || putBack(store, draft, draftOfMessage(text)));
    },
  };
}

const idsOf = ({ requestId, sessionId, runId }: PersonRequest) => ({ requestId, sessionId, runId });

/** The three answer whether the request is over. */
async function answerPermission(request: PermissionRequest, text: string): Promise<boolean> {
  const said = saidToPermission(request, messageOfDraft(text));
  if (!said) throw new Error(ASKED_BACK);
  const { isWish, ...answer } = said;
  if (isWish) {
    // The agent must know what to do instead before the refusal lets it go on.
    const message = newMessage(text);
    const words = { userMessage: messageOfDraft(text), uuid: message.id, ...mentionsOf(message) };
    const manner = { interrupt: false, steers: true, beginsNone: true };
    await desktopAPI.queueAgentMessage({ sessionId: request.sessionId, ...words, ...manner });
  }
  await desktopAPI.respondPermission({ ...idsOf(request), ...answer });
  return true;
}

/** Answers the question that is shown. With the last one all answers go; until then the next one is shown. */
async function answerQuestion(store: Store, request: AskUserRequest, text: string): Promise<boolean> {
  const { questions } = request;
  const said = messageOfDraft(text);
  const begun = begunAnswerOf(request, nothingAnswered(request));
  const { answers, place } = store.get(begun);
  const { selected, customText, showCustom } = answers[place]!;
  const question = questions[place]!;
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
  if (next >= 0) {
    store.set(begun, { answers: given, place: next });
    return false;
  }
  await desktopAPI.respondAskUser({ ...idsOf(request), answers: answersByQuestion(questions, texts) });
  return true;
}

async function answerPlan(store: Store, request: ExitPlanModeRequest, text: string): Promise<boolean> {
  const said = messageOfDraft(text);
  const { isWriting, feedback } = store.get(begunAnswerOf(request, noFeedback));
  const begun = isWriting ? feedback.trim() : "";
  const answer = begun ? { action: "feedback" as const, feedback: `${begun}\n${said}` } : saidToPlan(said);
  if (!answer) throw new Error(ASKED_BACK);
  await desktopAPI.respondExitPlanMode({ ...idsOf(request), ...answer });
  return true;
}
