/**
 * The library asks about a call twice. A hook comes first, whose answer may not take long; only what that leaves open
 * goes to `canUseTool`, which waits as long as it takes. So the host's check begins in the hook, and one that is not
 * settled there goes on: nothing is decided twice, and the person is asked only when the library waits for them.
 */
import { setTimeout as wait } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { CanUseTool, HookCallback, PermissionResult } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest, ToolInput } from "@riziro/agent-core/contract";
import { hostToolName, withFileBreaks, withoutServerKeys, withPlainPath } from "./tools";

/**
 * An isolated sub-agent's commands would run in the session's folder all the same, and its changes would lie where no
 * rewind looks.
 */
const NO_ISOLATION = "子代理只能在当前工作目录里工作：请去掉 isolation 后重试";

/** The library refuses a call when the hook takes too long. */
const LONGEST_IN_HOOK_MS = 1_000;

interface Call {
  name: string;
  input: ToolInput;
  toolUseId: string;
  subagentId: string | undefined;
}

interface Check {
  call: Call;
  result: Promise<PermissionResult>;
  /** The check goes no further before the person can be asked. */
  needsPerson: Promise<void>;
  letAsk(): void;
  endWith(signal: AbortSignal): void;
}

export function createPermissionCheck(request: AgentQueryRequest, stopped: AbortSignal) {
  const { cwd } = request;
  /** The checks of calls that have no result yet. Some providers give several calls one id. */
  const checks = new Set<Check>();

  async function resultOf(
    { name, input, toolUseId, subagentId }: Call,
    signal: AbortSignal,
    beforeAsking: () => Promise<void>,
  ): Promise<PermissionResult> {
    if (name === "Agent" && input["isolation"]) return { behavior: "deny", message: NO_ISOLATION };
    const hostName = hostToolName(name, request);
    const decision = stopped.aborted
      ? undefined
      : await request.canUseTool(hostName, withPlainPath(hostName, input, cwd), {
          toolUseId,
          subagentId,
          signal,
          beforeAsking,
        });
    if (!decision || stopped.aborted) return { behavior: "deny", message: "任务已停止", interrupt: true };
    if (decision.behavior !== "allow") return decision;
    const updatedInput = await withFileBreaks(name, withoutServerKeys(name, decision.updatedInput));
    return { behavior: "allow", updatedInput };
  }

  function begin(call: Call): Check {
    const end = new AbortController();
    const needed = Promise.withResolvers<void>();
    const possible = Promise.withResolvers<void>();
    const result = resultOf(call, AbortSignal.any([end.signal, stopped]), () => {
      needed.resolve();
      return possible.promise;
    });
    // Nobody may be left who waits for it.
    result.catch(() => {});
    return {
      call,
      result,
      needsPerson: needed.promise,
      letAsk: possible.resolve,
      endWith(signal) {
        if (signal.aborted) end.abort();
        else signal.addEventListener("abort", () => end.abort(), { once: true });
      },
    };
  }

  const beforeCall: HookCallback = async (event, _id, { signal }) => {
    if (event.hook_event_name !== "PreToolUse") return {};
    const { tool_name: name, tool_use_id: toolUseId, agent_id: subagentId } = event;
    const check = begin({ name, input: event.tool_input as ToolInput, toolUseId, subagentId });
    checks.add(check);
    check.endWith(signal);
    const late = wait(LONGEST_IN_HOOK_MS, undefined, { ref: false });
    const settled = check.result.catch(() => undefined);
    const result = await Promise.race([settled, check.needsPerson, late]);
    // Only the other answer can end the turn, and the library puts words of its own before a refusal from here.
    const isAllowed = result?.behavior === "allow" && !stopped.aborted;
    // When the library asks again, it is about what it has got from here.
    if (isAllowed) check.call = { ...check.call, input: result.updatedInput! };
    return {
      hookSpecificOutput: {
        hookEventName: "PreToolUse",
        ...(isAllowed
          ? { permissionDecision: "allow", updatedInput: result.updatedInput! }
          : { permissionDecision: "ask" }),
      },
    };
  };

  /** The library also asks here about what the hook has allowed, when it thinks a file sensitive itself. */
  const canUseTool: CanUseTool = async (name, input, { toolUseID, signal, agentID }) => {
    const call = { name, input, toolUseId: toolUseID, subagentId: agentID };
    const check = [...checks].find((begun) => isDeepStrictEqual(begun.call, call)) ?? begin(call);
    checks.delete(check);
    check.endWith(signal);
    check.letAsk();
    return check.result;
  };

  return {
    beforeCall,
    canUseTool,
    forget(toolUseIds: readonly string[]): void {
      for (const check of checks) if (toolUseIds.includes(check.call.toolUseId)) checks.delete(check);
    },
  };
}
