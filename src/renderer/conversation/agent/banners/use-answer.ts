import type { AnswerTo, RequestKind, RequestOf } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useAction } from "../../../lib/use-action";
import { answerRequest, noteAsking } from "../../../state/agents";

export interface BannerProps<Request> {
  /** The oldest of its kind. Another request gets another banner. */
  request: Request;
  /** How many more wait behind it. */
  waiting: number;
  onRequestStop(): void;
}

/** One answer at a time. */
export function useAnswer<Kind extends RequestKind>(request: RequestOf<Kind>) {
  const store = useStore();
  return useAction("回答没有送达 Agent", (given: AnswerTo[Kind]) => {
    noteAsking(request.sessionId);
    return answerRequest<Kind>(store, request, given);
  });
}
