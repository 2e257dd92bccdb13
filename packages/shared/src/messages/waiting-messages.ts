import type { AgentMessage, WaitingMessages } from "../waiting-messages";
import { push, request } from "./row";
import type { PlacedFile } from "./types/draft";

/** What waits for the end of a session's turn lies with this host, whoever serves the window. */
export const waitingMessageMessages = {
  "waiting-messages:read": request<[sessionId: string], WaitingMessages>().as("readWaitingMessages"),
  /** Behind the others, but before those that a stop has brought to rest. It is sent at once where no turn runs. */
  "waiting-messages:add": request<[sessionId: string, message: AgentMessage], void>().as("addWaitingMessage"),
  /** Null when it is on its way, or somebody else has taken it. */
  "waiting-messages:take": request<[sessionId: string, id: string], AgentMessage | null>().as("takeWaitingMessage"),
  "waiting-messages:move": request<
    [sessionId: string, id: string, targetId: string, place: "before" | "after"],
    void
  >().as("moveWaitingMessage"),
  /** The running turn breaks off its step to read it. */
  "waiting-messages:send-now": request<[sessionId: string, id: string], void>().as("sendWaitingMessageNow"),
  /** They follow by themselves again. */
  "waiting-messages:go-on": request<[sessionId: string], void>().as("letWaitingMessagesGoOn"),
  "waiting-messages:changed": push<[sessionId: string, waiting: WaitingMessages]>().as("onWaitingMessagesChanged"),
  /** One window tells the person. */
  "waiting-messages:refused": push<[reason: string]>().as("onWaitingMessageRefused"),

  /**
   * Puts files that the host holds into the session's folder, once each, and lets its agent read those that stay where
   * they lie.
   */
  "waiting-messages:place-files": request<
    [sessionId: string, files: readonly { filename: string; localPath: string }[]],
    PlacedFile[]
  >().as("placeFiles"),
};
