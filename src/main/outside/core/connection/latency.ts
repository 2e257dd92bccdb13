import type { FrameToCore } from "@riziro/shared/core";
import { CoreClientError } from "./requests";

interface Probe {
  measured: Promise<number>;
  end(error?: Error): void;
}

/** One ping at a time. A late answer belongs to the old question, so nothing new is asked before it has come. */
export function createLatencyProbe(send: (ping: FrameToCore) => void) {
  let probe: Probe | undefined;
  let isWaiting = false;

  return {
    probe(timeoutMs = 2000): Promise<number> {
      if (probe) return probe.measured;
      if (isWaiting) return Promise.reject(new CoreClientError("仍在等待上一次 Core pong"));
      const startedAt = performance.now();
      try {
        send({ type: "ping" });
      } catch (error) {
        return Promise.reject(error as Error);
      }
      isWaiting = true;
      const { promise, resolve, reject } = Promise.withResolvers<number>();
      const timer = setTimeout(() => probe?.end(new CoreClientError("Core 延迟探测超时")), timeoutMs).unref();
      probe = {
        measured: promise,
        end(error) {
          clearTimeout(timer);
          probe = undefined;
          if (error) reject(error);
          else resolve(performance.now() - startedAt);
        },
      };
      return promise;
    },
    answered(): void {
      isWaiting = false;
      probe?.end();
    },
    /** The line is gone, and the answer with it. */
    end(reason: string): void {
      isWaiting = false;
      probe?.end(new CoreClientError(reason));
    },
  };
}
