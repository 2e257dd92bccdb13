import { setTimeout as wait } from "node:timers/promises";
import type { LiveSocket } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import {
  coreSocket,
  type CoreChatState,
  type CoreCommand,
  type CoreSnapshot,
  type FrameFromCore,
  type FrameToCore,
  type HostRequest,
  type HostResponse,
  type NumberedEvent,
  type ResumeAnswer,
} from "@riziro/shared/core";
import { createEventFlow } from "./event-flow";
import { createLatencyProbe } from "./latency";
import { CoreClientError, type CoreWay } from "./requests";

export interface CoreLinePorts {
  hear(event: NumberedEvent): void;
  /** Too much was missed: this is how everything stands now. */
  restore(snapshot: CoreSnapshot): void;
  /** How chats alone stand now, when the rest is told again. */
  restoreChat(chat: CoreChatState): void;
  lost(): void;
  /** Never rejects. */
  serve(request: HostRequest): Promise<HostResponse>;
}

/**
 * The WebSocket to a Core. It opens as often as it is asked to, by whatever way, and goes on after the last event that it has
 * heard.
 */
export interface CoreLine {
  readonly isOpen: boolean;
  /** Resolves when what was missed has been heard. The line before goes on until this one stands. */
  open(way: CoreWay, timeoutMs: number): Promise<void>;
  command(command: CoreCommand): Promise<unknown>;
  /** How long the way there and back takes, in milliseconds. */
  probeLatency(timeoutMs?: number): Promise<number>;
  close(): void;
}

