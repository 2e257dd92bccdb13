/*
 * Checks the rules of the message registry: one handler for a name, dispatch only under the
 * message's own kind, and the right sender. Each test builds its own registry, so handlers do not
 * leak from one to the next.
 */
import { expect, test, vi } from "vitest";
import type { DesktopWindow, HiddenPage } from "../runtime";
import { createMessageRegistry } from "./registry";

/**
 * An empty object will do as the window, since the registry uses it only as a key for limits, and
 * none are set here. Without a `page` property the request counts as one from the app.
 */
const request = { window: {} as DesktopWindow };

test("a name has one handler until it is released", () => {
  const registry = createMessageRegistry();
  const release = registry.handle("settings:get-system-theme", () => true);
  expect(() => registry.handle("settings:get-system-theme", () => false)).toThrow("already has a handler");
  release();
  registry.handle("settings:get-system-theme", () => false);
  // The first release is called again on purpose: it must not remove the handler that has taken
  // the name since.
  release();
  expect(registry.handledNames()).toEqual(["settings:get-system-theme"]);
  expect(registry.dispatch("request", request, "settings:get-system-theme", [])).toBe(false);
});

test("a message reaches its handler only under its own kind", () => {
  const registry = createMessageRegistry();
  const listener = vi.fn();
  registry.onNotice("window:move-reply", listener);
  // The first name has a handler, but of another kind; the other two have none. `toString` is a
  // property that plain objects inherit, so it must not pass for a message.
  for (const [kind, name] of [
    ["request", "window:move-reply"],
    ["notice", "window:close"],
    ["notice", "toString"],
  ] as const) {
    expect(() => registry.dispatch(kind, request, name, [])).toThrow(`此功能尚未提供`);
  }
  registry.dispatch("notice", request, "window:move-reply", ["handoff", null]);
  expect(listener.mock.calls).toEqual([[request, "handoff", null]]);
});

test("what hidden pages send no window may send, and the other way round", () => {
  const registry = createMessageRegistry();
  const listener = vi.fn();
  registry.onNotice("agent-preview:ready", listener);
  registry.handle("settings:get-system-theme", listener);
  // The `page` property alone makes the registry treat the sender as a hidden page.
  const hidden = { page: {} as HiddenPage };
  expect(() => registry.dispatch("notice", request, "agent-preview:ready", [])).toThrow(
    "此窗口无权使用“agent-preview:ready”",
  );
  // Kind and handler are right here, so the sender is the only reason to refuse. Both messages
  // share one listener, which lets a single check cover both refusals.
  expect(() => registry.dispatch("request", hidden, "settings:get-system-theme", [])).toThrow("此窗口无权使用");
  expect(listener).not.toHaveBeenCalled();
  registry.dispatch("notice", hidden, "agent-preview:ready", []);
  expect(listener.mock.calls).toEqual([[hidden]]);
});
