/** Admits what a plugin asks for, and ends it in time. All pages and tools of one plugin share what it has. */
import type { PluginDocument } from "../pages/views";
import { PluginHostError } from "./plugin-host-error";

const PLUGIN_REQUEST_LIMITS = { maxConcurrent: 4, maxPerMinute: 30, timeoutMs: 60_000 };
const MINUTE_MS = 60_000;

interface LimitedWork<Result> {
  pluginId: string;
  requestId: string;
  /** The page that asked, or that works: when it ends, so does this. */
  owner: PluginDocument;
  timeoutMs?: number | undefined;
  run(signal: AbortSignal): Promise<Result>;
}

export type RequestLimiter = ReturnType<typeof createRequestLimiter>;

export function createRequestLimiter() {
  const running = new Map<string, Map<string, { controller: AbortController; owner: PluginDocument }>>();
  const begun = new Map<string, number[]>();

  function admit(pluginId: string, requestId: string): void {
    const mine = running.get(pluginId);
    const { maxConcurrent, maxPerMinute } = PLUGIN_REQUEST_LIMITS;
    if (mine?.has(requestId)) throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", "requestId 已在使用");
    if (mine && mine.size >= maxConcurrent) {
      const details = { limit: "concurrency", maxConcurrent };
      throw new PluginHostError("PLUGIN_RATE_LIMITED", `插件最多同时进行 ${maxConcurrent} 项调用`, true, details);
    }
    const recent = (begun.get(pluginId) ?? []).filter((time) => Date.now() - time < MINUTE_MS);
    if (recent.length >= maxPerMinute) {
      const details = { limit: "rate", maxPerMinute };
      throw new PluginHostError("PLUGIN_RATE_LIMITED", "插件调用过于频繁，请稍后重试", true, details);
    }
    begun.set(pluginId, [...recent, Date.now()]);
  }

  return {
    /** What is ended goes on until it heeds its signal, but nobody waits for it any more. */
    async run<Result>({ pluginId, requestId, owner, run, ...options }: LimitedWork<Result>): Promise<Result> {
      admit(pluginId, requestId);
      const controller = new AbortController();
      const mine = running.get(pluginId) ?? new Map();
      running.set(pluginId, mine.set(requestId, { controller, owner }));
      const timer = setTimeout(
        () => controller.abort(new PluginHostError("PLUGIN_REQUEST_TIMEOUT", "插件请求超时", true)),
        options.timeoutMs ?? PLUGIN_REQUEST_LIMITS.timeoutMs,
      );
      const signal = AbortSignal.any([controller.signal, owner.ended]);
      const ended = Promise.withResolvers<never>();
      const end = () => ended.reject(reasonOf(signal));
      if (signal.aborted) end();
      else signal.addEventListener("abort", end, { once: true });
      try {
        return await Promise.race([ended.promise, run(signal)]);
      } finally {
        clearTimeout(timer);
        signal.removeEventListener("abort", end);
        mine.delete(requestId);
        if (mine.size === 0) running.delete(pluginId);
      }
    },

    /** Answers whether there was such a request, of this page if one is named. */
    cancel(pluginId: string, requestId: string, owner?: PluginDocument): boolean {
      const request = running.get(pluginId)?.get(requestId);
      if (!request || (owner && request.owner !== owner)) return false;
      request.controller.abort(cancelled());
      return true;
    },
  };
}

const cancelled = () => new PluginHostError("PLUGIN_REQUEST_CANCELLED", "插件请求已取消");
const reasonOf = ({ reason }: AbortSignal): unknown => (reason instanceof PluginHostError ? reason : cancelled());
