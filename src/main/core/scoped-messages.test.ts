/*
 * Checks that the target scope which a page attaches to a request is verified and removed before
 * the handler runs, and which refusal the page gets otherwise. `argumentsAfter` sends a request
 * from a memory page to a handler that returns its own arguments, so each table row can state
 * either the arguments seen or the refusal. The last test covers a desktop that has no other Core
 * to select.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { coreScopeKey } from "@riziro/shared/core-target";
import type { RequestName } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { registerCoreHandlers } from "./handlers";
import { createCore } from "./index";
import { desktopAlone, type CoreTargets } from "./selection";

/**
 * Both scopes name the same target and differ only in the generation, so a matching `targetId`
 * alone does not make a request current.
 */
const current = { targetId: "local", generation: 0 };
const stale = { targetId: "local", generation: 1 };
/**
 * Most requests carry their scope wrapped under this key as the last argument. The chat tools'
 * requests pass it bare, at the `position` that their rule gives.
 */
const wrapped = (scope: unknown) => ({ [coreScopeKey]: scope });

/** Sends a request as the bridge does and answers with the arguments that its handler saw. */
async function argumentsAfter(name: RequestName, args: unknown[], targets?: CoreTargets): Promise<unknown> {
  const desktop = createMemoryDesktop();
  const { page } = await desktop.windows.open({ address: "app:///index.html" });
  // The handler's first parameter is not something the page sent, so it is left out of what the
  // test compares.
  const seen = (_: unknown, ...rest: unknown[]) => rest;
  createCore(targets)
    .withScopeChecks(desktop.messages)
    .handle(name, seen as never);
  return (page.call as (name: string, ...args: unknown[]) => Promise<unknown>)(name, ...args);
}

// Undefined arguments around a scope vanish with it, while an explicit null stays: `["s1", null,
// scope, undefined]` arrives as `["s1", null]`. For `chat-tool:update-state` the scope stands at
// index 2, so the stale object at index 1 is plain data and is kept. `settings:update` has its
// wrapped argument passed on untouched.
test.each<[RequestName, unknown[], unknown[]]>([
  ["agent:get-skills", ["ws", wrapped(current)], ["ws"]],
  ["agent:search-messages", ["词", undefined, undefined, wrapped(current)], ["词"]],
  ["agent:get-sdk-messages", ["s1", null, wrapped(current), undefined], ["s1", null]],
  ["chat:list-conversations", [wrapped(current)], []],
  ["storage:get-stats", [], []],
  ["chat-tool:test", ["search", current], ["search"]],
  ["chat-tool:update-state", ["search", stale, null], ["search", stale]],
  ["settings:update", [wrapped(stale)], [wrapped(stale)]],
])("%s: the handler sees plain arguments", async (name, sent, seen) => {
  expect(await argumentsAfter(name, sent)).toEqual(seen);
});

// A scope of the wrong shape, such as a generation of -1 or null, gets the malformed text, and a
// well-formed one for another target or generation gets the stale text. With a current scope the
// first argument is still checked, so "core-chat:x:c1" is refused, and `chat:send-message` shows
// that this holds without a scope too.
test.each<[RequestName, unknown[], string]>([
  ["agent:get-skills", ["ws", wrapped(stale)], "Core 已切换，资源请求目标已过期"],
  ["agent:get-skills", ["ws", wrapped("local")], "Core 资源目标 scope 无效"],
  ["global-skill:list", [wrapped({ targetId: 1, generation: 0 })], "Core 资源目标 scope 无效"],
  ["user-profile:get", [wrapped(stale)], "Core 已切换，拒绝旧维护请求"],
  ["storage:cleanup", [{}, wrapped({ ...current, generation: -1 })], "Core 维护请求 scope 无效"],
  ["storage:cleanup", [{}, wrapped(null)], "Core 维护请求 scope 无效"],
  ["agent:get-sdk-messages", ["s1", wrapped({ ...current, targetId: "x" })], "Core payload scope 无效或已过期"],
  ["agent:get-sdk-messages", ["", wrapped(current)], "会话标识不能为空"],
  ["agent:get-sdk-messages", ["core:x:s1", wrapped(current)], "会话不属于当前本机 Core"],
  ["chat:get-messages", ["c1", wrapped({})], "Core Chat目标scope无效"],
  ["chat:get-messages", ["c1", wrapped(stale)], "Core已切换，Chat请求目标已过期"],
  ["chat:get-messages", ["core-chat:x:c1", wrapped(current)], "Chat对话所属Core与当前目标不一致"],
  ["chat:send-message", [{ conversationId: "core-chat:x:c1" }], "Chat对话所属Core与当前目标不一致"],
  ["chat-tool:update-state", ["search", {}, stale], "Core 已切换，请重试工具操作"],
  ["chat:submit-request", [{}, wrapped(stale)], "CHAT_SUBMIT_REJECTED: Core已切换，Chat请求目标已过期"],
])("%s %j is refused", async (name, sent, refusal) => {
  await expect(argumentsAfter(name, sent)).rejects.toThrow(refusal);
});

test.each<[RequestName, string]>([
  ["agent:get-skills", "当前 Core 未连接，不能访问资源；不会回退本机"],
  ["agent:search-messages", "当前 Core 未连接，无法读取所属领域数据"],
  ["agent:get-sdk-messages", "当前 Core 未连接，不能访问会话历史"],
  ["chat:list-conversations", "当前Core未连接，Chat不会回退本机"],
  ["chat-tool:get-all-tools", "当前 Core 未连接"],
])("%s is never answered from the desktop's data while a Core owns it", async (name, refusal) => {
  // Target and generation stay as they were and no scope is sent, so the owner alone causes these
  // refusals.
  const targets: CoreTargets = { ...desktopAlone, selection: () => ({ ...current, owner: "local-core" }) };
  await expect(argumentsAfter(name, [], targets)).rejects.toThrow(refusal);
});

test("without another Core the desktop is the only target, and no request reaches one", async () => {
  const desktop = createMemoryDesktop();
  const { page } = await desktop.windows.open({ address: "app:///index.html" });
  registerCoreHandlers(desktop.messages, createCore());

  const snapshot = await page.call("core-target:list");
  expect(snapshot).toEqual({
    currentId: "local",
    generation: 0,
    targets: [{ id: "local", name: "Desktop", kind: "local", status: "connected", executionOwner: "legacy" }],
  });
  // Selecting the target that is already current leaves the generation at 0, so scopes that pages
  // already hold do not become stale.
  expect(await page.call("core-target:select", "local")).toEqual(snapshot);
  await expect(page.call("core-target:select", "studio")).rejects.toThrow("找不到这个内核连接");
  expect(await page.call("core-target:channels")).toEqual([]);
  expect(await page.call("core-target:catalog-cache")).toBeNull();
  await expect(page.call("core-target:delete-channel", "c1")).rejects.toThrow("不能直接写入 Core");
  await expect(page.call("chat:submit-request", {} as never)).rejects.toThrow(
    /^CHAT_SUBMIT_REJECTED: 当前桌面入口不支持/,
  );
});
