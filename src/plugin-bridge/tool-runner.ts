/*
 * Keeps the page's tool handlers by id and answers pushed calls with a handler's result or an
 * error text. A call push starts a run that looks up the handler, awaits it and sends the outcome
 * back under the call's id. A cancel push only aborts that run's signal; the handler decides what
 * to do about it.
 */
import type { PluginToolCall, PluginToolHandler, Riziro } from "@riziro/plugin-api";
import { messageOf } from "@riziro/shared";
import type { PluginPagePushes } from "@riziro/shared/plugins";
import type { FrameLine } from "./frame-line";

/** Runs the tools that the page has registered, whenever an agent calls one. */
export function createToolRunner(line: FrameLine): Riziro["tools"] {
  const handlers = new Map<string, PluginToolHandler>();
  const running = new Map<string, AbortController>();

  async function run({ callId, toolId, args }: PluginPagePushes["plugin-host:tool-call"][0]): Promise<void> {
    const controller = new AbortController();
    running.set(callId, controller);
    try {
      const handler = handlers.get(toolId);
      if (!handler) throw new Error("工具尚未注册");
      // Sent within the `try`, so a result that fails on its way is reported as an error of the
      // same call.
      await line.ask("plugin-host:tool-result", callId, await handler(args, callOf(callId, controller.signal)));
    } catch (error) {
      // Nobody waits any more when this fails too.
      await line.ask("plugin-host:tool-result", callId, null, messageOf(error)).catch(() => {});
    } finally {
      running.delete(callId);
    }
  }
  line.onPush("plugin-host:tool-call", (call) => void run(call));
  // A cancel for a call that has already ended finds no controller and does nothing.
  line.onPush("plugin-host:tool-cancel", (callId) => running.get(callId)?.abort());

  return {
    async register(id, handler) {
      // Stored before the host is asked, so a call that comes ahead of the answer finds its
      // handler.
      handlers.set(id, handler);
      try {
        await line.ask("plugin-host:tool-register", id);
      } catch (error) {
        handlers.delete(id);
        throw error;
      }
    },
  };
}

const callOf = (callId: string, signal: AbortSignal): PluginToolCall => ({
  callId,
  isCancelled: () => signal.aborted,
  onCancel(listener) {
    // The abort event does not fire again for late listeners, so one that is added after the
    // cancel is called at once.
    if (signal.aborted) listener();
    else signal.addEventListener("abort", listener, { once: true });
    return () => signal.removeEventListener("abort", listener);
  },
});
