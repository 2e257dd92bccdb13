/** Requests to providers that are under way for one editor. They can be cancelled, each kind by itself. */
interface ProviderRequests<Kind extends string> {
  run<Answer>(kind: Kind, requestId: string, send: (requestId: string) => Promise<Answer>): Promise<Answer>;
  cancel(kind: Kind): void;
}

export function createProviderRequests<Kind extends string>(
  cancelAtHost: (requestId: string) => Promise<void>,
): ProviderRequests<Kind> {
  const open = new Map<string, Kind>();
  return {
    async run(kind, requestId, send) {
      open.set(requestId, kind);
      try {
        return await send(requestId);
      } finally {
        open.delete(requestId);
      }
    },
    cancel(kind) {
      for (const [requestId, openKind] of open) {
        // A request that has just ended cannot be cancelled any more, which is as good.
        if (openKind === kind) cancelAtHost(requestId).catch(() => {});
      }
    },
  };
}
