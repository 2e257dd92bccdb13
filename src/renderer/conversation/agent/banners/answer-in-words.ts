import type { AskUserRequest, ExitPlanModeRequest } from "@riziro/shared/messages";
import { optionsIn, verdictIn } from "@riziro/shared/permissions";
import { draftOfMessage, messageOfDraft } from "@riziro/shared/quotes";
import { atom, useAtomValue, useStore } from "jotai";
import { useEffect, useMemo, useState } from "react";
import { aloud } from "../../../lib/aloud";
import { desktopAPI } from "../../../lib/desktop-api";
import { NOTICING_MS, writingSince } from "../../../lib/hands";
import type { Store } from "../../../state";
import { agentStateOf, noteAsking, removeRequest } from "../../../state/agents";
import { putBack, type DraftAtom } from "../../composer/draft";
import { begunAnswerOf } from "./begun-answer";
import { answersByQuestion, answerTexts, nothingAnswered } from "./question-answers";

/**
 * What is written below a question or a plan is meant as the answer: behind the turn it would wait for ever, since the
 * turn waits for the answer. Undefined when nothing is asked, and for a text that was begun before anybody could read that.
 */
export function useAnswerInWords(sessionId: string, draft: DraftAtom) {
  const store = useStore();
  const { questions, plans } = useAtomValue(agentStateOf(sessionId).requests);
  const request = questions[0] ?? plans[0];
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
  const isQuestion = "questions" in request;
  return {
    /** A quick hand sends before this is drawn anew. */
    isMeant: () => store.get(begunFor) === requestId,
    placeholder: isQuestion ? "写下你的回答，发送后交给 Agent" : "写下对计划的意见，发送后交给 Agent",
    send(text: string): void {
      noteAsking(sessionId);
      const said = messageOfDraft(text);
      const answer = isQuestion ? answerQuestion(store, request, said) : answerPlan(store, request, said);
      void aloud("回答没有送达 Agent", answer).then(
        (isTaken) => isTaken || putBack(store, draft, draftOfMessage(text)),
      );
    },
  };
}

/** Answers the question that is shown. With the last one all answers go; until then the next one is shown. */
async function answerQuestion(store: Store, request: AskUserRequest, said: string): Promise<void> {
  const { questions, requestId, sessionId, runId } = request;
  const begun = begunAnswerOf(request, nothingAnswered(request));
  const { answers, place } = store.get(begun);
  const selected = optionsIn(questions[place]!, said);
  const isOwn = selected.length === 0;
  const given = answers.with(place, { selected, customText: isOwn ? said : "", showCustom: isOwn });
  const texts = answerTexts(questions, given);
  const next = texts.indexOf("");
  if (next >= 0) return store.set(begun, { answers: given, place: next });
  await desktopAPI.respondAskUser({ requestId, sessionId, runId, answers: answersByQuestion(questions, texts) });
  removeRequest(store, sessionId, requestId);
}

async function answerPlan(store: Store, request: ExitPlanModeRequest, said: string): Promise<void> {
  const { requestId, sessionId, runId } = request;
  const verdict = verdictIn(said);
  const action = verdict === "deny" ? "deny" : verdict ? "approve_edit" : "feedback";
  await desktopAPI.respondExitPlanMode({ requestId, sessionId, runId, action, ...(!verdict && { feedback: said }) });
  removeRequest(store, sessionId, requestId);
}