interface Waiting {
  resolve(data: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

const LONGEST_COMMAND_MS = 30_000;
const NOT_CONNECTED = "远程 Core WebSocket 未连接";
/** A machine that sleeps, and a network that was left, say nothing. Somebody sits before the window. */
const BEAT_MS = 6000;

export function createCoreLine(ports: CoreLinePorts): CoreLine {
  const flow = createEventFlow(ports.hear);
  const waiting = new Map<string, Waiting>();
  const latency = createLatencyProbe((frame) => send(frame));
  let socket: LiveSocket | undefined;
  /** Only the newest attempt counts. */
  let attempt = 0;
  const serving = new Set<Promise<void>>();

  function take(data: string | Uint8Array): void {
    const frame = readFrame(data);
    if (!frame) return;
    if (frame.kind === "pong") return latency.answered();
    if (frame.kind === "host_request") {
      if (!isRecord(frame.request)) return;
      const served = serve(frame.request).finally(() => serving.delete(served));
      return void serving.add(served);
    }
    if (frame.kind !== "command_result") return flow.take(frame);
    const { commandId, requestId, ok, data: answer, error, code } = frame;
    const id = typeof commandId === "string" ? commandId : String(requestId);
    const command = waiting.get(id);
    waiting.delete(id);
    clearTimeout(command?.timer);
    if (ok === true) command?.resolve(answer);
    else command?.reject(new CoreClientError(error ?? "远程 Core 命令失败", undefined, code));
  }

  /** The answer to a request that came over a line is of no use on the next one. */
  async function serve(request: HostRequest): Promise<void> {
    const asking = socket;
    const response = await ports.serve(request);
    if (asking && asking === socket) send({ type: "desktop_host_response", response });
  }

  /** A tool of this desktop that is at work is not cut off. */
  async function finishServing(timeoutMs: number): Promise<void> {
    const isLate = wait(timeoutMs, true, { ref: false });
    while (serving.size > 0) {
      if ((await Promise.race([Promise.all(serving), isLate])) === true) {
        throw new CoreClientError("桌面工具仍在执行，已保留原线路");
      }
    }
  }

  function end(reason: string): void {
    socket = undefined;
    latency.end(reason);
    for (const { reject, timer } of waiting.values()) {
      clearTimeout(timer);
      reject(new CoreClientError(reason));
    }
    waiting.clear();
  }

  function send(frame: FrameToCore): void {
    if (!socket) throw new CoreClientError(NOT_CONNECTED);
    socket.send(JSON.stringify(frame));
  }

  /** Nothing is sent twice: whoever asked looks what came of it. */
  function command(command: CoreCommand): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!socket) throw new CoreClientError(NOT_CONNECTED);
      const commandId = crypto.randomUUID();
      const giveUp = () => waiting.delete(commandId) && reject(new CoreClientError("Core 未在限定时间内回应"));
      // First: the line may break over this very frame.
      waiting.set(commandId, { resolve, reject, timer: setTimeout(giveUp, LONGEST_COMMAND_MS).unref() });
      send({ ...command, commandId });
    });
  }

  return {
    command,
    probeLatency: latency.probe,
    get isOpen() {
      return socket !== undefined;
    },
    async open({ http, baseUrl, token }, timeoutMs) {
      const own = ++attempt;
      let isOver = false;
      let opened: LiveSocket | null = null;
      opened = await http.openSocket({
        url: `${baseUrl.replace(/^http/i, "ws")}${coreSocket.path}`,
        protocol: coreSocket.protocol,
        headers: { authorization: `Bearer ${token}` },
        answerTimeoutMs: timeoutMs,
        beatMs: BEAT_MS,
        hear: (data) => void (opened && socket === opened && take(data)),
        lost() {
          isOver = true;
          if (!opened || socket !== opened) return;
          end("Core连接中断，操作结果需从目标Core重新查询");
          ports.lost();
        },
      });
      try {
        if (socket) await finishServing(timeoutMs);
        if (isOver || own !== attempt) throw new CoreClientError("Core WebSocket 在建立连接前关闭");
      } catch (error) {
        opened.close();
        throw error;
      }
      hangUp("Core 已换用其他线路");
      flow.hold();
      socket = opened;
      try {
        const answer = (await command({ type: "resume_agent_events", cursor: flow.cursor })) as ResumeAnswer;
        if (socket !== opened) throw new CoreClientError("恢复过程中Core连接已变化");
        const { requiresSnapshot, snapshot, chat, latestEventId } = answer;
        if (requiresSnapshot && !snapshot) throw new CoreClientError("Core恢复缺少权威快照");
        if (requiresSnapshot) ports.restore(snapshot!);
        else if (chat) ports.restoreChat(chat);
        flow.release(requiresSnapshot ? snapshot!.cursor : undefined, latestEventId);
      } catch (error) {
        if (socket === opened) close();
        throw error;
      }
    },
    close,
  };

  function close(): void {
    attempt += 1;
    hangUp("远程 Core 连接已关闭");
  }

  function hangUp(reason: string): void {
    const open = socket;
    end(reason);
    open?.close();
  }
}

function readFrame(data: string | Uint8Array): FrameFromCore | undefined {
  try {
    const frame: unknown = JSON.parse(typeof data === "string" ? data : Buffer.from(data).toString());
    if (typeof frame !== "object" || !frame || !("kind" in frame)) return undefined;
    if (frame.kind === "chat_event") return withItsConversation(frame as ChatFrame);
    return frame.kind === "agent_event" ? withItsSession(frame as AgentFrame) : (frame as FrameFromCore);
  } catch {
    return undefined;
  }
}

type ChatFrame = Extract<FrameFromCore, { kind: "chat_event" }>;
type AgentFrame = Extract<FrameFromCore, { kind: "agent_event" }>;

/** Not every Core names the conversation once more in what it tells of it. */
const withItsConversation = ({ payload, conversationId, ...frame }: ChatFrame): ChatFrame => ({
  ...frame,
  conversationId,
  payload: isRecord(payload) ? { ...payload, conversationId } : payload,
});

/** Puts the session into the news that it is deleted: a page has to know which one. */
const withItsSession = ({ payload, sessionId, ...frame }: AgentFrame): AgentFrame => ({
  ...frame,
  sessionId,
  payload:
    isRecord(payload) && /^session_/.test(payload.kind) ? ({ ...payload, sessionId } as typeof payload) : payload,
});
