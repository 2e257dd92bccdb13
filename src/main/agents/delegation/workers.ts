/** Children get their task, are continued and stopped, and end. */
import { randomUUID } from "node:crypto";
import { messageOf } from "@riziro/shared";
import type { PresetReference, RunCompletion } from "@riziro/shared/messages";
import { stricterPermissionMode } from "@riziro/shared/permissions";
import { presetIdentity } from "@riziro/shared/presets";
import {
  MAX_RUNNING_DELEGATIONS,
  normalizeAgentRuntime,
  traitsOf,
  type DelegationStatus,
} from "@riziro/shared/sessions";
import type { StoredAgentSession } from "../../workplace/sessions";
import { isOpen, isRunning, parentOf, type CancelReason, type Delegation, type DelegationRecords } from "./records";
import { checkedModel } from "./models";
import { lastWordsIn, cutShort, statusOfCompletion } from "./outcome";
import { resolveDelegationPlacement } from "./placement";
import type { Plan } from "./plan";
import type { DelegationPorts } from "./ports";
import { buildCollaboratorPrompt, NO_SUMMARY } from "./texts";

/**
 * Only the task is required. A missing modelId falls back to the preset's model and then to the
 * parent's, and a missing role becomes "custom".
 */
export interface TaskInput {
  task: string;
  taskKey?: string | undefined;
  forceNew?: boolean | undefined;
  title?: string | undefined;
  role?: string | undefined;
  expectedOutput?: string | undefined;
  placement?: string | undefined;
  relation?: string | undefined;
  modelId?: string | undefined;
  presetReference?: PresetReference | undefined;
}

/** Some turns are programs of hundreds of megabytes, and start more. So much the machine has for each. */
const MEMORY_OF_PROGRAM = 2 * 1024 ** 3;
/**
 * Raises the limit on small machines: 8 GiB would allow four programs and gets eight, 32 GiB
 * allows sixteen. MAX_RUNNING_DELEGATIONS caps either.
 */
const FEWEST_PROGRAMS = 8;
/**
 * Cuts what is stored with the child and shown in the plan. The prompt carries the whole task.
 */
const LONGEST_GOAL = 2_000;
const LONGEST_TITLE = 60;
const LONGEST_ROLE = 200;

/** Such a text stands in lists, where nothing in it may change what is around it. */
const lineOf = (text: string, longest: number) =>
  cutShort(text.replace(/[\s\p{Cc}\p{Bidi_Control}]+/gu, " ").trim(), longest);

/**
 * True for independent children as well, since create gives each child a sourceDelegationId. As
 * knownParent turns such sessions away, delegation stays one level deep.
 */
export const isDelegated = (session: StoredAgentSession | undefined) =>
  Boolean(session?.sourceDelegationId || session?.delegationDepth);

export type Workers = ReturnType<typeof createWorkers>;

