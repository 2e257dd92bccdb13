/*
 * Answers the messages with which a page sends to, stops and adjusts agent sessions. A message
 * that may begin a turn goes through `entries`; queueing and stopping work on the owner that
 * `turns` names for the session. Settings are written to the session record, and the permission
 * mode alone is also handed to the turn that is running. What the page sends is mostly passed
 * through the `page` readers or checked by type before it is used.
 */
import type { PageMessages } from "@riziro/desktop";
import { diskReason } from "@riziro/session-store/files";
import { stricterPermissionMode } from "@riziro/shared/permissions";
import { normalizeAgentRuntime, normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { SessionPatch } from "../sessions";
import type { RunEntries } from "./entries";
import type { RunsPorts } from "./ports";
import * as page from "./request/page-requests";
import { addedByPerson } from "./request/run-request";
import type { RunStream } from "./stream";
import type { SessionTitles } from "./titles";
import type { Turns } from "./turn";
import { NOT_RUNNING } from "./turn/queued-input";

export interface RunHandlerPorts extends Pick<RunsPorts, "sessions" | "adapters" | "reasoningCapability" | "callOff"> {
  entries: RunEntries;
  turns: Turns;
  stream: RunStream;
  titles: SessionTitles;
}

export function registerRunHandlers(messages: PageMessages, ports: RunHandlerPorts): void {
  const { sessions, entries, turns, stream, titles } = ports;

  messages.handle("agent:send-message", ({ window }, sent) => entries.runAgent(sent, window));
  messages.handle("agent:queue-message", async (_, sent) => {
    const request = addedByPerson(sent);
    const owner = turns.ownerOf(request.sessionId);
    // Unlike sending, queueing never begins a turn: without an owner it is refused, and the page
    // must send the message instead. The returned uuid names the message that was queued.
    if (!owner) throw new Error(NOT_RUNNING);
    if (owner.isStopping) throw new Error("会话正在停止，无法追加消息");
    await owner.queue(request);
    return request.uuid;
  });
  messages.handle("agent:stop", async (_, sessionId, runId) => {
    const owner = turns.ownerOf(sessionId);
    // With neither a turn nor a run id, there may still be something to call off for the session,
    // and that counts as stopped.
    if (!owner && !runId && ports.callOff(sessionId)) return "stopped";
    // A run id guards against a late click: if the page names run A while run B has the session, B
    // goes on and the answer is "already_finished".
    if (!owner || (runId && runId !== owner.runId)) return "already_finished";
    await owner.stopAndWait("user");
    return "stopped";
  });
  messages.handle("agent:get-session-activity", (_, sessionId) => {
    // A page asks this when it opens a session: the library loads while the person is still typing.
    const session = sessions.getSession(sessionId);
    if (session) ports.adapters[normalizeAgentRuntime(session.agentRuntime)].warmUp();
    return turns.ownerOf(sessionId) !== undefined;
  });
  messages.handle("agent:restore-active-streams", ({ window }, sessionIds) =>
    stream.replayActiveStreams(window, page.readSessionIds(sessionIds)),
  );

  const change = (sessionId: string, patch: SessionPatch, expectedRevision?: number) =>
    normalizeAgentSessionRecord(sessions.updateSession(sessionId, patch, { touchUpdatedAt: false, expectedRevision }));
  // The check and the write happen without an await between them, so no turn can begin in the gap
  // and run with a setting that changes under it.
  function changeBetweenTurns(sessionId: string, what: string, patch: SessionPatch) {
    if (turns.ownerOf(sessionId)) throw new Error(`Agent 正在运行，请在本轮结束后再切换${what}`);
    return change(sessionId, patch);
  }

  messages.handle("agent:update-session-permission-mode", (_, sessionId, sent, expectedRevision) => {
    const permissionMode = page.readPermissionMode(sent);
    const owner = turns.ownerOf(sessionId);
    // A running turn changes the record behind the page's back, and that must never keep a person from reining it in.
    const revision = owner ? undefined : (expectedRevision ?? undefined);
    try {
      // The record is written before the turn is told. If the write throws, the turn still has its
      // former mode, and the catch below decides from there.
      const session = change(sessionId, { permissionMode, permissionModeSource: "user" }, revision);
      owner?.setPermissionMode(permissionMode);
      return session;
    } catch (cause) {
      // Nor must a disk that takes nothing. More freedom, though, is given only once it is stored.
      const reason = diskReason((cause as Error).cause ?? cause);
      const before = owner?.permissionMode();
      // The stricter of the two modes equals the chosen one only when the choice is no looser than
      // what the turn has now. A looser choice, or a session without a turn, ends here with
      // nothing changed.
      if (!owner || stricterPermissionMode(permissionMode, before) !== permissionMode) {
        // An error that carries a cause is put into words with the reason from the disk; one
        // without a cause is passed on as it is.
        throw (cause as Error).cause ? new Error(`${reason}，权限模式没有改变`, { cause }) : cause;
      }
      owner.setPermissionMode(permissionMode);
      // Thrown although the running turn has taken the mode: the record still holds the old one,
      // which the next turn will use, and the person has to know.
      throw new Error(
        `${reason}，所选模式没能保存。正在运行的这一轮已经改用它；下一轮仍按原来的模式运行，请在解决后再选一次`,
        { cause },
      );
    }
  });
  messages.handle("agent:update-session-agent-runtime", (_, sessionId, runtime) =>
    changeBetweenTurns(sessionId, "内核", { agentRuntime: page.readRuntime(runtime) }),
  );
  // A session has one level, whichever control it was chosen with last.
  messages.handle("agent:update-session-agent-effort", (_, sessionId, effort) =>
    changeBetweenTurns(sessionId, "推理强度", { agentEffort: page.readEffort(effort), openAIThinkingLevel: undefined }),
  );
  // Anything but `true` itself is stored as off, so "true" or 1 does not switch it on. This goes
  // through `change`, so a running turn does not refuse it.
  messages.handle("agent:update-session-codex-fast-mode", (_, sessionId, isOn) =>
    change(sessionId, { codexFastMode: isOn === true }),
  );
  // Mirrors the effort handler: setting this level clears `agentEffort`, so the two never stand
  // side by side in the record.
  messages.handle("agent:update-session-openai-thinking", (_, sessionId, level) =>
    change(sessionId, { openAIThinkingLevel: page.readEffort(level), agentEffort: undefined }),
  );

  messages.handle("agent:get-runtime-capabilities", (_, sent) => {
    const runtime = page.readRuntime(sent);
    // The adapter's capabilities are spread last, so an adapter that reports `available` itself
    // overrides the `true` given here.
    return { runtime, available: true, ...ports.adapters[runtime].getCapabilities() };
  });
  // A provider or model id that is not a string gets null instead of an error, while an unusable
  // base URL is merely dropped and the question still asked.
  messages.handle("agent:get-pi-reasoning-capability", (_, provider, modelId, baseUrl) =>
    typeof provider === "string" && typeof modelId === "string"
      ? ports.reasoningCapability(provider, modelId, typeof baseUrl === "string" ? baseUrl : undefined)
      : null,
  );

  messages.handle("agent:generate-title", (_, sent) => titles.generateTitle(page.readTitleRequest(sent)));
  messages.handle("agent:regenerate-title", async (_, sessionId, channelId, modelId) =>
    normalizeAgentSessionRecord(await titles.regenerateTitle(sessionId, channelId, modelId)),
  );
}
