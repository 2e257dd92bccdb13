import type { CoreTargetSnapshot } from "@riziro/shared";

type Startup = Pick<CoreTargetSnapshot, "currentId" | "startup">;

export interface CoreTargetSource {
  listCoreTargets(): Promise<Startup>;
  onCoreTargetChanged(callback: (snapshot: Startup) => void): () => void;
}

/**
 * Resolves when the host no longer restores the remote Core that was selected last, when the time is up, or when the
 * signal aborts. It never rejects.
 */
export function waitForCoreTargetStartup(
  source: CoreTargetSource,
  { timeoutMs = 30_000, pollMs = 500, signal }: { timeoutMs?: number; pollMs?: number; signal?: AbortSignal } = {},
): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) {
      resolve();
      return;
    }
    const end = () => {
      clearTimeout(timeout);
      clearInterval(polling);
      unsubscribe();
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const consider = ({ startup, currentId }: Startup) => {
      if (startup !== "restoring" || currentId === "local") end();
    };
    const poll = () => void source.listCoreTargets().then(consider, () => {});

    const unsubscribe = source.onCoreTargetChanged(consider);
    const timeout = setTimeout(end, timeoutMs);
    const polling = setInterval(poll, pollMs);
    signal?.addEventListener("abort", end);
    poll();
  });
}
