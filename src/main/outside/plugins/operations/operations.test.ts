/*
 * Tests the dispatcher together with the real limiter, from the raw request to the answer. Most
 * tests share a table with a single fake operation whose address decides whether it succeeds,
 * fails or waits. Before each test the page, the permission, the limiter and the gate for waiting
 * requests are made anew, so no counts carry over. The last test replaces this with the full
 * operation table and a limiter that limits nothing, to see that wrong arguments are refused
 * everywhere.
 */
import { setTimeout as wait } from "node:timers/promises";
import { PLUGIN_PROTOCOL } from "@riziro/shared/plugins";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import * as z from "zod";
import { createDispatcher, createRequestLimiter, PluginHostError, rightsRevoked, type OperationTable } from ".";
import { createOperationTable } from "./table";
import type { PluginPageView } from "../pages/views";

let end: AbortController;
let view: PluginPageView;
let isPermitted: boolean;
let answer: ReturnType<typeof createDispatcher>;
let release: () => void;

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  end = new AbortController();
  view = { id: "view", pluginId: "com.example.a", document: { ended: end.signal } } as PluginPageView;
  isPermitted = true;
  // The gate behind every address that ends in "waits": such a request stays running until a test
  // calls `release`.
  const held = new Promise<void>((resolve) => (release = resolve));
  const table: Partial<OperationTable> = {
    "network.fetch": {
      permission: "network.fetch",
      input: z.object({ requestId: z.string(), url: z.url() }),
      run: async ({ url }) => {
        if (url.endsWith("fails")) throw new Error("/home/me/secret");
        if (url.endsWith("waits")) await held;
        return { status: 200, headers: {}, body: url };
      },
    },
  };
  const grants = {
    // Reads the flag at each call, so a test can take the permission away while a request is
    // running.
    async permit() {
      if (!isPermitted) throw new PluginHostError("PLUGIN_PERMISSION_DENIED", "不允许");
      return {} as never;
    },
  };
  answer = createDispatcher({ grants, limiter: createRequestLimiter(), table });
});
afterEach(() => {
  // Opens the gate even when a test has failed halfway, so no request is left hanging.
  release();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * `others` is spread last and replaces whole fields of the envelope, such as `operation`,
 * `payload` or `timeoutMs`.
 */
const ask = (requestId: string, path: string, others: object = {}) =>
  answer(view, {
    protocol: PLUGIN_PROTOCOL,
    requestId,
    operation: "network.fetch",
    payload: { requestId, url: `https://a.example/${path}` },
    ...others,
  });
const refusal = (code: string, message: string, others: object = {}) => ({
  ok: false,
  error: expect.objectContaining({ code, message, ...others }),
});

test("a request is answered, whatever comes of it", async () => {
  expect(await ask("a", "x")).toMatchObject({ ok: true, value: { status: 200 } });
  // The fake error contains a path. The page must get the general sentence in its place.
  expect(await ask("a", "fails")).toMatchObject(refusal("PLUGIN_INTERNAL_ERROR", "插件宿主操作失败"));
  const wrong = await ask("a", "x", { payload: { requestId: "a", url: 1 } });
  expect(wrong).toMatchObject({ error: { details: { problems: [expect.stringContaining("url")] } } });
  const unknown = refusal("PLUGIN_OPERATION_NOT_SUPPORTED", "未知的插件宿主操作");
  // The name fits the pattern of the envelope, so it is the table lookup that refuses it.
  expect(await ask("a", "x", { operation: "to-string" })).toMatchObject(unknown);
  isPermitted = false;
  expect(await ask("a", "x")).toMatchObject(refusal("PLUGIN_PERMISSION_DENIED", "不允许"));
});

// Each request gets one check further than the one before, so the rows also fix the order of the
// checks. "__proto__" fails because a name has to begin with a lower-case letter.
test.each<[unknown, string]>([
  [null, "RPC 请求必须是对象"],
  [{}, "不支持的插件 RPC 协议"],
  [{ protocol: PLUGIN_PROTOCOL, requestId: "a b" }, "requestId 非法"],
  [{ protocol: PLUGIN_PROTOCOL, requestId: "a", operation: "__proto__" }, "operation 非法"],
  [{ protocol: PLUGIN_PROTOCOL, requestId: "a", operation: "a" }, "RPC payload 缺失"],
  [{ protocol: PLUGIN_PROTOCOL, requestId: "a", operation: "a", payload: 1, timeoutMs: 0 }, "timeoutMs 超出宿主限制"],
])("an envelope that is none is answered too (%#)", async (request, message) => {
  expect(await answer(view, request)).toMatchObject({
    ...refusal("PLUGIN_INVALID_ARGUMENT", message),
    requestId: "invalid-request",
    operation: "invalid.request",
  });
});

test("what a plugin asks at once, and in a minute, has an end", async () => {
  // Nothing is awaited here: each call is admitted synchronously, so all four places are taken
  // before "e" asks.
  const waiting = ["a", "b", "c", "d"].map((id) => ask(id, "waits"));
  expect(await ask("e", "x")).toMatchObject(
    refusal("PLUGIN_RATE_LIMITED", "插件最多同时进行 4 项调用", { retryable: true }),
  );
  // All places are still taken, yet the answer is about the id, because the limiter looks for a
  // duplicate before it counts.
  expect(await ask("a", "x")).toMatchObject(refusal("PLUGIN_INVALID_ARGUMENT", "requestId 已在使用"));
  release();
  for (const each of await Promise.all(waiting)) expect(each.ok).toBe(true);
  // The two refused requests were not counted. Four waiting ones and 26 from this loop make 30, so
  // the next one is over the limit of a minute.
  for (let count = 4; count < 30; count++) expect((await ask("a", "x")).ok).toBe(true);
  expect(await ask("a", "x")).toMatchObject(refusal("PLUGIN_RATE_LIMITED", "插件调用过于频繁，请稍后重试"));
});

test("nobody waits for what was cancelled, took too long, or has lost its page or its rights", async () => {
  const cancelled = ask("a", "waits");
  const operation = "requests.cancel";
  // The payload is the bare id of the request to cancel; "z" is the id of the cancelling request
  // itself.
  expect(await ask("z", "", { operation, payload: "a" })).toMatchObject({ value: { requestId: "a", cancelled: true } });
  expect(await cancelled).toMatchObject(refusal("PLUGIN_REQUEST_CANCELLED", "插件请求已取消"));
  // "a" has been removed from the running requests by now, so there is nothing left to cancel.
  expect(await ask("z", "", { operation, payload: "a" })).toMatchObject({ ok: false });
  const late = refusal("PLUGIN_REQUEST_TIMEOUT", "插件请求超时", { retryable: true });
  expect(await ask("a", "waits", { timeoutMs: 5 })).toMatchObject(late);

  const unpermitted = ask("b", "waits");
  // By now the request has passed the first permission check and waits at the gate, so the refusal
  // below comes from the second check, after the operation has run.
  await wait(5);
  isPermitted = false;
  release();
  expect(await unpermitted).toMatchObject(refusal("PLUGIN_PERMISSION_DENIED", "不允许"));
});

test("a page that is ended ends what it has asked", async () => {
  const asked = ask("a", "waits");
  // The reason is a `PluginHostError`, so the limiter hands it on as it is instead of the general
  // message for a cancelled request.
  end.abort(rightsRevoked());
  expect(await asked).toMatchObject(refusal("PLUGIN_REVOKED", "插件请求已取消（插件授权已撤销）"));
});

test("wrong arguments get into no operation", async () => {
  // The ports are empty, so an operation that let wrong input through would fail on a missing
  // function. That is no `PluginHostError`, and the dispatcher would log it.
  const table = createOperationTable({} as never);
  // The page declares the floating placement so that the floating rows get past that check and
  // reach their arguments.
  const page = { id: "main", placements: ["floating"] };
  const plugin = { manifest: { id: "com.example.a", contributes: { pages: [page] } } };
  // Five payloads for each operation would soon exceed 30 calls a minute, and a refusal by the
  // real limiter would also look like a pass.
  const limiter = { run: ({ run }: { run(signal: AbortSignal): unknown }) => run(end.signal) } as never;
  const ask = createDispatcher({ grants: { permit: async () => ({ plugin, grant: {} }) as never }, limiter, table });
  const wrong = { workspaceId: {}, providerId: 7, requestId: "../..", path: null, ignore: "yes" };
  for (const operation of Object.keys(table)) {
    // None of these is undefined, so operations that take no input have to refuse them all as
    // well.
    for (const payload of [null, 1, "../..", [1], wrong]) {
      const request = { protocol: PLUGIN_PROTOCOL, requestId: "a", operation, payload };
      expect(await ask({ ...view, pageId: "main" }, request), operation).toMatchObject({ ok: false });
    }
  }
  // Nothing stood behind these operations that could have answered.
  expect(console.warn).not.toHaveBeenCalled();
});
