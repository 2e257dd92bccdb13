/** A call of an agent on its way to the page that runs the tool, and back. */
import { randomUUID } from "node:crypto";
import type { PluginToolArguments, PluginToolContribution } from "@riziro/shared/plugins";
import type { Grants } from "../grants";
import { PluginHostError, type RequestLimiter } from "../operations";
import type { PluginLibrary } from "../packages";
import type { PageRequestTable } from "../pages/requests";
import type { UnseenPages } from "../pages/unseen-pages";
import type { PluginDocument } from "../pages/views";

interface ToolCallsPorts {
  library: Pick<PluginLibrary, "find">;
  grants: Pick<Grants, "permit">;
  limiter: RequestLimiter;
  unseenPages: UnseenPages;
}

/**
 * The words of the timeout in registered name the same 10 seconds, so the two change together.
 */
const REGISTRATION_MS = 10_000;
const LONGEST_RESULT = 1_000_000;
const LONGEST_FAILURE = 2000;

export type ToolCalls = ReturnType<typeof createToolCalls>;

export function createToolCalls({ library, grants, limiter, unseenPages }: ToolCallsPorts) {
  // Held by document and not by page id: a page that is loaded into a new document has to register
  // its tools again, and the entries of a document can go when the document does.
  const registrations = new WeakMap<PluginDocument, Map<string, PromiseWithResolvers<void>>>();
  // Remembers which document was asked, since a result counts only when it comes from there.
  const pending = new Map<string, PromiseWithResolvers<unknown> & { document: PluginDocument }>();

  /** Either side may be first. */
  function registrationOf(document: PluginDocument, toolId: string): PromiseWithResolvers<void> {
    const known = registrations.get(document) ?? new Map<string, PromiseWithResolvers<void>>();
    registrations.set(document, known);
    // Whoever comes first makes the promise, and the other finds the same one. Once resolved it
    // stays so, and later calls to the tool in this document pass without waiting.
    const registration = known.get(toolId) ?? Promise.withResolvers<void>();
    known.set(toolId, registration);
    return registration;
  }

  async function registered(document: PluginDocument, toolId: string): Promise<void> {
    // This promise can only reject, so the race ends with the registration or with the timeout.
    // The registration itself stays in the map, and a page that registers after the timeout still
    // serves the next call.
    const late = Promise.withResolvers<never>();
    const unregistered = new PluginHostError("PLUGIN_REQUEST_TIMEOUT", "插件工具未在 10 秒内注册");
    const timer = setTimeout(() => late.reject(unregistered), REGISTRATION_MS);
    try {
      await Promise.race([registrationOf(document, toolId).promise, late.promise]);
    } finally {
      clearTimeout(timer);
    }
  }

  const requests: PageRequestTable = {
    async "plugin-host:tool-register"(view, toolId) {
      const { document } = view;
      await grants.permit(view.pluginId, "agent.tools");
      const tools = (await library.find(view.pluginId))?.manifest.contributes.tools ?? [];
      // The id comes from the page, so it must match a tool that the manifest gives to this very
      // page; a tool of another page in the same plugin is refused.
      const tool = tools.find(({ id, pageId }) => id === toolId && pageId === view.pageId);
      if (!tool) throw new Error("工具不属于当前插件页面");
      registrationOf(document, tool.id).resolve();
    },
    "plugin-host:tool-result"(view, callId, value, failure) {
      if (typeof callId !== "string") throw new Error("工具调用标识非法");
      const call = pending.get(callId);
      // An unknown call has no document and fails here as well, which covers a second answer and
      // one that comes after the call has ended.
      if (call?.document !== view.document) throw new Error("工具结果来源不匹配");
      pending.delete(callId);
      if (typeof failure === "string") return call.reject(new Error(failure.slice(0, LONGEST_FAILURE)));
      // JSON.stringify gives undefined for undefined, which has no length to measure; a tool that
      // returns nothing therefore answers null.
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
      await grants.permit(pluginId, "agent.tools");
      return unseenPages.use(pluginId, pageId, async (view) => {
        // Opening the page may have taken a while, and a listener added to a signal that is
        // already aborted would never be called.
        signal.throwIfAborted();
        const { document } = view;
        const callId = randomUUID();
        const cancel = () => limiter.cancel(pluginId, callId);
        signal.addEventListener("abort", cancel);
        try {
          return await limiter.run({
            pluginId,
            requestId: callId,
            owner: document,
            async run(limited) {
              await registered(document, toolId);
              // Asked again because the call may have waited for its turn and for the
              // registration, and the permission may have been withdrawn meanwhile.
              await grants.permit(pluginId, "agent.tools");
              limited.throwIfAborted();
              const answer = Promise.withResolvers<unknown>();
              // Has to stand before the page is told, so that the answer finds its entry.
              pending.set(callId, { ...answer, document });
              view.tell("plugin-host:tool-call", { callId, toolId, args });
              return answer.promise;
            },
          });
        } finally {
          signal.removeEventListener("abort", cancel);
          pending.delete(callId);
          // Sent however the call ends, after a good result too.
          view.tell("plugin-host:tool-cancel", callId);
        }
      });
    },
  };
}
