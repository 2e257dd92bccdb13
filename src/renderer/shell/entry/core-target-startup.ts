import type { CoreTargetSnapshot } from "@riziro/shared";

type Startup = Pick<CoreTargetSnapshot, "currentId" | "startup">;

export interface CoreTargetSource {
  listCoreTargets(): Promise<Startup>;
  onCoreTargetChanged(callback: (snapshot: Startup) => void): () => void;
}

const LIMIT_MS = 30_000;
const POLL_MS = 500;

/** Resolves when the host no longer restores the remote Core that was selected last, or when the time is up. It never rejects. */
export function waitForCoreTargetStartup(source: CoreTargetSource): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timeout);
      clearInterval(polling);
      unsubscribe();
      resolve();
    };
    const consider = ({ startup, currentId }: Startup) => {
      if (startup !== "restoring" || currentId === "local") end();
    };
    const poll = () => void source.listCoreTargets().then(consider, () => {});

    const unsubscribe = source.onCoreTargetChanged(consider);
    const timeout = setTimeout(end, LIMIT_MS);
    const polling = setInterval(poll, POLL_MS);
    poll();
  });
}