/** `ended` is told once of each turn that a child has done for its parent. */
export function createWorkers(
  { sessions, runs, presets, findChannel, memory }: DelegationPorts,
  records: DelegationRecords,
  plan: Plan,
  ended: (delegation: Delegation) => void,
) {
  // Checks that a session may have children at work, and throws otherwise. `adding` is how many
  // the caller is about to set running: 1 to create or continue, 0 merely to check. Children in
  // line count as running too, so a full line leaves no room for more.
  function knownParent(parentId: string, adding: number): StoredAgentSession & { workspaceId: string } {
    const parent = sessions.getSession(parentId);
    if (!parent || isDelegated(parent)) throw new Error("协作子会话不能继续创建新的子会话");
    const count = records.current(parentId).filter(isRunning).length;
    if (count + adding > MAX_RUNNING_DELEGATIONS) {
      throw new Error(`当前父会话已有 ${count} 个运行中的协作子会话，最多允许 ${MAX_RUNNING_DELEGATIONS} 个`);
    }
    if (!parent.channelId) throw new Error("创建协作子会话需要可用的 channelId");
    if (!parent.workspaceId) throw new Error("创建协作子会话需要绑定工作区");
    // The field is written out again because the check above narrows the property but not the type
    // of a spread parent.
    return { ...parent, workspaceId: parent.workspaceId };
  }

  const { note } = records;
  // Set once by close and not reset. From then on nobody leaves the line, and finish records only
  // completed and failed work.
  let isClosed = false;

  /** As it is at this moment: the person may have changed it since the turn began. */
  const modeOf = (parent: StoredAgentSession) =>
    runs.ownerOf(parent.id)?.permissionMode() ?? presets.policyOf(parent).permissionMode;

  // Every end of a turn passes through here: completion, failure, stop and calling off. Since it
  // returns for a delegation that no longer runs, two ends of the same turn, such as a stop and
  // the refused order that follows it, count once, and `ended` is called once.
  function finish(
    delegation: Delegation,
    status: DelegationStatus,
    outcome: Pick<Delegation, "error" | "isStoppedByPerson"> & {
      resultSummary?: string;
      executionRunId?: string | undefined;
    } = {},
  ): void {
    // What the quit cuts off is told at the next start, as after a crash.
    if (!isRunning(delegation) || (isClosed && status !== "completed" && status !== "failed")) return;
    const { error, resultSummary: summary, executionRunId, isStoppedByPerson = false } = outcome;
    // The delegation in memory changes before anything is saved, so a failed save cannot leave it
    // running. Emptying blockedEvents keeps a question from outliving the turn that asked it.
    Object.assign(delegation, {
      status,
      error,
      resultSummary: summary,
      isStoppedByPerson,
      completedAt: Date.now(),
      blockedEvents: [],
    });
    // A failed save is only logged. The plan, the waits and the parent must hear of the end all
    // the same, or the parent would wait for a child that has stopped.
    try {
      const { callId, isKnown, childId } = delegation;
      // The result of the turn before, put there by reopen. It is carried over so that writing the
      // new result does not lose it.
      const former = sessions.getSession(childId)?.delegationResult?.former;
      const result = {
        updatedAt: Date.now(),
        status,
        executionRunId,
        callId,
        isUntold: delegation.isSubtask && !isKnown,
      };
      // Without a summary and without a former result only the status is noted. With a former one,
      // an empty summary is saved beside it: a continued child that is cancelled at once still has
      // its earlier result on record.
      const delegationResult = (summary || former) && { summary: summary ?? "", ...result, former };
      note(delegation.childId, { delegationStatus: status, ...(delegationResult && { delegationResult }) });
    } catch (cause) {
      console.error(`[协作] 子会话的结果未能保存: delegationId=${delegation.id}`, cause);
    }
    plan.changed(delegation.parentId, delegation.id, isStoppedByPerson ? "cancelled" : status);
    // The place that this child leaves can go to the next in line, and waits look at their
    // delegations again.
    records.changed();
    ended(delegation);
  }

  /**
   * Only so many programs work at once: other children follow as these end, or wait for the person; but those that wait
   * have their memory too.
   */
  const mostPrograms = Math.min(
    Math.max(Math.floor(memory / MEMORY_OF_PROGRAM), FEWEST_PROGRAMS),
    MAX_RUNNING_DELEGATIONS,
  );
  /** Children that stand in line have no turn yet. */
  const waiting: { delegation: Delegation; userMessage: string }[] = [];
  const isProgram = ({ childId }: Delegation) =>
    traitsOf(sessions.getSession(childId)?.agentRuntime).isProgram === true;
  // Compares the objects themselves, so the line must hold the very delegation that the records
  // hold, not a copy.
  const isInLine = (delegation: Delegation) => waiting.some((one) => one.delegation === delegation);

  // Fills free places from the front of the line. Two limits hold: programs at work up to
  // mostPrograms, and all begun programs, those waiting for an answer included, up to twice that.
  // With a limit of 8, fifteen begun and nine of them blocked leave six at work, so places is the
  // smaller of 2 and 1, and one starts.
  function startNext(): void {
    if (isClosed) return;
    const programs = records.running().filter((each) => isProgram(each) && !isInLine(each));
    const atWork = programs.filter((each) => !each.blockedEvents.some(isOpen));
    const places = Math.min(mostPrograms - atWork.length, 2 * mostPrograms - programs.length);
    // Places falls below zero when answers put blocked children back to work beyond the limit;
    // then nobody starts. Splice takes the children out of the line before they begin, so from
    // then on they count as begun.
    for (const { delegation, userMessage } of waiting.splice(0, Math.max(places, 0))) {
      begin(delegation, userMessage);
    }
  }
  // A question frees a place just as an end does, so the line is looked at after any change.
  records.onChange(startNext);

  // Children that are not programs begin at once. A program joins the end of the line even when
  // there is room, which keeps the order, and startNext may let it begin straight away.
  function enter(delegation: Delegation, userMessage: string): void {
    if (!isProgram(delegation)) return begin(delegation, userMessage);
    waiting.push({ delegation, userMessage });
    startNext();
  }

  // Turns the completion of a child's turn into the end of its delegation. While background tasks
  // are pending nothing is recorded, and the delegation goes on running.
  function end(delegation: Delegation, completion: RunCompletion): void {
    if (completion.backgroundTasksPending) return;
    const status = statusOfCompletion(completion);
    const error = status === "failed" ? completion.resultErrors?.join("\n") : undefined;
    const resultSummary = lastWordsIn(completion.messages) ?? NO_SUMMARY;
    const { stoppedByUser: isStoppedByPerson, runId: executionRunId } = completion;
    finish(delegation, status, { error, resultSummary, executionRunId, isStoppedByPerson });
  }

  /** It is at work again, and what came of it before counts no more. */
  function reopen(delegation: Delegation, more: Partial<Delegation>, ofChild: Partial<StoredAgentSession> = {}): void {
    // The call that orders the new turn wins over the old one. When the person goes on with the
    // child there is no new call, and the old one stays.
    const { childId, callId } = { ...delegation, ...more };
    // Only one earlier result is kept. If B is stored with A as its former, the new entry is empty
    // with B as its former, and A is dropped. A child without any result gives an empty object
    // here, which the check for "summary" below tells apart.
    const { former: _, ...former } = sessions.getSession(childId)?.delegationResult ?? {};
    const nothingYet = { summary: "", updatedAt: Date.now(), status: "interrupted", callId } as const;
    const delegationResult = "summary" in former ? { ...nothingYet, former } : undefined;
    // The child's fields are saved before the delegation changes in memory, so if saving throws,
    // the delegation still stands as ended and is not running without a turn.
    note(childId, { delegationStatus: "running", delegationResult, delegationTakenBack: undefined, ...ofChild });
    Object.assign(delegation, {
      status: "running",
      startedAt: Date.now(),
      error: undefined,
      resultSummary: undefined,
      completedAt: undefined,
      cancelRequested: undefined,
      takenBack: undefined,
      isStoppedByPerson: false,
      isOfEarlierHost: false,
      ...more,
    });
    plan.changed(delegation.parentId, delegation.id, "running");
  }

  // Orders a turn for the child and returns without waiting for it. The fresh triggerId marks this
  // turn as the current one: once another begins, whatever the old one still reports no longer
  // matches and is ignored.
  function begin(delegation: Delegation, userMessage: string): void {
    const { id: taskId, parentId, childId: sessionId, sourceRunId, startedAt } = delegation;
    const triggerId = randomUUID();
    delegation.triggerId = triggerId;
    const order = new AbortController();
    // Lets stop take the order back while the child has no turn yet that could be stopped.
    delegation.withhold = () => order.abort();
    const actor = { type: "agent" as const, id: parentId };
    // Names the parent's run as the source if one was known when the work was ordered, and
    // otherwise its session.
    const source = sourceRunId ? { type: "run" as const, id: sourceRunId } : { type: "session" as const, id: parentId };
    runs
      .deliver(
        {
          sessionId,
          userMessage,
          taskId,
          triggerId,
          startedAt,
          initiator: "delegation",
          messageAuthor: actor,
          taskOrigin: { actor, source },
          taskAuthorization: { kind: "inherited", sourceRef: { type: "session", id: parentId } },
        },
        {
          source: "delegation",
          signal: order.signal,
          onComplete: (completion) => delegation.triggerId === triggerId && end(delegation, completion),
        },
      )
      .catch((error: unknown) => {
        // The order may fail after a newer turn has begun, and that turn must not be ended by it.
        if (delegation.triggerId !== triggerId) return;
        // An order taken back through withhold is cancelled work, not a failure, and so carries no
        // error.
        if (order.signal.aborted) finish(delegation, "cancelled");
        else finish(delegation, "failed", { error: messageOf(error) });
      });
  }

  // Searches only among this parent's delegations, and only in the workspace where the parent is
  // now. A worker with the same key in another workspace is not found, so a new one is made.
  function findByTaskKey({ id, workspaceId }: StoredAgentSession, taskKey: string) {
    for (const delegation of records.known(id)) {
      const child = sessions.getSession(delegation.childId);
      if (child?.delegationTaskKey === taskKey && child.workspaceId === workspaceId) return { delegation, child };
    }
    return undefined;
  }

  // Makes a child and sets it to work. Parent, workspace, preset and model are checked before the
  // session is created, so a refusal there leaves nothing behind. The delegation must be in the
  // records before enter, because startNext counts from them.
  function create(parentId: string, input: TaskInput, callId: string): Delegation {
    const parent = knownParent(parentId, 1);
    const { task, taskKey, expectedOutput } = input;
    const role = lineOf(input.role ?? "", LONGEST_ROLE) || "custom";
    const { placement, relation } = resolveDelegationPlacement(input);
    const runtime = normalizeAgentRuntime(parent.agentRuntime);
    const workspace = sessions.getWorkspace(parent.workspaceId);
    if (!workspace) throw new Error(`父会话工作区不存在: ${parent.workspaceId}`);
    const { presetReference, preset } = presets.forChild(input.presetReference, workspace.slug);
    const boundChannel = preset.channelId?.trim();
    // A channel bound by the preset may not offer the parent's model, so falling back on that is
    // refused. Naming a model in the input gets past this check.
    if (boundChannel && !preset.modelId && !input.modelId) {
      throw new Error(`预设「${preset.name}」已绑定渠道，但没有绑定模型`);
    }
    const isPresets = input.modelId === undefined && preset.modelId;
    // The input's model comes first, then the preset's, then the parent's. The channel comes from
    // the preset if it binds one, and otherwise from the parent, even when the input names the
    // model.
    const model = checkedModel(findChannel, input.modelId ?? preset.modelId ?? parent.modelId ?? "", {
      channelId: boundChannel || parent.channelId || undefined,
      runtime,
      purpose: isPresets ? `预设「${preset.name}」绑定模型` : "创建协作子会话",
    });

    const id = randomUUID();
    const sourceRunId = runs.ownerOf(parentId)?.runId;
    // A title that is blank or holds only control characters is replaced by the beginning of the
    // task, cleaned and cut in the same way.
    const title = lineOf(input.title ?? "", LONGEST_TITLE) || lineOf(`协作：${task}`, LONGEST_TITLE);
    const child = sessions.createSession({
      title,
      workspaceId: workspace.id,
      agentRuntime: runtime,
      fields: {
        ...model,
        parentSessionId: relation === "subtask" ? parentId : undefined,
        sourceSessionId: parentId,
        sourceRunId,
        delegationRelation: relation,
        delegationPlacement: placement,
        rootSessionId: parent.rootSessionId ?? parentId,
        sourceDelegationId: id,
        delegationTaskKey: taskKey,
        sourceAutomationId: parent.sourceAutomationId,
        // A subtask has all of this through its parent.
        ...(relation === "independent" && {
          attachedDirectories: [
            ...(parent.attachedDirectories ?? []),
            ...(workspace.rootPath ? [] : [sessions.foldersOf(parentId).cwd]),
          ],
          attachedFiles: parent.attachedFiles,
        }),
        presetId: presetReference.presetId,
        presetReference,
        permissionMode: modeOf(parent),
        delegationRole: role,
        delegationStatus: "running",
        delegationDepth: (parent.delegationDepth ?? 0) + 1,
        delegationGoal: cutShort(task, LONGEST_GOAL),
        // The parent has named the child.
        titleLockedAt: Date.now(),
      },
    });
    // The key moves to the new child, so that a later search does not find the former worker. This
    // matters with forceNew, which skips the search. The new child has the key already and must be
    // left out here.
    if (taskKey) {
      for (const other of sessions.listSessions(true)) {
        const isFormer = other.id !== child.id && other.delegationTaskKey === taskKey && parentOf(other) === parentId;
        if (isFormer && other.workspaceId === workspace.id) note(other.id, { delegationTaskKey: undefined });
      }
    }
    // callId follows the latest order and is replaced by continueWith; madeBy keeps the call that
    // created the child.
    const delegation: Delegation = {
      id,
      parentId,
      childId: child.id,
      isSubtask: relation === "subtask",
      status: "running",
      sourceRunId,
      callId,
      madeBy: callId,
      startedAt: Date.now(),
      isKnown: false,
      blockedEvents: [],
    };
    records.add(delegation);
    plan.begun(delegation, title, cutShort(task, LONGEST_GOAL));
    const { cwd, contextDir } = sessions.foldersOf(child.id);
    // Compares the real working folders instead of inferring it from the relation, so the warning
    // about others' files appears exactly when both work in one place.
    const isShared = cwd === sessions.foldersOf(parentId).cwd;
    const given = { parentSessionId: parentId, delegationId: id, role, task, expectedOutput, relation };
    enter(delegation, buildCollaboratorPrompt({ ...given, contextDir, isShared }));
    return delegation;
  }

  /** Takes it out of the line. */
  function withdraw(delegation: Delegation): boolean {
    const place = waiting.findIndex((one) => one.delegation === delegation);
    if (place < 0) return false;
    // The child has never seen this message. It is kept so that a later continuation can hand it
    // over.
    delegation.unread = waiting.splice(place, 1)[0]!.userMessage;
    return true;
  }

  return {
    isInLine,
    checkParent: (parentId: string) => void knownParent(parentId, 0),

    /** A worker that is found again has not read the new task. */
    createOrReuse(parentId: string, input: TaskInput, callId: string): { delegation: Delegation; reused: boolean } {
      if (!input.task.trim()) throw new Error("task 不能为空");
      const taskKey = input.taskKey?.trim();
      if (taskKey === "") throw new Error("taskKey 不能为空");
      if (taskKey && taskKey.length > 200) throw new Error("taskKey 最多 200 个字符");
      const parent = sessions.getSession(parentId);
      // With forceNew or without a key nothing is searched, and create runs in any case. An
      // unknown parent also ends up there, where knownParent refuses it.
      const found = parent && taskKey && !input.forceNew ? findByTaskKey(parent, taskKey) : undefined;
      if (!found) return { delegation: create(parentId, { ...input, taskKey }, callId), reused: false };
      // Throws when the request does not fit the worker, before anything about it is changed.
      checkReuse(found.child, input);
      // An ended worker counts as known from here on, so newsOfEnds does not wake the parent with
      // that result again.
      if (!isRunning(found.delegation)) records.noteKnown(found.delegation, true);
      return { delegation: found.delegation, reused: true };
    },

    // Gives an ended child a further turn. All checks come before reopen, so a refusal leaves the
    // delegation and its result as they were. The new order is unknown to the parent and not held
    // back, which lets its end wake the parent.
    continueWith(delegation: Delegation, message: string, callId: string): void {
      const { id, parentId, childId } = delegation;
      const child = sessions.getSession(childId);
      if (!child) throw new Error(`委派执行会话不存在: ${childId}`);
      if (isRunning(delegation)) {
        throw new Error(`委派正在运行中，无法追加指令。请先等待完成或停止后再继续: ${id}`);
      }
      const parent = knownParent(parentId, 1);
      const runtime = normalizeAgentRuntime(child.agentRuntime);
      const place = { channelId: child.channelId ?? undefined, runtime, purpose: "续跑原 Worker" };
      // The returned model is not used. The child keeps its own, and this call only checks that it
      // can still be had.
      checkedModel(findChannel, child.modelId ?? "", place);
      const parentMode = modeOf(parent);
      const own = child.permissionModeSource === "user" && child.permissionMode;
      // A mode that the person chose for the child survives if it is as strict as the parent's
      // present one or stricter. Otherwise the child gets the parent's mode, so that a
      // continuation never works with more freedom than its parent.
      const keepsOwn = own && stricterPermissionMode(own, parentMode) === own;
      const mode = { permissionMode: parentMode, permissionModeSource: "preset" };
      const sourceRunId = runs.ownerOf(parentId)?.runId;
      const order = { sourceRunId, callId, isKnown: false, isHeldBack: false, isWithPerson: false };
      reopen(delegation, order, keepsOwn ? {} : mode);
      // Read and cleared before enter, as leaving the line again sets it anew. A child called off
      // before it began then gets its first prompt, a blank line and the new message in one.
      const { unread } = delegation;
      delegation.unread = undefined;
      enter(delegation, unread ? `${unread}\n\n${message}` : message);
    },

    /**
     * The person speaks with a child that has not done its task: it goes on with that. Answers who has to hear of the end.
     * What its agent does not get done now either is no news to the parent.
     */
    goOnWithPerson(delegation: Delegation, triggerId: string): ((completion: RunCompletion) => void) | undefined {
      // Read before reopen, which resets these fields. The callback below relies on the old
      // isStoppedByPerson.
      const { isWithPerson, isStoppedByPerson, status, cancelRequested, takenBack } = delegation;
      const isUndone = status !== "completed" && cancelRequested !== "delegation_cancel";
      // A running child is taken on only if the person was already speaking with it. One at rest
      // is taken on if it has not completed its task and was not cancelled for
      // "delegation_cancel". Undefined means that the turn does not concern the parent.
      if (takenBack || !(isRunning(delegation) ? isWithPerson : isUndone)) return undefined;
      reopen(delegation, { triggerId, isWithPerson: true });
      return (completion) => {
        if (delegation.triggerId !== triggerId) return;
        const isDone = statusOfCompletion(completion) === "completed";
        // Only finished work becomes news again. After any other end the parent's knowledge stays
        // as it was.
        if (isDone) Object.assign(delegation, { isKnown: false, isHeldBack: false });
        // If the person had stopped the child and it is still not done, the end counts as their
        // stop once more. Otherwise it would look like a plain failure and could wake the parent.
        end(delegation, isDone || !isStoppedByPerson ? completion : { ...completion, stoppedByUser: true });
      };
    },

    /** A turn was taken back, or is there again: of what has come of it, only what stands counts. */
    readAgain(delegation: Delegation): void {
      // Without a stored result there is nothing to read again, and a running child will write its
      // own when it ends.
      const child = sessions.getSession(delegation.childId);
      if (!child?.delegationResult || isRunning(delegation)) return;
      const result = records.resultOf(child);
      Object.assign(delegation, result);
      note(child.id, { delegationStatus: result.status });
    },

    /** The person does not want it to begin. False for one that has. */
    callOff(delegation: Delegation): boolean {
      // The status is interrupted and marked as the person's doing, so newsOfEnds stays silent if
      // all untold children ended that way. The message stays in unread for a later continuation.
      if (!withdraw(delegation)) return false;
      finish(delegation, "interrupted", { isStoppedByPerson: true });
      return true;
    },

    /** Children in line do not begin any more; the next start tells that they were interrupted. */
    close: () => (isClosed = true),

    /** The delegation ends when the child's turn does. */
    stop(delegation: Delegation, reason: CancelReason): void {
      // Set before anything ends, so that the reason is already there when finish runs.
      // goOnWithPerson reads it later to tell whether the work was cancelled for good.
      delegation.cancelRequested = reason;
      const owner = runs.ownerOf(delegation.childId);
      withdraw(delegation);
      delegation.withhold?.();
      // Without an owner there is no turn whose end could be awaited, so the delegation ends here.
      // The order taken back above fails afterwards and finds it no longer running.
      if (!owner) return finish(delegation, "cancelled");
      owner.stopAndWait(reason).catch((error: unknown) => console.error(`[协作] ${messageOf(error)}`));
    },
  };
}

/**
 * Throws if a found worker does not fit the request. Only what the request names is compared, so
 * one with just a task and a key fits any worker. Stored sessions without placement or relation
 * count as "child" and "subtask".
 */
function checkReuse(child: StoredAgentSession, { placement, relation, modelId, presetReference }: TaskInput): void {
  const differs =
    (placement !== undefined && placement !== (child.delegationPlacement ?? "child")) ||
    (relation !== undefined && relation !== (child.delegationRelation ?? "subtask")) ||
    (modelId !== undefined && modelId !== child.modelId);
  if (differs) {
    throw new Error("taskKey 已绑定不同位置、关系或模型的 Worker；请续跑原委派，或用 forceNew 显式新建");
  }
  if (!presetReference) return;
  const own = child.presetReference;
  const { presetVersion } = presetReference;
  const isSame = own && presetIdentity(own) === presetIdentity(presetReference);
  // The version matters only if the request names one. A worker without a preset never fits a
  // request that has one, and the order of the checks keeps its missing reference from being read.
  if (!isSame || (presetVersion && presetVersion !== own.presetVersion)) {
    throw new Error("taskKey 已绑定不同预设的 Worker；请续跑原委派，或用 forceNew 显式新建");
  }
}
