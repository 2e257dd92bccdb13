/** With these an agent hands parts of its task to others, and looks after them. */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { messageOf } from "@riziro/shared";
import { PRESET_SCOPES } from "@riziro/shared/presets";
import { MAX_RUNNING_DELEGATIONS, normalizeAgentRuntime } from "@riziro/shared/sessions";
import { createPace } from "@riziro/storage/work";
import * as z from "zod";
import { isRunning, type Delegation, type DelegationRecords } from "./records";
import { modelsOf } from "./models";
import type { DelegationPorts } from "./ports";
import { BLOCKED_NOTE, steerAfter } from "./texts";
import { blockedEventView, type createViews } from "./views";
import { waitForDelegations } from "./waiting";
import type { TaskInput, Workers } from "./workers";

interface ToolParts extends Pick<DelegationPorts, "sessions" | "presets" | "findChannel" | "answerAsParent"> {
  records: DelegationRecords;
  workers: Workers;
  views: ReturnType<typeof createViews>;
  noteRead(delegation: Delegation): void;
}

const common = { server: "collaboration", effect: "delegates" } as const;
/**
 * Applies when a wait names no timeout, and to `continue_delegation`, which offers no choice.
 * Longer requests are cut to the limit below: 7,200 seconds become 3,600.
 */
const USUAL_WAIT_SECONDS = 300;
const LONGEST_WAIT_SECONDS = 3600;

const text = z.string();
const delegationIds = z.array(text);
/**
 * One set of fields for both `delegate_agent` and each item of `delegate_agents`, so a field added
 * here reaches both.
 */
const task = {
  task: text.describe("交给子会话的完整说明：目标、已知事实、可以改哪些文件、怎样算完成。它看不到这里的对话"),
  taskKey: text.optional().describe("自定的键，最多 200 个字符。之后用同一个键会找回同一个 Worker"),
  forceNew: z.boolean().optional().describe("同一个 taskKey 也另建新的 Worker"),
  title: text.optional().describe("几个字的标题，用户在列表里看到它"),
  role: text.optional(),
  expectedOutput: text.optional().describe("要它交回什么"),
  placement: text.optional().describe("child（默认，列在本会话下）或 independent（单独的会话）"),
  relation: text.optional().describe("subtask 或 independent"),
  modelId: text.optional().describe("取自 list_available_agent_models；不传则继承当前模型"),
  presetReference: z
    .object({
      presetId: text,
      presetScope: z.enum(PRESET_SCOPES),
      workspaceSlug: text.optional(),
      presetVersion: text.optional(),
    })
    .optional(),
};

/**
 * Every tool is bound to `parentId` through this closure. The agent never names the parent itself,
 * and the delegation ids it passes are checked against it.
 */
