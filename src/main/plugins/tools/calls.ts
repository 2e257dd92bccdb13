/** A call of an agent on its way to the page that runs the tool, and back. */
import { randomUUID } from "node:crypto";
import type { PluginToolArguments, PluginToolContribution } from "@riziro/shared/plugins";
import type { Grants } from "../grants";
import { PluginHostError, type RequestLimiter } from "../operations";
import type { PluginLibrary } from "../packages";
import type { PageRequestTable } from "../pages/requests";
import type { UnseenPages } from "../pages/unseen-pages";
import type { PluginPageView } from "../pages/views";

interface ToolCallsPorts {
  library: Pick<PluginLibrary, "find">;
  grants: Pick<Grants, "permit">;
  limiter: RequestLimiter;
  unseenPages: UnseenPages;
}

const REGISTRATION_MS = 10_000;
const LONGEST_RESULT = 1_000_000;
const LONGEST_FAILURE = 2000;

export type ToolCalls = ReturnType<typeof createToolCalls>;

export function createToolCalls({ library, grants, limiter, unseenPages }: ToolCallsPorts) {
  // Keyed weakly by view, so registrations go with their page, and a page opened later has to
  // register its tools again.
  const registrations = new WeakMap<PluginPageView, Map<string, PromiseWithResolvers<void>>>();
  // Calls that were sent to a page and wait for its answer, by call id. The view is kept to check
  // who answers.
  const pending = new Map<string, PromiseWithResolvers<unknown> & { view: PluginPageView }>();

  /** Either side may be first. */
  function registrationOf(view: PluginPageView, toolId: string): PromiseWithResolvers<void> {
    const ofView = registrations.get(view) ?? new Map<string, PromiseWithResolvers<void>>();
    registrations.set(view, ofView);
    // Whoever comes first makes the promise, and the other finds it. Once resolved it stays so,
    // and later calls to the same tool on this view don't wait.
    const known = ofView.get(toolId) ?? Promise.withResolvers<void>();
    ofView.set(toolId, known);
    return known;
  }

  // Waits at most 10 seconds for the page to register the tool. A timeout rejects this wait alone:
  // the shared registration stays open, so a page that registers late still serves the next call.
  async function registered(view: PluginPageView, toolId: string): Promise<void> {
    const late = Promise.withResolvers<never>();
    const unregistered = new PluginHostError("PLUGIN_REQUEST_TIMEOUT", "插件工具未在 10 秒内注册");
    const timer = setTimeout(() => late.reject(unregistered), REGISTRATION_MS);
    try {
      await Promise.race([registrationOf(view, toolId).promise, late.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  const requests: PageRequestTable = {
    async "plugin-host:tool-register"(view, toolId) {
      await grants.permit(view.pluginId, "agent.tools");
      const tools = (await library.find(view.pluginId))?.manifest.contributes.tools ?? [];
      // The tool must be declared for this very page, not merely by the same plugin.
      const tool = tools.find(({ id, pageId }) => id === toolId && pageId === view.pageId);
      if (!tool) throw new Error("工具不属于当前插件页面");
      registrationOf(view, tool.id).resolve();
    },
    "plugin-host:tool-result"(view, callId, value, failure) {
      if (typeof callId !== "string") throw new Error("工具调用标识非法");
      const call = pending.get(callId);
      // A page can answer only the calls it was sent. An id that is unknown or already finished
      // finds no call and fails here too.
      if (call?.view !== view) throw new Error("工具结果来源不匹配");
      // Removed before the answer is judged, so a second answer to the same call is refused.
      pending.delete(callId);
      if (typeof failure === "string") return call.reject(new Error(failure.slice(0, LONGEST_FAILURE)));
      // JSON.stringify gives undefined for undefined, which has no length, hence the null. The
      // limit counts characters of the JSON: a string of 1,000,000 letters is refused, as its
      // quotes make it 1,000,002.
      const text = JSON.stringify(value ?? null);
      if (text.length <= LONGEST_RESULT) call.resolve(value ?? null);
      else call.reject(new Error("插件工具结果必须为 1 MB 以内的 JSON"));
    },
  };

  return {
    requests,

    /** Rejects with words for the agent. */
    async run(
      pluginId: string,
      { id: toolId, pageId }: Pick<PluginToolContribution, "id" | "pageId">,
      args: PluginToolArguments,
      signal: AbortSignal,
    ): Promise<unknown> {
      // Asked before a page is opened for nothing, and again after the wait for the registration,
      // during which the grant may have been withdrawn.
      await grants.permit(pluginId, "agent.tools");
      return unseenPages.use(pluginId, pageId, async (view) => {
        // Opening the page can take a while, and the agent may have given up meanwhile. A listener
        // added to a signal that has already aborted would not fire.
        signal.throwIfAborted();
        const callId = randomUUID();
        const cancel = () => limiter.cancel(pluginId, callId);
        signal.addEventListener("abort", cancel);
        try {
          return await limiter.run({
            ...{ pluginId, requestId: callId, owner: view },
            async run(limited) {
              await registered(view, toolId);
              await grants.permit(pluginId, "agent.tools");
              limited.throwIfAborted();
              const answer = Promise.withResolvers<unknown>();
              // Must be set before the page is told, since `plugin-host:tool-result` looks the
              // call up here.
              pending.set(callId, { ...answer, view });
              view.tell("plugin-host:tool-call", { callId, toolId, args });
              return answer.promise;
            },
          });
        } finally {
          signal.removeEventListener("abort", cancel);
          // After an abort or a timeout the entry is still there, and removing it makes a late
          // result fail. The page hears `tool-cancel` after successful calls as well, so it has to
          // bear that for a call it has finished.
          pending.delete(callId);
          view.tell("plugin-host:tool-cancel", callId);
        }
      });
    },
  };
}
