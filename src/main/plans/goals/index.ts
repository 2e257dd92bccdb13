/**
 * Goals that an agent pursues over many turns, within a budget, until it has a proof or needs the person. Each turn is
 * a run like any other, in the goal's own session. After a restart nothing goes on by itself, and only a word of the
 * person resumes what waits for one.
 */
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import type { PlanningStore } from "@riziro/storage/planning";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import {
  getGoalControls,
  goalAttentionNotice,
  goalNewsInChat,
  goalCommandText,
  goalUpdateText,
  isCutOff,
  isPursued,
  resumesWithMessage,
  type AgentGoal,
  type GoalContract,
} from "@riziro/shared/goals";
import type { ApprovalEvent, GoalPatch, GoalProposal, RiziroEvent, RunInitiator } from "@riziro/shared/messages";
import { meaningOf, type Meaning, type PermissionMode } from "@riziro/shared/permissions";
import type { AppSettings } from "@riziro/shared/settings";
import type { Delegations } from "../../agents/delegation";
import type { AccompaniedTurn, Runs, TurnCompanion, TurnHooks } from "../../agents/runs";
import type { Sessions } from "../../workplace/sessions";
import { readEarlierGoals } from "./earlier-goals";
import { goalsIn, openGoalsFile, type GoalsFile } from "./goals-file";
import { registerGoalHandlers } from "./handlers";
import { createOutcomeRecords } from "./outcome-records";
import { createGoalProposals } from "./proposals";
import { createGoalRunner } from "./runner";
import { createGoalTurns, usageOf } from "./turn";
import { createGoalWayBack } from "./way-back";

interface GoalsPorts {
  path: string;
  sessions: Pick<
    Sessions,
    "getSession" | "appendMessages" | "updateSession" | "addSessionData" | "noteChoice" | "noteBefore" | "takenBackIn"
  >;
  runs: Pick<Runs, "isReady" | "runAgentHeadless" | "ownerOf" | "emitEvent" | "spokenTo">;
  delegations: Pick<Delegations, "isSharing" | "callOffChildren">;
  todos: Pick<PlanningStore, "createTodo" | "updateTodo">;
  settings(): Readonly<AppSettings>;
  permissionModeOf(sessionId: string): PermissionMode | undefined;
  /** Why a channel's service cannot be reached now. */
  whyUnreachable(channelId: string): Promise<string | undefined>;
  changed(goal: AgentGoal): void;
  /** A click leads to the session. */
  tellPerson(goal: AgentGoal, notice: { title: string; body: string }): void;
  /** In the chat in which somebody follows its session, if there is one. */
  tellChat(goal: AgentGoal, news: string): void;
}

export type Goals = ReturnType<typeof createGoals>;

const LONGEST_REST_MINUTES = 7 * 24 * 60;

