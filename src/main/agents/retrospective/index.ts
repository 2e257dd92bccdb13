/** A look back at a session for the directions that were given up: their tasks become dead branches of its graph. */
import type { PageMessages } from "@riziro/desktop";
import { createSingleFlight } from "@riziro/storage/work";
import type { RetrospectiveResult } from "@riziro/shared/messages";
import type { AskModel } from "../../models/channels";
import type { Sessions } from "../../workplace/sessions";
import type { TaskGraphs } from "../task-graphs";
import { buildRetrospectiveUserPrompt, readAbandonments, RETROSPECTIVE_SYSTEM_PROMPT } from "./question";
import { formatRetrospectiveTranscript, retrospectiveTurnsOf } from "./transcript";

export interface RetrospectivePorts {
  sessions: Pick<Sessions, "getSession" | "readMessages" | "updateSession">;
  graphs: Pick<TaskGraphs, "load" | "append">;
  askModel: AskModel;
  agentModel(): { agentChannelId?: string | undefined; agentModelId?: string | undefined };
}

/** So many entries that were looked at before are sent again: a direction is given up long after it was begun. */
const OVERLAP = 10;
/**
 * Limits a single question to the model; running out of time is handled like a failed request.
 */
const TIME_LIMIT_MS = 300_000;

const note = (text: string) => console.info(`[回溯][诊断] ${text}`);

export function createRetrospective({ sessions, graphs, askModel, agentModel }: RetrospectivePorts) {
  const flights = createSingleFlight<RetrospectiveResult>();

  // The watermark is a count of turns, not an index: 16 means that the first 16 turns have been
  // looked at, and that `turns[16]` is the first new one.
  function setWatermark(id: string, lastAnalyzedTurn: number): void {
    sessions.updateSession(id, { lastAnalyzedTurn }, { inPassing: true });
  }

  // A missing configuration and a failed request both come back as null instead of throwing. The
  // caller then leaves the watermark alone, so the same turns are looked at in the next run.
  async function ask(user: string): Promise<string | null> {
    const { agentChannelId, agentModelId } = agentModel();
    if (!agentChannelId || !agentModelId) {
      console.info("[回溯] 未配置 agentChannelId/agentModelId，跳过");
      return null;
    }
    const question = { system: RETROSPECTIVE_SYSTEM_PROMPT, user, maxTokens: 8000, wantsJson: true };
    try {
      return await askModel(agentChannelId, agentModelId, { ...question, signal: AbortSignal.timeout(TIME_LIMIT_MS) });
    } catch (error) {
      console.warn(`[回溯] LLM 请求失败: ${(error as Error).message}`);
      return null;
    }
  }

  // Reads the turns and the graph, asks the model, checks that the turns are still the same, and
  // only then writes. Whatever returns or throws before that leaves both graph and watermark
  // untouched.
  async function runAbandonmentRetrospective(id: string): Promise<RetrospectiveResult> {
    const session = sessions.getSession(id);
    if (!session) throw new Error(`Agent 会话不存在: ${id}`);
    const { lastAnalyzedTurn = 0 } = session;
    const turns = retrospectiveTurnsOf(await sessions.readMessages(id));
    const graph = await graphs.load(id);
    const end = turns.length;
    const nothing = { graph, newAbandonments: 0, unmappedNotes: [], lastAnalyzedTurn };
    // Stops before the model is asked. The count can also be below the watermark, when turns have
    // been dropped since the last run.
    if (end <= lastAnalyzedTurn) {
      note(`跳过：无新增轮次（${end} <= ${lastAnalyzedTurn}）`);
      return { ...nothing, analyzedRange: { start: lastAnalyzedTurn, end }, skipped: "no-new-turns" };
    }

    // With a watermark of 14 and 16 turns the window starts at 4, so 12 turns are sent, 10 of them
    // for the second time. A watermark below 10 starts at 0.
    const analyzedRange = { start: Math.max(0, lastAnalyzedTurn - OVERLAP), end };
    const transcript = formatRetrospectiveTranscript(turns.slice(analyzedRange.start));
    note(`分析窗口 从轮次>${analyzedRange.start} 共${end - analyzedRange.start}轮 transcript字符=${transcript.length}`);
    const reply = await ask(buildRetrospectiveUserPrompt(transcript, Object.values(graph.nodes), id));
    // False when no reply came and undefined when it could not be parsed. An empty list is truthy:
    // a reply that names no abandonment counts as a finished look and moves the watermark.
    const found = reply !== null && readAbandonments(reply);
    if (!found) {
      note(reply === null ? "LLM 返回 null（调用失败），不推进水位" : "JSON 解析失败，不推进水位");
      return { ...nothing, analyzedRange, skipped: reply === null ? "llm-failed" : "parse-failed" };
    }

    // The session may have changed while the model was answering, so its turns are read again. The
    // length is compared first, because `now[place]` exists for every compared place only if no
    // turn has gone.
    const now = retrospectiveTurnsOf(await sessions.readMessages(id));
    // The last one may still be growing.
    const isSame = now.length >= end && turns.slice(0, -1).every(({ text }, place) => text === now[place]!.text);
    if (!isSame) throw new Error("回看期间会话被回退了，请重新回看");

    const timestamp = Date.now();
    // The id comes from the model. An own-property check keeps a word like "constructor" from
    // being found on the prototype and taken for a task.
    const isMapped = ({ mappedTaskId }: (typeof found)[number]) => Object.hasOwn(graph.nodes, mappedTaskId);
    // The overlap makes the model find old abandonments again. A task that already has a reason
    // gets no second event, and it does not turn up among the unmapped notes either.
    const events = found
      .filter((one) => isMapped(one) && !graph.nodes[one.mappedTaskId]!.abandonReason)
      .map(({ mappedTaskId: taskId, reason, direction, confidence, evidenceTurns }) => ({
        type: "task_abandon_annotated",
        timestamp,
        taskId,
        payload: { reason: reason || direction, confidence, evidenceTurns, source: "retrospective" },
      }));
    // Findings without a node are only handed back to the caller; no event is written for them.
    const unmappedNotes = found.filter((one) => !isMapped(one)).map(({ mappedTaskId: _, ...note }) => note);
    if (events.length > 0) graphs.append(id, ...events);
    // Comes after the append: if that throws, the watermark stays and the turns get another look.
    setWatermark(id, end);
    note(`落地完成 新增枯枝=${events.length} 游离=${unmappedNotes.length} 写水位=${end}`);
    // Loaded again, because `graph` dates from before the new events.
    return {
      graph: await graphs.load(id),
      newAbandonments: events.length,
      unmappedNotes,
      analyzedRange,
      lastAnalyzedTurn: end,
    };
  }

  return {
    /** After a rewind: what is said in the place of the dropped turns has not been looked at. */
    async clampRetrospectiveWatermark(id: string): Promise<void> {
      const watermark = sessions.getSession(id)?.lastAnalyzedTurn;
      if (!watermark) return;
      const { length } = retrospectiveTurnsOf(await sessions.readMessages(id));
      if (watermark <= length) return;
      // The watermark only goes down here. Left at 16 in a session cut to 2 turns, it would make
      // every run skip until more than 16 turns were there again.
      setWatermark(id, length);
      console.info(`[Agent 回退] 回溯水位已回退: session=${id} lastAnalyzedTurn=${length}`);
    },
    registerHandlers(messages: PageMessages): void {
      messages.handle("agent:run-retrospective", (_, id) => flights.run(id, () => runAbandonmentRetrospective(id)));
    },
  };
}
