/**
 * Tasks that agents do on their own at set times. They lie in a file of the host. A project carries a copy along, which
 * is foreign input: what would run anew arrives turned off.
 *
 * A few run at a time, and the others stay due. No timer spans a night: machines sleep and clocks are set, so everybody
 * looks again after a minute at most.
 */
import { setTimeout as delay } from "node:timers/promises";
import type { WorkTime } from "@riziro/agent-core/run-limits";
import type { DesktopRuntime, DesktopWindow, PageMessages } from "@riziro/desktop";
import { isAway } from "@riziro/storage/files";
import type { AgentRun } from "@riziro/storage/run-ledger";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type {
  AgentWorkspace,
  Automation,
  AutomationNotificationTarget,
  AutomationRun,
  AutomationStart,
  AutomationTrigger,
  PresetReference,
} from "@riziro/shared/messages";
import type { MergeContext } from "../../application/backup";
import type { RunChannel, Runs, TurnCompanion } from "../../agents/runs";
import type { ChatNotices } from "../../outside/messengers";
import type { Sessions, StoredAgentSession } from "../../workplace/sessions";
import { createAutomationTools, type AutomationToolTurn } from "./agent-tools";
import { whyNotBound } from "./binding";
import { registerAutomationHandlers } from "./handlers";
import { automationAtWork, automationsIn, openAutomationIndex, readAutomationIndex, triesAgainAt } from "./index-file";
import { isAskedFor } from "./occurrences";
import { createProjectMirrors } from "./project-mirrors";
import { createRecommendations } from "./recommendations";
import { createAutomationRunner } from "./run";
import { createAutomationScheduler } from "./scheduler";
import { createAutomationService, type AutomationService } from "./service";

export interface AutomationsPorts {
  paths: { automations: string; recommendations: string };
  windows: Pick<DesktopRuntime["messages"], "sendToAll">;
  presence: Pick<DesktopRuntime["presence"], "onPower">;
  coreGeneration(): number;
  /** Of the Core with which the window works. Undefined when that is this desktop. */
  automationsElsewhere(window: DesktopWindow): Promise<Automation[]> | undefined;
  sessions: Pick<
    Sessions,
    | "getSession"
    | "isBeingDeleted"
    | "listSessions"
    | "createSession"
    | "updateSession"
    | "getWorkspace"
    | "listWorkspaces"
    | "onWorkspaceDeleted"
  >;
  storageOf(workspace: AgentWorkspace): WorkspaceStorage;
  runs: Pick<Runs, "isReady" | "runUnattended" | "findRunByTrigger" | "outcomeOf" | "person">;
  presets: {
    /** What a run under this preset would use; the workspace's default without one. */
    referenceFor(
      workspaceId: string | undefined,
      /** `isOfEarlierVersion`: it has called the preset by this id, which can be another one's now. */
      preset?: { id?: string; reference?: PresetReference; isOfEarlierVersion?: true },
    ): PresetReference | undefined;
    rebindSession(sessionId: string, reference: PresetReference): void;
  };
  findChannel(id: string): RunChannel | undefined;
  /** Why a channel's service cannot be reached now. */
  whyUnreachable(channelId: string): Promise<string | undefined>;
  /** The sessions to which this one has handed work have ended, and it has heard of that; or the time is over. */
  childrenEnded(sessionId: string, time: WorkTime): Promise<void>;
  /** A turn of this session has asked them something. */
  waitsForPerson(sessionId: string | undefined): boolean;
  /** The share of its model's window that a session fills. */
  contextUsageOf(sessionId: string): Promise<number | undefined>;
  /** To whoever wants to hear of it. */
  reportRun(automation: Automation, run: AutomationRun): Promise<void>;
  /** Of what keeps an automation from running. A click leads to it. */
  tellPerson(automation: Automation, title: string, body: string): void;
  /** In which automations report, and are ordered. */
  chats(): Pick<ChatNotices, "reportRun" | "tellHindrance" | "listChats" | "orderedIn">;
}

/** A run that has not failed by then has begun, or waits for its session. */
const BEGIN_MS = 500;
const INTERRUPTED = "Riziro 退出时任务还在执行；为避免重复执行，没有自动重放";
const NOT_BEGUN = "要求立即运行后，它还没有开始，Riziro 就退出了。仍然需要的话，请再运行一次";
const CORE_OWNS = "Automation已由本机Core接管，桌面不得执行旧任务";

export type Automations = ReturnType<typeof createAutomations>;

