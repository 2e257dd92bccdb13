/**
 * The ports of this machine that lead to Cores on other hosts. Their addresses are stored; the ports end with this program,
 * and may be anybody's by then.
 */

export interface Forward {
  baseUrl: string;
  stop(): Promise<void>;
}

export type Forwards = ReturnType<typeof createForwards>;

export function createForwards() {
  /** By the environment to which it leads. */
  const open = new Map<string, Forward>();

  async function end(environmentId: string): Promise<void> {
    const forward = open.get(environmentId);
    open.delete(environmentId);
    await forward?.stop();
  }

  return {
    /** Whether the address still leads to where it did: else its key would be shown to a stranger. */
    leads: ({ environmentId, baseUrl }: { environmentId?: string | undefined; baseUrl: string }): boolean =>
      environmentId === undefined || open.get(environmentId)?.baseUrl === baseUrl,

    /** In the place of the one before, which ends when `use` has gone well. */
    async replace<Result>(environmentId: string, forward: Forward, use: () => Promise<Result>): Promise<Result> {
      const before = open.get(environmentId);
      open.set(environmentId, forward);
      try {
        const result = await use();
        await before?.stop();
        return result;
      } catch (error) {
        if (before) open.set(environmentId, before);
        else open.delete(environmentId);
        await forward.stop();
        throw error;
      }
    },
    end,
    async endAll(except: (environmentId: string) => boolean = () => false): Promise<void> {
      await Promise.all([...open.keys()].filter((environmentId) => !except(environmentId)).map(end));
    },
  };
}
