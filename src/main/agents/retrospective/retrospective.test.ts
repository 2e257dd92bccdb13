/*
 * Runs the retrospective from the page's call down to the written events, with a session, a log
 * and an event list in memory and a mocked model. The test is one long story: each run starts from
 * the watermark, log and events that the run before has left, so its steps cannot be reordered. It
 * covers an unreadable reply, a successful look, a run with nothing new, a rewind during the
 * question and a rewind between runs.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { foldTaskGraphEvents, type TaskGraphEvent } from "@riziro/project-core";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { expect, test, vi } from "vitest";
import { createRetrospective, type RetrospectivePorts } from ".";

/**
 * Three messages that make two turns: the question, and the assistant's work together with its
 * failed tool result. Eight exchanges are therefore 16 turns.
 */
const exchange = (number: number): SDKMessage[] => [
  { type: "user", message: { content: [{ type: "text", text: `问题 ${number}` }] } },
  {
    type: "assistant",
    message: { content: [{ type: "tool_use", id: `${number}`, name: "Bash", input: { command: "make" } }] },
  },
  {
    type: "user",
    message: { content: [{ type: "tool_result", tool_use_id: `${number}`, content: "", is_error: true }] },
  },
];

test("sure abandonments mark their tasks once, and only what is new is looked at again", async () => {
  let log = Array.from({ length: 8 }, (_, index) => exchange(index)).flat();
  const session = { lastAnalyzedTurn: 14 };
  const events: TaskGraphEvent[] = [
    { type: "task_created", taskId: "t1", timestamp: 1, payload: { subject: "用 Redis" } },
  ];
  // One finding for each path: exactly at the threshold with a real task, sure but with an id that
  // exists only on the prototype, and just below the threshold.
  const abandonments = [
    { direction: "Redis", reason: "太重", mappedTaskId: "t1", confidence: 0.7, evidenceTurns: [15] },
    { direction: "轮询", mappedTaskId: "constructor", confidence: 0.9 },
    { direction: "也许", confidence: 0.69 },
  ];
  const askModel = vi.fn<RetrospectivePorts["askModel"]>(async () => `好的：${JSON.stringify({ abandonments })}`);
  const retrospective = createRetrospective({
    sessions: {
      getSession: () => session,
      readMessages: async () => log,
      // Writes into the same object that `getSession` returns, so the next run sees the new
      // watermark.
      updateSession: (_: string, patch: object) => Object.assign(session, patch),
    } as never,
    graphs: { load: async () => foldTaskGraphEvents(events), append: (_, ...added) => void events.push(...added) },
    askModel,
    agentModel: () => ({ agentChannelId: "channel", agentModelId: "model" }),
  });
  const desktop = createMemoryDesktop();
  retrospective.registerHandlers(desktop.messages);
  const { page } = await desktop.windows.open({ address: "app:///" });
  const run = () => page.call("agent:run-retrospective", "session");

  // No braces, so nothing can be parsed. The watermark stays at 14, and the next run covers the
  // same turns.
  askModel.mockResolvedValueOnce("我不知道");
  expect(await run()).toMatchObject({ skipped: "parse-failed", lastAnalyzedTurn: 14 });
  expect(await run()).toMatchObject({
    graph: { nodes: { t1: { abandonReason: "太重", abandonEvidence: [15] } } },
    unmappedNotes: [{ direction: "轮询", switchedTo: null }],
    analyzedRange: { start: 4, end: 16 },
  });
  // The window skips 4 turns, which are exchanges 0 and 1, and so opens with turn 5, the question
  // of exchange 2.
  expect(askModel.mock.lastCall![2].user).toContain(
    "记录开始 =====\n[Turn 5] 用户：问题 2\n\n[Turn 6] 助手：【执行】\n· Bash command=make\n【本轮 1 处工具报错】",
  );
  expect(await run()).toMatchObject({ skipped: "no-new-turns" });

  log = [...log, ...exchange(8)];
  // Swaps the log while the model is being asked: 18 turns shrink to 4, so the run must reject and
  // leave the watermark at 16.
  askModel.mockImplementationOnce(async () => {
    log = [...exchange(0), ...exchange(20)];
    return JSON.stringify({ abandonments });
  });
  await expect(run()).rejects.toThrow("回看期间会话被回退了");
  expect(session.lastAnalyzedTurn).toBe(16);

  log = exchange(0);
  await retrospective.clampRetrospectiveWatermark("session");
  // The watermark has come down to 2, so these two turns count as new.
  log.push(...exchange(1));
  // The model names t1 again, but that task already has its reason: no event is added, and the
  // watermark still moves to 4.
  expect(await run()).toMatchObject({ newAbandonments: 0, lastAnalyzedTurn: 4 });
});
