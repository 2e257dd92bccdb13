/** A session's stream goes to one window at a time. */
import type { DesktopWindow } from "@riziro/desktop";
import type { RunWindows } from "../ports";
import type { BindingEntry } from "./binding-log";

interface WindowBindings {
  windowOf(sessionId: string): DesktopWindow | undefined;
  bind(sessionId: string, window: DesktopWindow): void;
  /** For a turn that no window asked for: the one that has the session, else the one that fits best. */
  bindAny(sessionId: string): void;
  /** `isNamed`: the window asks for this very session, not for whatever runs. */
  mayTake(sessionId: string, window: DesktopWindow, isNamed: boolean): boolean;
  forget(sessionId: string): void;
}

export function createWindowBindings(windows: RunWindows, log: (entry: BindingEntry) => unknown): WindowBindings {
  const bindings = new Map<string, DesktopWindow>();

  function windowOf(sessionId: string): DesktopWindow | undefined {
    const window = bindings.get(sessionId);
    if (!window || windows.has(window)) return window;
    bindings.delete(sessionId);
    return undefined;
  }

  function bind(sessionId: string, window: DesktopWindow): void {
    const former = windowOf(sessionId);
    if (former === window) return;
    bindings.set(sessionId, window);
    log({ sessionId, to: window.id, ...(former ? { kind: "rebind", from: former.id } : { kind: "bind" }) });
    former?.send("agent:session-released", sessionId);
  }

  return {
    windowOf,
    bind,
    bindAny(sessionId) {
      const window = windows.showing(sessionId)[0] ?? windowOf(sessionId) ?? windows.primary();
      if (window) bind(sessionId, window);
    },
    mayTake(sessionId, window, isNamed) {
      const holder = windowOf(sessionId);
      if (!holder || holder === window) return true;
      const showing = windows.showing(sessionId);
      // While a tab moves, both windows show it, and the one that asks is the new one.
      return showing.includes(window) || (isNamed && !showing.includes(holder));
    },
    forget: (sessionId) => void bindings.delete(sessionId),
  };
}