export function createCollaborationTools(parentId: string, parts: ToolParts): AgentTool[] {
  const { sessions, presets, findChannel, answerAsParent, records, workers, views, noteRead } = parts;

  function known(id: string): Delegation {
    // An id that `find` doesn't know falls back to `parentId` and passes this line, so the lookup
    // below decides. Only a delegation that is known to belong to another parent gets this first
    // error.
    if ((records.find(id)?.parentId ?? parentId) !== parentId) throw new Error(`委派不属于当前父会话: ${id}`);
    const delegation = records.known(parentId).find((each) => each.id === id);
    if (!delegation) throw new Error(`未找到当前会话下的委派: ${id}`);
    return delegation;
  }

  /** What the agent has read here is no news to it later. */
  function told(delegation: Delegation) {
    // A running delegation is not marked, since its result is still to come and must remain news.
    if (!isRunning(delegation)) noteRead(delegation);
    return views.wholeViewOf(delegation);
  }

  // Gives the view as the agent will see it, with the permission mode worked out from the child's
  // own session and its cap. It throws when the delegation can't be created; `delegate_agent` lets
  // that end the call, while `delegate_agents` collects it.
  function start(input: TaskInput, callId: string) {
    const { delegation, reused } = workers.createOrReuse(parentId, input, callId);
    const view = views.viewOf(delegation);
    const child = sessions.getSession(delegation.childId)!;
    const { permissionMode } = presets.policyOf(child, { permissionModeOverride: sessions.permissionCapOf(child.id) });
    return { view: { ...view, permissionMode }, reused };
  }

  function stop(id: string) {
    const delegation = known(id);
    // Taken before the stop, because afterwards it could no longer tell whether there was anything
    // to stop. A delegation that has already ended is no error: it comes back with `stopped`
    // false.
    const stopped = isRunning(delegation);
    if (stopped) workers.stop(delegation, "delegation_cancel");
    const note = delegation.isOfEarlierHost
      ? "该委派不在当前运行内存中（可能因应用重启已中断），无法主动停止。"
      : undefined;
    return { delegation: views.viewOf(delegation), stopped, note };
  }

  // Runs while the list of tools is built, as its text goes into the description of
  // `delegate_agent`. That description keeps the choices of that moment until the tools are
  // created again.
  function choices(): string {
    const workspaceId = sessions.getSession(parentId)?.workspaceId;
    const slug = workspaceId ? sessions.getWorkspace(workspaceId)?.slug : undefined;
    return JSON.stringify(presets.choicesForChild(slug));
  }

  return [
    defineAgentTool({
      ...common,
      name: "list_available_agent_models",
      description:
        "列出当前父会话渠道下已启用、可用于协作子 Agent 的模型。需要给 delegate_agent/delegate_agents 指定 modelId 前应先调用此工具。",
      input: () => z.object({}),
      async run() {
        // A parent session that can't be found gives an empty object, so the fields are undefined
        // and the lookup below has to cope with a missing channel.
        const { channelId, modelId: currentModelId, agentRuntime } = sessions.getSession(parentId) ?? {};
        const { models, ...channel } = modelsOf(findChannel, {
          channelId: channelId ?? undefined,
          runtime: normalizeAgentRuntime(agentRuntime),
          purpose: "读取协作子会话可用模型",
        });
        // The rest of what `modelsOf` returns is passed on as it is. `currentModelAvailable` is
        // false when the parent's model is not in the list, even though that model is still
        // reported.
        return jsonOutcome({
          ...channel,
          currentModelId,
          currentModelAvailable: models.some(({ id }) => id === currentModelId),
          models: models.map(({ id, name, source }) => ({ id, name, source, current: id === currentModelId })),
          modelCount: models.length,
          note:
            models.length > 0
              ? "创建协作子会话时，可从 models[].id 中选择 modelId；不传则继承 currentModelId。"
              : "当前渠道没有启用的 Agent 模型，请先在渠道设置中启用模型。",
        });
      },
    }),
    defineAgentTool({
      ...common,
      name: "delegate_agent",
      description: `把一项互不依赖的子任务交给一个新的协作子会话（Worker），它随即开始工作。按职责选择 presetReference，可选：${choices()}`,
      input: () => z.object(task),
      async run(input, { toolUseId }) {
        // The return value is not used, so a refusal can only be a throw. It has to come before
        // `start`, which already creates the child.
        workers.checkParent(parentId);
        const { view, reused } = start(input, toolUseId);
        // With `reused` true the view is that of the earlier Worker and this task has not been
        // run, hence the different note.
        return jsonOutcome({
          delegation: view,
          effectivePermissionMode: view.permissionMode,
          effectiveModelId: view.modelId,
          effectivePresetReference: view.presetReference,
          reused,
          note: reused
            ? "已定位原 Worker，本次 task 未执行。运行中请等待；追加或重试请调用 continue_delegation。"
            : `${view.inLine ? "子会话在排队，会自动开始" : "子会话已启动"}。需要结果时调用 wait_for_delegations。`,
        });
      },
    }),
    defineAgentTool({
      ...common,
      name: "delegate_agents",
      description:
        "一次派出多项互不依赖的子任务，各由一个协作子会话（Worker）同时完成。每一项的字段与 delegate_agent 相同。",
      input: () =>
        z.object({
          items: z.array(z.object(task)).min(1).max(MAX_RUNNING_DELEGATIONS),
          sharedContext: text.optional().describe("每一项都要知道的背景，只写一次"),
        }),
      async run({ items, sharedContext }, { toolUseId }) {
        // Stands outside the loop's `try`: a parent that may not delegate fails the whole call
        // instead of filling `failures` with the same error for each item.
        workers.checkParent(parentId);
        const started: ReturnType<typeof start>[] = [];
        const failures: { index: number; title: string | undefined; error: string }[] = [];
        // Delegations that begin together share a write, and looks at the disk.
        const pace = createPace();
        for (const [index, item] of items.entries()) {
          await pace();
          // An item that fails leaves those already started running and lets the later ones go
          // ahead. Its zero-based index tells the agent which one to send again.
          try {
            // A blank task gets no background, or the background alone would pass for a task.
            // Otherwise "A" with the context " B " becomes "A", an empty line, the heading and
            // then "B".
            const shared = sharedContext?.trim() && item.task.trim() ? `\n\n共同背景：\n${sharedContext.trim()}` : "";
            started.push(start({ ...item, task: item.task + shared }, toolUseId));
          } catch (error) {
            failures.push({ index, title: item.title, error: messageOf(error) });
          }
        }
        // Pairs one field with the delegation's id, because positions in `started` no longer match
        // those in `items` once an item has failed.
        const each = (field: "permissionMode" | "modelId" | "presetReference") =>
          started.map(({ view }) => ({ delegationId: view.delegationId, [field]: view[field] }));
        // Reused ones are part of `started`. Of five items with one failure and one reuse, four
        // are in `started`: three created, one reused, one failed.
        const reusedCount = started.filter(({ reused }) => reused).length;
        return jsonOutcome({
          delegations: started.map(({ view, reused }) => ({ ...view, reused })),
          effectivePermissionModes: each("permissionMode"),
          effectiveModels: each("modelId"),
          effectivePresets: each("presetReference"),
          failures,
          createdCount: started.length - reusedCount,
          reusedCount,
          failedCount: failures.length,
          maxRunningDelegations: MAX_RUNNING_DELEGATIONS,
          note: "批量派工已处理；每项 reused=true 表示 task 未执行，追加请用 continue_delegation。新建项可用 wait_for_delegations 等待；失败项见 failures。",
        });
      },
    }),
    defineAgentTool({
      ...common,
      name: "wait_for_delegations",
      description:
        "等待一个或多个 Riziro 协作子会话完成，并返回结构化结果摘要。支持 all 等全部完成，或 any 等部分完成。子会话被阻塞（提问/权限）时提前返回 status=blocked 与 blockedEvent，先决定代答或交给用户。",
      input: () =>
        z.object({
          delegationIds: delegationIds.optional(),
          mode: z.enum(["all", "any"]).default("all"),
          minCompleted: z.number().default(1).describe("mode 为 any 时，至少要等几个完成"),
          timeoutSeconds: z.number().positive().default(USUAL_WAIT_SECONDS),
        }),
      async run({ delegationIds: ids = [], mode, minCompleted, timeoutSeconds }, { signal }) {
        // Ids given twice are merged, or one delegation would count as two completions. Named ids
        // may include delegations that have ended; without ids, only those running now are
        // watched. An unknown id throws before any waiting.
        const watched =
          ids.length > 0 ? [...new Set(ids)].map(known) : records.current(parentId).filter((each) => isRunning(each));
        if (watched.length === 0) return jsonOutcome({ delegations: [], note: "没有找到可等待的协作委派" });
        // Rounds and then keeps the number between 1 and what is watched, so that the wait can be
        // met. With three watched, 0 becomes 1, 2.4 becomes 2 and 10 becomes 3.
        const count = mode === "all" ? watched.length : Math.min(Math.max(Math.round(minCompleted), 1), watched.length);
        const timeoutMs = Math.min(timeoutSeconds, LONGEST_WAIT_SECONDS) * 1000;
        const { status, blocked } = await waitForDelegations(records, watched, { count, timeoutMs, signal });
        // Counted after the wait, as more may have ended than were asked for, or fewer when it
        // timed out or was blocked.
        const runningCount = watched.filter(isRunning).length;
        return jsonOutcome({
          status,
          blockedEvent: blocked && blockedEventView(blocked.event, blocked.delegation),
          mode,
          completedCount: watched.length - runningCount,
          runningCount,
          delegations: await Promise.all(watched.map(told)),
          behaviorSteer: steerAfter(watched),
          note: blocked && BLOCKED_NOTE,
        });
      },
    }),
    defineAgentTool({
      ...common,
      name: "list_delegations",
      description: "列出当前父会话创建的 Riziro 协作子会话及状态。",
      input: () => z.object({ includeCompleted: z.boolean().default(true) }),
      async run({ includeCompleted }) {
        // `runningCount` and the list both come from this one array, so the count is the same
        // whether or not completed ones are left out.
        const all = records.known(parentId);
        return jsonOutcome({
          maxRunningDelegations: MAX_RUNNING_DELEGATIONS,
          runningCount: all.filter(isRunning).length,
          delegations: all.filter((each) => includeCompleted || isRunning(each)).map(views.viewOf),
        });
      },
    }),
    defineAgentTool({
      ...common,
      name: "get_delegation_results",
      description:
        "按委派 ID 读取一个或多个 Riziro 协作子会话的结果摘要。适合先 list 后按需取结果，或父会话恢复后读取已完成子会话。",
      input: () => z.object({ delegationIds }),
      async run({ delegationIds: ids }) {
        // All ids are resolved before the first `told`, so an unknown one throws while nothing has
        // been marked as read. It doesn't wait: a running delegation is shown as it stands.
        const asked = ids.map(known);
        return jsonOutcome({ delegations: await Promise.all(asked.map(told)), behaviorSteer: steerAfter(asked) });
      },
    }),
    defineAgentTool({
      ...common,
      name: "stop_delegation",
      description: "停止一个正在运行的 Riziro 协作子会话。",
      input: () => z.object({ delegationId: text }),
      run: async ({ delegationId }) => jsonOutcome(stop(delegationId)),
    }),
    defineAgentTool({
      ...common,
      name: "stop_delegations",
      description: "批量停止多个正在运行的 Riziro 协作子会话。",
      input: () => z.object({ delegationIds }),
      async run({ delegationIds: ids }) {
        // A first pass that only checks. Without it, a wrong second id would throw after the first
        // delegation had been stopped, and the agent would see just the error.
        ids.forEach(known);
        return jsonOutcome({ results: ids.map(stop) });
      },
    }),
    defineAgentTool({
      ...common,
      name: "answer_delegation_question",
      description:
        "代答协作子会话的阻塞问题（AskUserQuestion），或审批权限请求（Permission）与计划。只有在能从用户指令或已核验上下文直接推出唯一答案时才代答；需要用户偏好、取舍或高风险授权时不要代答，问题会留在用户界面等待用户回答。从 blockedEvent 或 delegation 的 pendingBlockedEvents 获取 blockedEventId。",
      input: () =>
        z.object({
          blockedEventId: text,
          answers: z.record(text, text).optional().describe("以问题原文为键，以选项的 label 或自己的话为值"),
          permissionBehavior: z.enum(["allow", "deny"]).default("allow"),
          feedback: text.optional().describe("不批准计划时，写明要改什么"),
        }),
      async run({ blockedEventId, answers = {}, permissionBehavior: behavior, feedback }) {
        // The search is not limited to this parent, which is why the parent is compared before
        // anything is answered.
        const found = records.findBlocked(blockedEventId);
        if (!found) throw new Error(`阻塞事件不存在: ${blockedEventId}`);
        const { delegation, event } = found;
        if (delegation.parentId !== parentId) throw new Error(`委派不属于当前父会话: ${delegation.id}`);
        // The user may have answered in the meantime, so this is a normal outcome and not an
        // error.
        if (event.resolvedAt !== undefined) return jsonOutcome({ answered: false, note: "该阻塞事件已被解决" });
        // Addressed to the child's session and run, since the question was raised there and not in
        // the parent.
        const asked = { requestId: event.id, sessionId: delegation.childId, runId: event.runId };
        const type = event.kind;
        // Questions take only `answers`. Other kinds take the behavior, which is "allow" when the
        // agent leaves it out, together with any feedback.
        const answer = type === "ask_user" ? { answers } : { behavior, feedback };
        const { answered, note } = answerAsParent(parentId, asked, answer);
        return jsonOutcome({ answered, type, ...(type !== "ask_user" && { behavior }), note });
      },
    }),
    defineAgentTool({
      ...common,
      name: "continue_delegation",
      description:
        "给已经结束的协作子会话（完成、失败、取消或中断）追加指令，由原来的 Worker 带着它的上下文继续，并等待它的结果。",
      input: () => z.object({ delegationId: text, message: text }),
      async run({ delegationId, message }, { signal, toolUseId }) {
        const delegation = known(delegationId);
        // Comes before the wait, so that the wait sees the new run and not the end of the previous
        // one. If it throws, there is nothing to wait for.
        workers.continueWith(delegation, message, toolUseId);
        const wait = { count: 1, timeoutMs: USUAL_WAIT_SECONDS * 1000, signal };
        const { blocked } = await waitForDelegations(records, [delegation], wait);
        // The wait can end in three ways. A blocked child returns its event, one that is still
        // running after 300 seconds gets a hint to wait again, and one that has ended needs no
        // note. Only in the last case does `told` mark the result as read.
        return jsonOutcome({
          delegation: await told(delegation),
          blockedEvent: blocked && blockedEventView(blocked.event, delegation),
          note: blocked
            ? "子会话被阻塞：能确定答案就代答，确定不了就交给用户。"
            : isRunning(delegation)
              ? "子会话仍在运行中（等待超时），可稍后用 wait_for_delegations 等待结果。"
              : undefined,
        });
      },
    }),
  ];
}