export function createAutomations(ports: AutomationsPorts) {
  const { paths, windows, sessions, presets } = ports;
  const mirrors = createProjectMirrors(ports);

  function assertValidBoundAutomation(automation: Automation): void {
    const { boundSessionId, workspaceId, presetId: id, presetReference, channelId } = automation;
    if (!boundSessionId) return;
    const expected = presets.referenceFor(workspaceId, { id, reference: presetReference })?.presetId;
    const channel = channelId ? ports.findChannel(channelId) : undefined;
    const reason = whyNotBound(automation, sessions.getSession(boundSessionId), channel, expected);
    if (reason) throw new Error(`目标会话绑定无效：${reason}`);
  }

  function withExactPreset(automation: Automation): Automation {
    const { workspaceId, presetId: id, presetReference } = automation;
    const reference = id && !presetReference && presets.referenceFor(workspaceId, { id, isOfEarlierVersion: true });
    return reference ? { ...automation, presetId: reference.presetId, presetReference: reference } : automation;
  }

  const brokenOff: { automation: Automation; run: AutomationRun }[] = [];
  let hasStarted = false;
  /** In the chats too, and those are there only when everything has begun. */
  function reportBrokenOff(): void {
    for (const end of hasStarted ? brokenOff.splice(0) : []) {
      const logFailure = (error: unknown) => console.error("[定时任务] 发送中断通知失败:", error);
      ports.chats().reportRun(end).catch(logFailure);
    }
  }
  /** To whom the run had handed work, or its agent when that went on with what they had brought. */
  function wasCutOffLater(sessionId: string, { startedAt = 0, finishedAt = 0 }: AgentRun): boolean {
    const children = sessions
      .listSessions(true)
      .filter(({ parentSessionId, updatedAt }) => parentSessionId === sessionId && updatedAt >= startedAt);
    const { lastInterruptReason, lastInterruptAt } = sessions.getSession(sessionId) ?? {};
    const isCutOff = lastInterruptReason === "unknown" && (lastInterruptAt ?? 0) > finishedAt;
    return children.some(({ delegationStatus }) => isCutOff || delegationStatus === "interrupted");
  }
  function tellPerson(automation: Automation, title: string, body: string): void {
    ports.tellPerson(automation, title, body);
    ports.chats().tellHindrance(automation, title, body);
  }
  /** Somebody has wanted it at once. Nobody expects it later any more. */
  function callOff(service: AutomationService, { triggerId, automationId }: AutomationTrigger): void {
    service.transitionAutomationTriggerRecord(triggerId, "cancelled", { error: NOT_BEGUN });
    const automation = service.getAutomation(automationId);
    if (automation) tellPerson(automation, `定时任务「${automation.name}」没有执行`, NOT_BEGUN);
  }
  /**
   * A turn is in the ledger before its agent hears a word: without one the automation had not begun, and it does now. The
   * ledger may also know that it was done before the host ended. Otherwise nobody can tell, and it is not repeated.
   */
  function settleInterrupted(service: AutomationService, trigger: AutomationTrigger): void {
    const { triggerId, updatedAt, targetSessionId = "" } = trigger;
    const automation = service.getAutomation(trigger.automationId);
    try {
      if (isAskedFor(trigger)) return callOff(service, trigger);
      const run = ports.runs.findRunByTrigger(triggerId);
      if (!run && trigger.kind !== "manual") {
        return void service.transitionAutomationTriggerRecord(triggerId, "blocked", { targetSessionId: undefined });
      }
      const reason = run ? INTERRUPTED : NOT_BEGUN;
      const { startedAt: runAt = updatedAt, finishedAt = runAt } = run ?? {};
      const common = { runAt, sessionId: targetSessionId, runId: run?.id, durationMs: Math.max(finishedAt - runAt, 0) };
      const isDone = run?.status === "completed" && !wasCutOffLater(targetSessionId, run);
      const record: AutomationRun = isDone
        ? { ...common, status: "success" }
        : { ...common, status: "error", error: reason };
      // It is no failure of the automation that the host has ended.
      service.settleAutomationTrigger(triggerId, record, isDone ? undefined : { againAt: undefined });
      if (automation) brokenOff.push({ automation, run: record });
      if (!isDone && automation)
        ports.tellPerson(automation, `定时任务「${automation.name}」没有执行${run ? "完" : ""}`, reason);
    } catch (error) {
      console.error(`[定时任务] 中断的执行未能记录: ${triggerId}`, error);
    }
  }

  function open() {
    const file = openAutomationIndex(paths.automations);
    const service = createAutomationService({
      index: file,
      assertValidBoundAutomation,
      presetReferenceForAutomation: (workspaceId, id) => presets.referenceFor(workspaceId, { id }),
      validatePresetReference(workspaceId, reference) {
        const found = presets.referenceFor(workspaceId, { reference });
        if (found?.presetId !== reference.presetId) throw new Error("任务的预设在这个工作区不可用");
      },
      changed() {
        mirrors.write(file.read());
        tellOfChange();
      },
    });
    return { file, service, interrupted: [...file.interrupted] };
  }
  function tellOfChange(): void {
    windows.sendToAll("automation:changed");
    scheduler.renew();
  }

  /** The file is read when it is first needed, and the copy in a project as soon as that is there. */
  let opened: ReturnType<typeof open> | undefined;
  function service(): AutomationService {
    opened ??= open();
    // Before the start nobody has looked yet which turns and workers the earlier host has left.
    for (const trigger of hasStarted ? opened.interrupted.splice(0) : []) settleInterrupted(opened.service, trigger);
    if (mirrors.mergeInto(opened.file)) tellOfChange();
    reportBrokenOff();
    return opened.service;
  }
  const lazily = new Proxy({} as AutomationService, {
    get: (_, name) => service()[name as keyof AutomationService],
  });

  const runner = createAutomationRunner({
    ...ports,
    service: lazily,
    async reportRun(automation, run) {
      await Promise.all([ports.reportRun(automation, run), ports.chats().reportRun({ automation, run })]);
    },
    tellPerson,
  });
  async function runAutomation(automation: Automation, isManual = false): Promise<void> {
    if (isAway(paths.automations)) throw new Error(CORE_OWNS);
    await runner.run(automation, isManual);
  }
  const scheduler = createAutomationScheduler({
    ...ports,
    service: lazily,
    run: runAutomation,
    waitsForPerson: (id) => ports.waitsForPerson(runner.sessionOf(id)),
  });
  /** The run may take hours: whoever asked sees it among the sessions, and in the history. What hinders it is thrown. */
  async function runAutomationNow(id: string): Promise<AutomationStart> {
    // Nobody knows yet whether that one begins.
    while (runner.sessionOf(id) === "") await runner.hasChosen(id);
    const automation = lazily.getAutomation(id);
    if (!automation) throw new Error(`定时任务不存在: ${id}`);
    const isRunning = runner.sessionOf(id) !== undefined;
    const run = runAutomation(automation, true);
    const asked = lazily.getPendingAutomationTrigger(id, isAskedFor);
    run.catch((error: unknown) => console.error("[定时任务] 立即运行失败:", error));
    await Promise.race([run, delay(BEGIN_MS)]);
    if (isRunning) return "running";
    const trigger = asked && lazily.getAutomationTrigger(asked.triggerId);
    return trigger && isAskedFor(trigger) && runner.sessionOf(id) === undefined ? "waiting" : "begun";
  }
  /**
   * Ends the automation's run, and the sessions to which that has handed work: they may still be at it when its own
   * turn has ended.
   */
  function stopWorkOf(automationId: string, runsIn: string | undefined): void {
    const isItsOwn = ({ sourceAutomationId, automationGraduated }: StoredAgentSession) =>
      sourceAutomationId === automationId && !automationGraduated;
    const handedOn = sessions
      .listSessions(true)
      .filter((each) => isItsOwn(each) && each.delegationStatus === "running");
    // The ended sessions would wake their parents with what they have done.
    for (const id of new Set(handedOn.flatMap(({ parentSessionId }) => parentSessionId ?? [])))
      sessions.updateSession(id, { stoppedByUser: true }, { inPassing: true });
    for (const sessionId of [...(runsIn ? [runsIn] : []), ...handedOn.map(({ id }) => id)]) {
      ports.runs.person
        .stop(sessionId)
        .catch((error: unknown) => console.warn(`[定时任务] 已删除任务的运行未能停止: ${sessionId}`, error));
    }
  }
  /** What it has going on ends with it, unless that is who deletes it: then it comes to its own end. */
  function deleteAutomation(id: string, isByItself = false): boolean {
    const sessionId = runner.sessionOf(id);
    const isDeleted = service().deleteAutomation(id);
    if (isDeleted && !isByItself) stopWorkOf(id, sessionId);
    return isDeleted;
  }
  const recommendations = createRecommendations({
    path: paths.recommendations,
    changed: () => windows.sendToAll("recommendation:changed"),
  });
  sessions.onWorkspaceDeleted(async (workspace) => {
    // The folder of a project stays, and may become a workspace again.
    if (workspace.rootPath) return void service().pauseAutomationsForWorkspace(workspace.id);
    for (const { id, workspaceId } of service().listAutomations()) {
      if (workspaceId === workspace.id) deleteAutomation(id);
    }
  });

  /** Once a person has written in its session, also from a chat, that is theirs: the next run begins a new one. */
  const companion: TurnCompanion = {
    name: "定时任务会话",
    begin({ session, request }) {
      const { initiator, taskNotice } = request;
      const isWord = (initiator === "user" || initiator === "external") && !taskNotice;
      const isTaken = isWord && session.sourceAutomationId && !session.automationGraduated;
      if (isTaken) sessions.updateSession(session.id, { automationGraduated: true }, { touchUpdatedAt: false });
      return undefined;
    },
  };

  return {
    companion,
    start(): void {
      hasStarted = true;
      scheduler.start();
      service();
    },
    /** At the quit. */
    stop(): void {
      runner.close();
      scheduler.stop();
    },
    /** Somebody else goes on with them. */
    forget(): void {
      hasStarted = false;
      scheduler.stop();
      opened = undefined;
    },
    /** The automations that have a next time, in words for the person. */
    due: () =>
      (opened?.service.listAutomations() ?? []).flatMap(({ active, nextRunAt, name }) =>
        active && nextRunAt !== undefined ? `定时任务「${name}」` : [],
      ),
    triesAgainAt: (sessionId: string) =>
      triesAgainAt(opened?.file.read() ?? readAutomationIndex(paths.automations), sessionId),
    /** The chats in which the automation reports that runs in this session now. */
    chatsOf(sessionId: string): readonly AutomationNotificationTarget[] {
      const automation = opened
        ? opened.service.getAutomation(runner.runningIn(sessionId) ?? "")
        : automationAtWork(readAutomationIndex(paths.automations), sessionId);
      return (automation?.notificationTargets ?? []).filter(({ enabled }) => enabled);
    },
    registerHandlers(messages: PageMessages): void {
      const listChats = () => ports.chats().listChats();
      registerAutomationHandlers(messages, {
        ...ports,
        service: lazily,
        runAutomationNow,
        deleteAutomation,
        recommendations,
        listChats,
      });
    },
    isThere: (id: string): boolean => lazily.getAutomation(id) !== undefined,
    toolsFor(turn: AutomationToolTurn) {
      const session = sessions.getSession(turn.sessionId);
      // To whom a run hands work, they are part of it, also when it has ended meanwhile.
      const places = [turn.sessionId, session?.rootSessionId ?? turn.sessionId];
      const isOrdered = turn.initiator === "user" || turn.initiator === "external" || session?.automationGraduated;
      const origin = isOrdered ? undefined : (session?.sourceAutomationId ?? undefined);
      return createAutomationTools({
        service: lazily,
        runAutomationNow,
        deleteAutomation,
        turn,
        session,
        orderedIn: () => ports.chats().orderedIn(turn.sessionId),
        currentAutomationId: places.map(runner.runningIn).find(Boolean) ?? origin,
      });
    },
    /** Takes in those of another computer that are not here yet, switched off. */
    merge(packed: unknown, { warn, keepOwn }: Pick<MergeContext, "warn" | "keepOwn">): boolean {
      service();
      const { file } = opened!;
      const own = file.read().automations;
      const foreign = automationsIn(packed);
      // Each run is a change, too, and none of the person's.
      const edited = ({ id, name, editedAt }: Automation) => ({ id, name, updatedAt: editedAt });
      keepOwn(own.map(edited), foreign.map(edited));
      const known = new Set(own.map(({ id }) => id));
      const newcomers = foreign.filter(({ id }) => !known.has(id)).map(withExactPreset);
      if (newcomers.length === 0) return false;
      file.change((draft) => draft.automations.push(...newcomers.map((one) => ({ ...one, active: false }))));
      tellOfChange();
      warn(`导入的定时任务是关闭的，需要你确认后再启用: ${newcomers.map(({ name }) => name).join("、")}`);
      return true;
    },
    mergeRecommendations: recommendations.merge,
    /** For the presets: who uses them. */
    presetUsers: {
      listAutomations: (): readonly Automation[] => service().listAutomations(),
      rebindAutomation(id: string, reference: PresetReference | null, options?: { inPassing: boolean }): Automation {
        const preset = reference ? { presetReference: reference } : { presetId: "" };
        const automation = lazily.updateAutomation({ id, ...preset }, options);
        if (!automation) throw new Error(`自动任务不存在: ${id}`);
        return automation;
      },
    },
  };
}
