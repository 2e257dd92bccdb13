/** What happens on the Core, in numbered frames. Who comes back gets what was missed, or hears that it was too much. */
import type { MemoryPage } from "@riziro/desktop/memory";
import { messageCatalog, type PushName, type RiziroEvent } from "@riziro/shared/messages";
import type { WebSocket } from "ws";
import type * as z from "zod";
import { createDesktopTools } from "./desktop-tools";
import { commandAnswers, frameToCore, tellable, type FrameFromCore } from "./wire";

/**
 * One frame more pushes out the oldest. Who has missed more than are kept gets a snapshot instead
 * of a replay.
 */
const MOST_KEPT = 5000;

interface Run {
  id: string;
  sessionRef: string;
  status: "running" | "completed" | "failed" | "stopped";
  createdAt: number;
  startedAt: number;
  triggerId?: string;
  failureReason?: string;
}

interface EventPorts {
  page: MemoryPage;
  coreId: string;
  chatState(): Promise<unknown>;
}

export function createEvents({ page, coreId, chatState }: EventPorts) {
  // New at each start and the first half of each event id, so a cursor from an earlier start
  // matches nothing here and leads to a snapshot.
  const run = crypto.randomUUID();
  const begunAt = Date.now();
  const kept: FrameFromCore[] = [];
  const listeners = new Set<WebSocket>();
  /** The last one of each session. */
  const runs = new Map<string, Run>();
  // The number of the newest frame told, 0 before the first. `kept` holds the numbers from `last -
  // kept.length + 1` to `last` without a gap, and `resume` counts on that.
  let last = 0;
  const tools = createDesktopTools(page, coreId, runs);

  const idOf = (number: number) => `${run}:${number}`;
  function tell(event: { kind: string; [field: string]: unknown }): void {
    // The next number is tried here but taken only when `tellable` gives a frame, so an event that
    // is not told leaves no hole in the numbers.
    const frame = tellable({ ...event, eventId: idOf(last + 1) });
    if (!frame) return;
    last += 1;
    kept.push(frame);
    if (kept.length > MOST_KEPT) kept.shift();
    for (const socket of listeners) send(socket, frame);
  }

  function noteRun(sessionRef: string, event: RiziroEvent): void {
    const before = runs.get(sessionRef);
    if (event.type === "external_run_started") {
      const { runId: id, startedAt, triggerId } = event;
      const run = { id, sessionRef, status: "running", createdAt: startedAt, startedAt } as const;
      runs.set(sessionRef, { ...run, ...(triggerId && { triggerId }) });
    } else if (event.type === "run_completed" && before && !event.backgroundTasksPending) {
      // An end without a known start, or with background tasks pending, does not come here, and
      // the run stays as it was. The reason is kept for "failed" alone: a "stopped" run with a
      // label loses the label.
      const { outcomeStatus: status = "completed", endReasonLabel: failureReason } = event;
      runs.set(sessionRef, { ...before, status, ...(status === "failed" && failureReason && { failureReason }) });
    }
  }

  page.on("agent:stream:event", ({ sessionId, payload }) => {
    // There is no return here: the same payload goes on and is offered to `tell` once more as an
    // `agent_event`.
    if (payload.kind === "catalog_invalidation" && payload.catalog === "account") tell({ kind: "account_event" });
    if (payload.kind === "riziro_event") {
      const { event } = payload;
      // The end comes again as what a page is told of it.
      if (event.type === "run_completed") return;
      noteRun(sessionId, event);
      if (event.type === "preview_requested" || event.type === "preview_inspection_requested") {
        // Handed to the desktop of the session through `tools.preview`, and not told to the
        // listeners as an event.
        return void tools.preview(event);
      }
      if (event.type === "external_run_started") {
        const { source: _, ...start } = event;
        return tellOfSession(sessionId, { ...start, type: "runtime_started" });
      }
      if (event.type === "run_idle") return tellOfSession(sessionId, { type: "runtime_idle" });
    }
    if (payload.kind !== "run_complete") return tell({ kind: "agent_event", sessionId, payload });
    // Without its messages, which a page reads when it wants them.
    const { messages: _, ...end } = payload.completion;
    const event = { type: "run_completed" as const, ...end };
    noteRun(sessionId, event);
    // Read from the noted run, because `noteRun` carries the trigger of the start over into the
    // ended run.
    const triggerId = runs.get(sessionId)?.triggerId;
    tellOfSession(sessionId, { ...event, ...(triggerId && { triggerId }) });
  });
  const tellOfSession = (sessionId: string, event: object) =>
    tell({ kind: "agent_event", sessionId, payload: { kind: "riziro_event", event } });
  page.on("agent:goal-event", ({ sessionId, state }) => tellOfSession(sessionId, { type: "goal_state", state }));
  page.on("agent:runtime-processes-changed", ({ sessionId }) =>
    tellOfSession(sessionId, { type: "runtime_processes_changed" }),
  );
  for (const channel of Object.keys(messageCatalog) as PushName[]) {
    // The channels come from the catalog, so a new one with this prefix is told without a change
    // here.
    if (!channel.startsWith("chat:stream:")) continue;
    page.on(channel, (...[told]: readonly unknown[]) => {
      const { conversationId, ...payload } = told as { conversationId: string };
      tell({ kind: "chat_event", conversationId, channel, payload });
    });
  }
  page.on("agent-workspaces:changed", () => tell({ kind: "workspace_event" }));
  page.on("agent:workspace-files-changed", () => tell({ kind: "workspace_event" }));
  const endedRuns = new Set<string>();
  page.on("automation:changed", () => {
    tell({ kind: "automation_event" });
    void tellOfEndedRuns();
  });
  async function tellOfEndedRuns(): Promise<void> {
    for (const { name: automationName, runHistory = [] } of await page.call("automation:list")) {
      for (const { runId, runAt, status } of runHistory) {
        // The whole history is walked at each change, so runs already told, skipped or begun
        // before this start are passed over. Nothing is awaited between `has` and `add`, so two
        // walks at the same time do not tell a run twice.
        if (!runId || status === "skipped" || runAt < begunAt || endedRuns.has(runId)) continue;
        endedRuns.add(runId);
        tell({ kind: "automation_event", payload: { desktopTerminal: { runId, automationName, status } } });
      }
    }
  }
  page.on("planning:changed", (change) => tell({ kind: "planning_event", payload: { type: "changed", ...change } }));
  page.on("planning:reminder-due", (reminders) =>
    tell({ kind: "planning_event", payload: { type: "reminders_due", reminders } }),
  );

  async function pendingRequests(id?: string) {
    const { permissions, askUsers, exitPlans } = await page.call("agent:get-pending-requests");
    const isMeant = ({ sessionId }: { sessionId: string }) => !id || sessionId === id;
    return {
      permissions: permissions.filter(isMeant),
      askUsers: askUsers.filter(isMeant),
      exitPlans: exitPlans.filter(isMeant),
      goalProposals: (await page.call("agent:goal-proposals")).filter(isMeant),
    };
  }

  async function snapshot() {
    // Taken before the first wait. What happens while the rest is gathered gets a higher number,
    // so a `resume` from this cursor brings it again rather than losing it.
    const cursor = idOf(last);
    const waiting = Object.values(await pendingRequests()).flat();
    // A session with two permissions and one question stands here once, and then gets one entry
    // with its requests of each kind.
    const sessionIds = new Set(waiting.map(({ sessionId }) => sessionId));
    const pending = Array.from(sessionIds, async (id) => ({ sessionId: id, ...(await pendingRequests(id)) }));
    return {
      cursor,
      sessions: await page.call("agent:list-sessions", true),
      tombstones: [],
      deletionStatuses: [],
      runs: [...runs.values()],
      goals: await page.call("agent:goal-list"),
      pending: await Promise.all(pending),
      chat: await chatState(),
    };
  }

  async function resume(socket: WebSocket, cursor?: string) {
    const [from, number] = cursor?.split(":") ?? [];
    // With `last` at 6000 and 5000 frames kept, the oldest kept is 1001: a cursor at 1000 can be
    // served, one at 999 cannot. Without a cursor `from` is undefined and the answer is no.
    const isKept = () => from === run && Number(number) >= last - kept.length;
    // Awaited before the socket listens. From there to the end of the replay nothing is awaited,
    // so no new frame gets in between the missed ones.
    const chat = isKept() ? await chatState() : undefined;
    listeners.add(socket);
    // Asked a second time, since frames may have been pushed out while the chat state was awaited.
    if (!isKept()) return { requiresSnapshot: true, snapshot: await snapshot() };
    // With `last` at 6000 and a cursor at 5998 two frames were missed, so the slice starts two
    // before the end. A cursor at 6000 gives an empty slice.
    for (const event of kept.slice(kept.length - (last - Number(number)))) {
      send(socket, { ...event, replay: true } as FrameFromCore);
    }
    return { requiresSnapshot: false, chat, latestEventId: idOf(last) };
  }

  return {
    pendingRequests,
    askDesktop: tools.ask,
    lentTo: tools.lentTo,
    serve(socket: WebSocket): void {
      // One function for the whole life of the socket. `bind` and `forget` must get this same one,
      // or the sessions would stay bound after the close.
      const answer = (frame: FrameFromCore) => send(socket, frame);
      socket.on("close", () => {
        listeners.delete(socket);
        tools.forget(answer);
      });
      socket.on("message", (data: Buffer) => {
        const given = JSON.parse(data.toString()) as { commandId?: string };
        const { data: frame } = frameToCore.safeParse(given);
        if (!frame) {
          const commandId = given.commandId ?? "none";
          return answer({ kind: "command_result", commandId, ok: false, error: "unsupported command" });
        }
        if (frame.type === "ping") return answer({ kind: "pong" });
        if (frame.type === "desktop_host_response") return tools.answered(frame.response);
        const { type, commandId } = frame;
        const done = (data?: unknown) =>
          answer({ kind: "command_result", commandId, ok: true, data: inForm(commandAnswers[type], data) });
        switch (type) {
          case "resume_agent_events":
            // The missed frames are sent inside `resume`, so they go out before the result of the
            // command.
            return void resume(socket, frame.cursor).then(done);
          case "register_desktop_host":
            tools.bind(frame.sessionIds, answer);
            return done();
          case "bind_desktop_host":
            tools.bind([frame.sessionId], answer);
            return done();
          case "pending_requests":
            return void pendingRequests().then(done);
        }
      });
    },
  };
}

/**
 * A command without a form gives its data as it is; with one, data that does not fit throws.
 */
const inForm = (form: z.ZodType | undefined, data: unknown) => (form ? form.parse(data) : data);
const send = (socket: WebSocket, frame: FrameFromCore) => socket.send(JSON.stringify(frame));