export function createGoals(ports: GoalsPorts) {
  const { sessions, runs, settings, delegations } = ports;
  const turns = createGoalTurns(runs);
  const records = createOutcomeRecords(ports);
  /** By session, what the person has said since the goal's last turn. */
  const lastWords = new Map<string, string>();
  /** Sessions whose turn goes on with what their children have brought. */
  const woken = new Set<string>();
  const runner = createGoalRunner({
    isFree: (id) => sessions.getSession(id) !== undefined && runs.isReady(id),
    waitingFor: (id) =>
      ports.permissionModeOf(id) === "plan" ? "plan_mode" : delegations.isSharing(id) ? "children" : undefined,
    async isReachable(id) {
      const { channelId } = sessions.getSession(id) ?? {};
      return !channelId || (await ports.whyUnreachable(channelId)) === undefined;
    },
    async runTurn(turn) {
      const { sessionId } = turn.goal;
      say(sessionId);
      const said = lastWords.get(sessionId);
      const result = await turns.run({ ...turn, said });
      if (result.outcome !== "deferred" && lastWords.get(sessionId) === said) lastWords.delete(sessionId);
      return result;
    },
    stopTurn: async (id) => runs.ownerOf(id)?.stopAndWait("user"),
    isWoken: (id) => woken.has(id),
    callOffChildren: delegations.callOffChildren,
    changed: follow,
    keepCleared: (goal) => file().archive(goal),
    idleCheckin() {
      const { goalIdleCheckinMinutes: minutes = 0, goalIdleCheckinMaxCount: maxCount = 3 } = settings();
      if (!Number.isFinite(minutes) || minutes <= 0) return undefined;
      const intervalMs = Math.round(Math.min(minutes, LONGEST_REST_MINUTES) * 60_000);
      return { intervalMs, maxCount: Math.max(1, Math.floor(maxCount)) };
    },
  });

  /** It is read when it is first needed. */
  let opened: GoalsFile | undefined;
  /** What earlier versions have left, until the sessions can be read to which it belongs. */
  let earlier: readonly unknown[] = [];
  function file(): GoalsFile {
    if (!opened) {
      const isFirstTime = !existsSync(ports.path);
      opened = openGoalsFile(ports.path);
      runner.restore(opened.live());
      runner.list().forEach(records.skip);
      earlier = isFirstTime ? readEarlierGoals() : [];
    }
    if (earlier.length > 0 && canReadSessions()) takeOverEarlier();
    return opened;
  }
  /** A damaged list of them is only rebuilt when the person has said so, long after the start. */
  function canReadSessions(): boolean {
    try {
      sessions.getSession("");
      return true;
    } catch {
      return false;
    }
  }
  /** Another root's sessions may have been meant. */
  function takeOverEarlier(): void {
    const left = earlier;
    earlier = [];
    for (const packed of left) {
      try {
        const isOurs = goalsIn(packed)
          .flat()
          .some(({ sessionId }) => sessions.getSession(sessionId));
        if (isOurs) merge(packed);
      } catch (error) {
        console.warn("[goal] 旧版本的 Goal 没能接过来", error);
      }
    }
  }
  function open(): typeof runner {
    file();
    return runner;
  }

  /** Takes in those of another computer whose sessions are here and have none. They rest until the person says so. */
  function merge(packed: unknown): boolean {
    const own = open();
    const [live, archived] = goalsIn(packed);
    const known = new Set([...own.list(), ...file().archived()].map(({ id }) => id));
    const newcomers = live.filter(({ id, sessionId }) => !known.has(id) && sessions.getSession(sessionId));
    const ended = archived.filter(({ id }) => !known.has(id));
    own.restore(newcomers);
    for (const { sessionId } of newcomers) records.skip(own.get(sessionId)!);
    const hasNews = newcomers.length + ended.length > 0;
    if (hasNews) file().takeIn(own.list(), ended);
    return hasNews;
  }

  /** Whatever hinders the records, the goal goes on. */
  function follow(goal: AgentGoal, hasMoved: boolean): void {
    const notice = hasMoved && sessions.getSession(goal.sessionId) && goalAttentionNotice(goal);
    const steps = [
      () => records.keep(goal),
      () => file().saveLive(runner.list()),
      // The goal's single turns are no news, so the end is what makes the session unread.
      () => notice && sessions.updateSession(goal.sessionId, { completedButUnconfirmed: true }),
      () => ports.changed(goal),
      () => notice && ports.tellPerson(goal, notice),
      () => notice && ports.tellChat(goal, goalNewsInChat(goal)!),
    ];
    for (const step of steps) {
      try {
        step();
      } catch (error) {
        console.error("[goal] 会话状态同步失败", error);
      }
    }
  }

  /** Nobody has to sit at the computer to learn why it rests, and to have it go on. */
  function tellCutOff(goal: AgentGoal): void {
    const { sessionId, lifecycle, toldPause } = goal;
    if (!isCutOff(goal) || lifecycle.at(-1)?.id === toldPause || !sessions.getSession(sessionId)) return;
    records.tellCutOff(goal);
    sessions.updateSession(sessionId, { completedButUnconfirmed: true });
    ports.tellChat(goal, goalNewsInChat(goal)!);
    runner.noteTold(sessionId);
  }

  /** What comes while a turn runs is said later: it has no place between a tool's call and its result. */
  function say(sessionId: string, ...messages: SDKMessage[]): void {
    const all = [...(file().unsaid()[sessionId] ?? []), ...messages];
    const isReady = runs.isReady(sessionId);
    if (isReady && all.length > 0) sessions.appendMessages(sessionId, all);
    file().saveUnsaid(sessionId, isReady ? [] : all);
  }
  /** The turn has said its last: what waited for that need not wait for the goal, which may rest. */
  function sayRest(sessionId: string): void {
    const rest = opened?.unsaid()[sessionId];
    if (!rest) return;
    sessions.appendMessages(sessionId, rest);
    file().saveUnsaid(sessionId, []);
    // Windows read the conversation again when they hear of a goal.
    if (runner.get(sessionId)) runner.tellAgain(sessionId);
  }

  function start(sessionId: string, goal: string, contract?: GoalContract, isOfPerson = true): AgentGoal {
    if (!goal.trim()) throw new Error("Goal 不能为空");
    if (!sessions.getSession(sessionId)?.channelId) throw new Error("Goal 会话缺少渠道配置");
    const before = open().get(sessionId);
    if (before && before.status !== "completed") throw new Error("当前会话有未完成的 Goal，请先恢复或明确清除它");
    if (before) file().archive(before);
    if (isOfPerson) {
      runs.spokenTo(sessionId);
      const command = commandMessage(goalCommandText(goal.trim(), contract));
      sessions.noteBefore(sessionId, "Goal", command.uuid);
      say(sessionId, command);
    }
    return runner.start(sessionId, goal, contract);
  }

  const startFrom = (proposal: GoalProposal, isOfPerson: boolean) => {
    const { sessionId, objective, verification, constraints, stopWhen } = proposal;
    return start(sessionId, objective, { verification, constraints, stopWhen }, isOfPerson);
  };
  const tell = (sessionId: string, event: RiziroEvent) => runs.emitEvent(sessionId, event);
  const proposals = createGoalProposals({
    accept(proposal) {
      try {
        // The person has said nothing, so no command of theirs stands in the conversation.
        startFrom(proposal, false);
        return true;
      } catch (error) {
        console.warn("[goal] 自动创建提议的 Goal 失败", error);
        return false;
      }
    },
    ask: (proposal) => tell(proposal.sessionId, { type: "goal_proposal", proposal }),
    isTakenBack: (sessionId, callId) => sessions.takenBackIn(sessionId, "conversation").callIds.has(callId),
  });
  const tellResolved = ({ sessionId, id }: GoalProposal) =>
    tell(sessionId, { type: "goal_proposal_resolved", proposalId: id });

  /** False when somebody has answered it before. */
  function answerProposal(id: string, isAccepted: boolean): boolean {
    const proposal = proposals.get(id);
    if (!proposal) return false;
    if (isAccepted) startFrom(proposal, true);
    proposals.remove(id);
    tellResolved(proposal);
    return true;
  }

  /** The person has answered in words what the agent has proposed. */
  function answerProposalIn(sessionId: string, meaning: Meaning): void {
    const proposal = proposals.list().find((one) => one.sessionId === sessionId);
    if (!proposal || !["yes", "always", "no"].includes(meaning)) return;
    try {
      answerProposal(proposal.id, meaning !== "no");
    } catch (error) {
      console.warn("[goal] 提议的 Goal 没能开始", error);
    }
  }

  async function forgetSession(sessionId: string): Promise<void> {
    lastWords.delete(sessionId);
    proposals.forgetSession(sessionId);
    const goal = open().get(sessionId);
    if (goal && getGoalControls(goal).canPause) await runner.pause(sessionId);
    if (goal) runner.clear(sessionId);
  }
  sessions.addSessionData({
    kind: "Goal",
    onMove: "stays",
    remove: ({ id }) => forgetSession(id),
    onFork: "nothing",
    comesFrom: createGoalWayBack({ runner: open, file, records }),
  });
  sessions.addSessionData({
    kind: "Goal 提议",
    onMove: "stays",
    onFork: "nothing",
    comesFrom: {
      turns: "noted with them",
      follow({ sessionId, isUndo, turns, conversation }) {
        for (const proposal of conversation ? proposals.madeBy(turns.callIds) : []) {
          if (isUndo) tell(sessionId, { type: "goal_proposal", proposal });
          else tellResolved(proposal);
        }
      },
    },
  });

  /** The word that a goal was waiting for may have come. */
  function hearWord({ session, request, isWord }: AccompaniedTurn): TurnHooks | undefined {
    const { id, parentSessionId: payer } = session;
    const { initiator, taskOrigin, userMessage, rawUserMessage } = request;
    if (initiator === "delegation") {
      if (taskOrigin?.actor.type === "system") woken.add(id);
      return {
        end({ messages }) {
          woken.delete(id);
          runner.addCost(payer ?? id, usageOf(messages));
        },
      };
    }
    if (!isWord) return undefined;
    const said = rawUserMessage ?? userMessage;
    const meaning = meaningOf(said);
    answerProposalIn(id, meaning);
    let isHeard = false;
    function hear(): void {
      const goal = isHeard ? undefined : open().get(id);
      isHeard = true;
      if (!goal) return;
      lastWords.set(id, said);
      if (resumesWithMessage(goal, said)) runner.resume(id);
      else if (meaning === "no" || meaning === "wait") runner.interrupt(id);
      else runner.noteUserActivity(id);
    }
    return { answered: hear, end: ({ outcomeStatus }) => outcomeStatus === "completed" && hear() };
  }

  const companion: TurnCompanion = {
    name: "Goal",
    // Who stops the agent does not want it to go on by itself.
    callOff: (sessionId) => runner.interrupt(sessionId),
    begin(turn) {
      const hooks = hearWord(turn);
      return {
        ...hooks,
        // A no that joins the running turn holds for those that would follow, too.
        hear(message) {
          const said = promptTextOf(message);
          if (said !== undefined && ["no", "wait"].includes(meaningOf(said))) runner.interrupt(turn.session.id);
        },
        end(completion) {
          sayRest(turn.session.id);
          hooks?.end?.(completion);
        },
      };
    },
  };

  return {
    companion,
    get: (sessionId: string) => open().get(sessionId),
    proposals: proposals.list,
    answerProposal,
    /** What an earlier host was working on is shown as paused. */
    restore(): void {
      for (const goal of open().list()) {
        try {
          sayRest(goal.sessionId);
          tellCutOff(goal);
        } catch (error) {
          console.error("[goal] 中断的 Goal 没能告知:", error);
        }
      }
    },
    /** Those that go on by themselves, and rest at the moment, in words for the person. The end of the host pauses them. */
    resting: () =>
      runner
        .list()
        .flatMap((goal) =>
          isPursued(goal) && !runs.ownerOf(goal.sessionId)
            ? `「${sessions.getSession(goal.sessionId)?.title}」的 Goal`
            : [],
        ),
    /** Its session goes, or its project does, which can be opened again one day. */
    rest: runner.interrupt,
    pauseAll: runner.pauseAll,
    /** Somebody else goes on with them. */
    forget(): void {
      opened = undefined;
      runner.forget();
    },
    merge,
    hearRequest(sessionId: string, event: ApprovalEvent): void {
      if (event.type === "asked") runner.noteRequest(sessionId, event.request.requestId, true);
      else if (event.type === "settled") runner.noteRequest(sessionId, event.requestId, false);
    },
    toolsFor(turn: {
      sessionId: string;
      initiator: RunInitiator;
      policy: { permissionMode: PermissionMode };
    }): AgentTool[] {
      const { sessionId, initiator, policy } = turn;
      const own = open();
      const { goalProposalPolicy } = settings();
      // In every turn the same, whoever began it: a provider that finds other tools has to read the whole session anew.
      if (goalProposalPolicy === "disabled") return [turns.reportToolFor(sessionId)];
      function objection(): string | undefined {
        if (initiator !== "user") return "只有用户发起的一轮里才能提议 Goal";
        if (policy.permissionMode === "plan") return "计划模式里不能提议 Goal";
        const goal = own.get(sessionId);
        return goal && goal.status !== "completed" ? "当前会话有未完成的 Goal" : undefined;
      }
      return [turns.reportToolFor(sessionId), proposals.toolFor(sessionId, goalProposalPolicy, objection)];
    },
    registerHandlers: (messages: PageMessages) =>
      registerGoalHandlers(messages, {
        runner: open,
        sessions,
        start,
        resume(sessionId: string) {
          runs.spokenTo(sessionId);
          return open().resume(sessionId);
        },
        update(sessionId: string, patch: GoalPatch) {
          const goal = open().update(sessionId, patch);
          say(sessionId, { ...commandMessage(goalUpdateText(patch)), _goalUpdate: true });
          return goal;
        },
        clear(sessionId: string) {
          if (!open().get(sessionId)) return null;
          const goal = runner.clear(sessionId);
          sessions.noteChoice(sessionId, "Goal");
          return goal;
        },
        archived: () => file().archived(),
        proposals: proposals.list,
        respond: answerProposal,
      }),
  };
}

function commandMessage(text: string): SDKMessage & { uuid: string } {
  const message = { content: [{ type: "text" as const, text }] };
  return { type: "user", message, parent_tool_use_id: null, uuid: randomUUID(), _createdAt: Date.now() };
}
