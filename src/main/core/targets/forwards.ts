/**
 * The ports of this machine that lead to Cores on other hosts. Their addresses are stored; the ports end with this program,
 * and may be anybody's by then.
 */
import { isForwarded, type StoredEndpoint } from "./stored-targets";

export interface Forward {
  baseUrl: string;
  stop(): Promise<void>;
}

export type Forwards = ReturnType<typeof createForwards>;

export function createForwards() {
  /** By the label of its address. */
  const open = new Map<string, Forward>();

  async function end(label: string): Promise<void> {
    const forward = open.get(label);
    open.delete(label);
    await forward?.stop();
  }

  return {
    /** Whether the address still leads to where it did: else its key would be shown to a stranger. */
    leads: (address: Pick<StoredEndpoint, "label" | "baseUrl">): boolean =>
      !isForwarded(address) || open.get(address.label)?.baseUrl === address.baseUrl,

    /** In the place of the one before, which ends when `use` has gone well. */
    async replace<Result>(label: string, forward: Forward, use: () => Promise<Result>): Promise<Result> {
      const before = open.get(label);
      open.set(label, forward);
      try {
        const result = await use();
        await before?.stop();
        return result;
      } catch (error) {
        if (before) open.set(label, before);
        else open.delete(label);
        await forward.stop();
        throw error;
      }
    },
    end,
    async endAll(except: (label: string) => boolean = () => false): Promise<void> {
      await Promise.all([...open.keys()].filter((label) => !except(label)).map(end));
    },
  };
}
