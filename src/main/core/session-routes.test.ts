/*
 * Checks, against hand-made selections and a client that only echoes, who serves an operation on a
 * session. The first table covers the route alone: a client, undefined for the desktop, or a
 * refusal. The later tests run operations through that route, then change the selection while one
 * is still pending.
 */
import { expect, test } from "vitest";
import { createCore } from "./index";
import { desktopAlone, type CoreClient, type CoreSelection, type CoreTargets } from "./selection";

const client: CoreClient = {
  capabilities: [],
  operate: async () => undefined,
  // Echoes the id it was given, so a test can see under which id the client was asked.
  applySessionUiAction: async (id, action) => ({ id, action }),
  updateSessionMeta: async (id, patch) => ({ id, patch }),
};

function targetsWith(selection: CoreSelection): CoreTargets {
  return { ...desktopAlone, selection: () => selection };
}

const local = { targetId: "local", generation: 3 };
/**
 * The colon in the Core's id makes the cases cover escaping: within a session id, "a:b" is written
 * "a%3Ab".
 */
const remote = { targetId: "studio", generation: 3, owner: "remote-core", coreId: "a:b" } as const;
const desktop: CoreSelection = { ...local, owner: "desktop" };
const localCore: CoreSelection = { ...local, owner: "local-core", client };

test.each<[string, CoreSelection, string, unknown]>([
  ["the desktop serves its own session", desktop, "s1", undefined],
  ["the desktop knows no session of a Core", desktop, "core:a%3Ab:s1", "远程会话不能由本机Core处理"],
  ["the Core on this machine", localCore, "s1", { client, sessionId: "s1" }],
  ["that Core, not ready", { ...local, owner: "local-core" }, "s1", "本地Core未就绪"],
  ["a remote Core", { ...remote, client }, "core:a%3Ab:s1", { client, sessionId: "s1", coreId: "a:b" }],
  ["a session of another Core", { ...remote, client }, "core:other:s1", "会话不属于当前Core或连接不可用"],
  ["a session of this desktop", { ...remote, client }, "s1", "会话不属于当前Core或连接不可用"],
  ["a damaged id", { ...remote, client }, "core:%:s1", "会话不属于当前Core或连接不可用"],
  ["a remote Core out of reach", remote, "core:a%3Ab:s1", "会话不属于当前Core或连接不可用"],
])("route: %s", (_, selection, sessionId, expected) => {
  const core = createCore(targetsWith(selection));
  // A string is the expected refusal; anything else, undefined included, is the expected route.
  if (typeof expected === "string") expect(() => core.resolveSessionClientRoute(sessionId)).toThrow(expected);
  else expect(core.resolveSessionClientRoute(sessionId)).toEqual(expected);
});

test("an operation runs on the Core that owns the session, and answers with the page's id", async () => {
  const onDesktop = createCore(targetsWith(desktop));
  expect(await onDesktop.routeSessionUiAction("s1", "pin")).toBeUndefined();

  // Unlike resolving a route, running an operation does not refuse a Core's session id here: the
  // local Core gets "core:x:s1" unchanged.
  const onLocalCore = createCore(targetsWith(localCore));
  expect(await onLocalCore.routeSessionMetaUpdate("core:x:s1", { title: "新" })).toMatchObject({ id: "core:x:s1" });

  // The client is asked for "s1" and echoes that, so the full id in the answer shows it was put
  // back.
  const onRemoteCore = createCore(targetsWith({ ...remote, client }));
  const session = await onRemoteCore.routeSessionUiAction("core:a%3Ab:s1", "pin");
  expect(session).toEqual({ id: "core:a%3Ab:s1", action: "pin" });
  await expect(onRemoteCore.routeSessionMetaUpdate("s1", {})).rejects.toThrow("当前远程会话不可用");
});

// Each row differs from `localCore` in one respect; the copied client has equal contents but
// another identity, which is what counts.
test.each<[string, CoreSelection]>([
  ["target", { ...localCore, targetId: "studio" }],
  ["generation", { ...localCore, generation: 4 }],
  ["connection", { ...localCore, client: { ...client } }],
])("an answer that comes after a change of the %s is dropped", async (_, next) => {
  let selection: CoreSelection = localCore;
  const core = createCore({ ...desktopAlone, selection: () => selection });
  const answer = core.routeSessionUiAction("s1", "pin");
  // Must come before the await: the operation has begun under `localCore`, and its answer is
  // checked against `next`.
  selection = next;
  await expect(answer).rejects.toThrow("Core 已切换，忽略旧会话响应");
});
