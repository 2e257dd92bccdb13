/*
 * Pins down how a stored session is formed for lists and views, when its engine may still be
 * changed, and what the user reads when a channel does not fit the session's engine. The tables
 * run one function over many small records, so a row shows the effect of just the fields it names.
 * Both halves rest on the same rule: a session without a stored lock counts as locked, though a
 * draft without one may still switch.
 */
import { describe, expect, it } from "vitest";
import {
  canSwitchAgentRuntime,
  describeChannelRuntimeMismatch,
  normalizeAgentRuntime,
  normalizeAgentSessionRecord,
  type AgentSessionRecord,
  type AgentSessionRuntimeState,
} from ".";

/**
 * Holds just the required fields, so whatever else a result contains was filled in by the function
 * under test.
 */
const session: AgentSessionRecord = { id: "s", title: "周报", createdAt: 1, updatedAt: 2 };

describe("normalizeAgentSessionRecord", () => {
  it("gives every field a value and leaves out what the engines keep", () => {
    const projection = normalizeAgentSessionRecord({ ...session, sdkSessionId: "sdk", piEntryBindings: { a: 1 } });
    // The match below looks only at the fields it names. This count is what notices one that was
    // added or lost.
    expect(Object.keys(projection)).toHaveLength(42);
    expect(Object.values(projection)).not.toContain(undefined);
    expect(projection).toMatchObject({
      schemaVersion: 1,
      revision: 0,
      agentRuntime: "pi",
      agentRuntimeLocked: true,
      permissionMode: "bypassPermissions",
      presetReference: null,
      attachedFiles: [],
      stoppedByUser: false,
    });
    expect(projection).not.toHaveProperty("sdkSessionId");
    // This one stays absent when nothing was stored, since it has no default; the table below
    // shows that a stored value is kept.
    expect(projection).not.toHaveProperty("permissionModeSource");
  });

  // A pin is dropped for a session that has a parent of either kind, even though it was stored as
  // true.
  it.each<[string, Partial<AgentSessionRecord>, object]>([
    ["a revision below zero", { revision: -3 }, { revision: 0 }],
    ["a pinned session", { pinned: true }, { pinned: true }],
    ["a pinned child", { pinned: true, parentSessionId: "p" }, { pinned: false }],
    ["a pinned exploration", { pinned: true, explorationParentSessionId: "p" }, { pinned: false }],
    ["a stored lock that holds no longer", { agentRuntimeLocked: false }, { agentRuntimeLocked: false }],
    ["who chose the mode", { permissionModeSource: "user" }, { permissionModeSource: "user" }],
  ])("%s", (_, change, expected) => {
    expect(normalizeAgentSessionRecord({ ...session, ...change })).toMatchObject(expected);
  });

  it("copies a preset reference without its empty fields", () => {
    const presetReference = { presetId: "code", presetScope: "builtin-meta" as const, workspaceSlug: "" };
    const projection = normalizeAgentSessionRecord({ ...session, presetReference });
    expect(projection.presetReference).toEqual({ presetId: "code", presetScope: "builtin-meta" });
  });
});

describe("the choice of an engine", () => {
  // Empty bindings are no history, so that draft may switch; one entry is enough to forbid it. A
  // parent or an engine's session id forbids it even where the lock is stored as false.
  it.each<[string, (Partial<AgentSessionRecord> & AgentSessionRuntimeState) | null, boolean]>([
    ["no session", null, false],
    ["a session of early versions", {}, false],
    ["an unlocked session", { agentRuntimeLocked: false }, true],
    ["a draft", { draft: true, piEntryBindings: {} }, true],
    ["a locked draft", { draft: true, agentRuntimeLocked: true }, false],
    ["a draft with history", { draft: true, piEntryBindings: { a: 1 } }, false],
    ["an unlocked child", { agentRuntimeLocked: false, parentSessionId: "p" }, false],
    ["a session after its first run", { agentRuntimeLocked: false, sdkSessionId: "sdk" }, false],
  ])("%s: %s", (_, record, expected) => {
    expect(canSwitchAgentRuntime(record)).toBe(expected);
  });

  it.each([
    ["pi", "pi"],
    ["claude", "claude"],
    ["codex", "claude"],
    [undefined, "pi"],
    [null, "pi"],
  ])("%s runs with %s", (value, runtime) => {
    expect(normalizeAgentRuntime(value)).toBe(runtime);
  });

  it("tells why a channel cannot serve the session", () => {
    const channel = { name: "公司", enabled: true, provider: "openai", agentRuntimes: ["pi" as const] };
    // An empty change gives the channel as it stands, which offers only pi, to a claude session: a
    // mismatch. Null stands for a channel that was not found.
    const warn = (change: Partial<typeof channel> | null, sessionRuntime: "claude" | "pi" = "claude") =>
      describeChannelRuntimeMismatch({ channelId: "c", channel: change && { ...channel, ...change }, sessionRuntime });
    expect(warn({})).toBe("当前会话使用 Claude 引擎，所选渠道「公司」只支持 Pi 引擎；请新建会话后再选择");
    // With no engines at all the channel fails even a pi session, and an empty name leaves out the
    // quoted part.
    expect(warn({ agentRuntimes: [], name: "" }, "pi")).toBe(
      "当前会话使用 Pi 引擎，所选渠道没有开启 Agent 对话；请重新选择模型",
    );
    expect(warn({}, "pi")).toBeNull();
    // The engines differ here too, but a channel that is switched off gets no warning of this
    // kind.
    expect(warn({ enabled: false })).toBeNull();
    expect(warn(null)).toBeNull();
  });
});
