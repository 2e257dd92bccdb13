import { expect, test, vi } from "vitest";
import type { DesktopWindow } from "../runtime";
import { createMessageRegistry } from "./registry";

const request = { window: {} as DesktopWindow };

test("a name has one handler until it is released", () => {
  const registry = createMessageRegistry();
  const release = registry.handle("window:is-maximized", () => true);
  expect(() => registry.handle("window:is-maximized", () => false)).toThrow("already has a handler");
  release();
  registry.handle("window:is-maximized", () => false);
  release();
  expect(registry.handledNames()).toEqual(["window:is-maximized"]);
  expect(registry.dispatch("request", "app", request, "window:is-maximized", [])).toBe(false);
});

test("a message reaches its handler only under its own kind", () => {
  const registry = createMessageRegistry();
  const listener = vi.fn();
  registry.onNotice("window:move-reply", listener);
  for (const [kind, name] of [
    ["request", "window:move-reply"],
    ["notice", "window:minimize"],
    ["notice", "toString"],
  ] as const) {
    expect(() => registry.dispatch(kind, "app", request, name, [])).toThrow(`此功能尚未提供`);
  }
  registry.dispatch("notice", "app", request, "window:move-reply", ["handoff", null]);
  expect(listener.mock.calls).toEqual([[request, "handoff", null]]);
});

test("a message of one special window is refused from every other page", () => {
  const registry = createMessageRegistry();
  const listener = vi.fn();
  registry.onNotice("agent-preview:ready", listener);
  const send = (sender: "app" | "agent-preview") =>
    registry.dispatch("notice", sender, request, "agent-preview:ready", []);
  expect(() => send("app")).toThrow("此窗口无权使用“agent-preview:ready”");
  expect(listener).not.toHaveBeenCalled();
  send("agent-preview");
  expect(listener).toHaveBeenCalledOnce();
});
