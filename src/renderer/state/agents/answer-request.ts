import type { AnswerTo, PersonAnswer, RequestIds, RequestKind, RequestOf } from "@riziro/shared/messages";
import { answerTo } from "@riziro/shared/permissions";
import { desktopAPI } from "../../lib/desktop-api";
import type { Store } from "../core-target/core-target-atoms";
import { removeRequest } from "./run-commands";

const send: { readonly [Kind in RequestKind]: (answer: RequestIds & AnswerTo[Kind]) => Promise<void> } = {
  permission: (answer) => desktopAPI.respondPermission(answer),
  question: (answer) => desktopAPI.respondAskUser(answer),
  plan: (answer) => desktopAPI.respondExitPlanMode(answer),
};

/** The request stays on the screen until the host has taken an answer. */
export async function answerRequest<Kind extends RequestKind>(
  store: Store,
  request: RequestOf<Kind>,
  given: AnswerTo[Kind],
): Promise<void> {
  const { sessionId, requestId } = request;
  const { kind, ...answer }: PersonAnswer = answerTo(request, given);
  await send[kind](answer as never);
  removeRequest(store, sessionId, requestId);
  // What they had begun besides is given up. Of a request that ends in another way it goes to the session's draft.
  desktopAPI
    .forgetDrafts("begun-answers", [requestId])
    .catch((error: unknown) => console.warn("[草稿] 清理没有提交的回答失败:", error));
}
