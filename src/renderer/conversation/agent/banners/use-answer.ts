import type { PermissionRequest } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useAction } from "../../../lib/use-action";
import { noteAsking, removeRequest } from "../../../state/agents";

type RequestIds = Pick<PermissionRequest, "requestId" | "sessionId" | "runId">;

export interface BannerProps<Request> {
  /** The oldest of its kind. Another request gets another banner. */
  request: Request;
  /** How many more wait behind it. */
  waiting: number;
  onRequestStop(): void;
}

/** One answer at a time. The request stays on the screen until the host has taken one. */
export function useAnswer<Arguments extends unknown[]>(
  { requestId, sessionId, runId }: RequestIds,
  respond: (ids: RequestIds, ...args: Arguments) => Promise<unknown>,
) {
  const store = useStore();
  return useAction("回答没有送达 Agent", async (...args: Arguments) => {
    noteAsking(sessionId);
    await respond({ requestId, sessionId, runId }, ...args);
    removeRequest(store, sessionId, requestId);
  });
}
