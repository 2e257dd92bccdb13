/**
 * What agents use up, held against the person's limits. All counts that was done since the person last spoke: in each of
 * the agent's queries, since the end of every background task begins another, and by the sessions that it has set to work.
 */
import type { RunAllowance } from "@riziro/agent-core/contract";
import { watchLimits, type FailedEnd } from "@riziro/agent-core/run-limits";
import type { SDKResultMessage, SDKTokenUsage } from "@riziro/shared/agent-messages";
import { describeProvider, runsAtHome } from "@riziro/shared/providers";
import type { FindPrice, RunChannel, RunsPorts } from "../ports";
import type { TaskContext } from "../request/task-context";

export type Spending = ReturnType<typeof createSpending>;
export type Meter = ReturnType<Spending["openMeter"]>;

export function createSpending({ limits, findPrice, sessions }: Pick<RunsPorts, "limits" | "findPrice" | "sessions">) {
  const accounts = new Map<string, ReturnType<typeof watchLimits>>();
  const toldUnpriced = new Set<string>();

  /** A session draws on the account of the one that has set it to work. */
  function payerOf(sessionId: string): string {
    const { sourceDelegationId, rootSessionId } = sessions.getSession(sessionId) ?? {};
    return (sourceDelegationId && rootSessionId) || sessionId;
  }
  function accountOf(sessionId: string) {
    const payer = payerOf(sessionId);
    const account = accounts.get(payer) ?? watchLimits(limits);
    accounts.set(payer, account);
    return account;
  }
  const spokenTo = (sessionId: string): void => void accounts.delete(payerOf(sessionId));

  return {
    spokenTo,
    /** Words from outside start the count anew. What agents and the host tell each other does not. */
    hear(sessionId: string, { trigger: { actor } }: TaskContext): void {
      if (actor.type !== "agent" && actor.type !== "system") spokenTo(sessionId);
    },
    reachedLimit: (sessionId: string): FailedEnd | undefined => accountOf(sessionId).reached(),
    forget: (sessionId: string) => void accounts.delete(sessionId),

    /** For one turn. */
    openMeter(sessionId: string, tellPerson: (notice: string) => void) {
      /** Of a request, by its model; of the turn's own when it names none. */
      let priceOf: (modelId?: string) => ReturnType<FindPrice> = () => Promise.resolve(undefined);
      let usage: SDKTokenUsage | undefined;
      let costUsd: number | undefined;
      /** False for a subscription, where single requests cost nothing. Limits hold by what these would cost others. */
      let isCharged = true;
      const allowance: RunAllowance = {
        spend(used, { isWhole, modelId }) {
          const account = accountOf(sessionId);
          if (isWhole) account.countReply();
          usage = sumOf(usage, used);
          void priceOf(modelId).then((costOf) => {
            if (!costOf) return;
            const cost = costOf(used);
            account.countCost(cost);
            costUsd = (costUsd ?? 0) + cost;
          });
        },
        reachedLimit: () => accountOf(sessionId).reached(),
      };
      return {
        allowance,
        /** The turn does not wait for it: the list of prices takes a while to load, and so does the first reply. */
        lookUpPrice(channel: Pick<RunChannel, "provider" | "baseUrl">, modelId: string): void {
          const { provider } = channel;
          isCharged = describeProvider(provider)?.group !== "plan";
          const about = `${sessionId} ${modelId}`;
          const isFree = runsAtHome(channel);
          priceOf = (asked = modelId) =>
            isFree ? Promise.resolve(() => 0) : findPrice(provider, asked).catch(() => undefined);
          void priceOf().then((costOf) => {
            if (costOf || !limits().maxBudgetUsd || toldUnpriced.has(about)) return;
            toldUnpriced.add(about);
            tellPerson(`不知道模型 ${modelId} 的价格，预算上限对它不起作用；可以在设置里限制最大轮次`);
          });
        },
        /** All since it was last asked. */
        take(): Pick<SDKResultMessage, "usage" | "total_cost_usd"> {
          const taken = {
            ...(usage && { usage }),
            ...(isCharged && costUsd !== undefined && { total_cost_usd: costUsd }),
          };
          usage = costUsd = undefined;
          return taken;
        },
      };
    },
  };
}

const sumOf = (one: SDKTokenUsage = {}, other: SDKTokenUsage): SDKTokenUsage => {
  const sum = (counter: keyof SDKTokenUsage) => (one[counter] ?? 0) + (other[counter] ?? 0);
  return {
    input_tokens: sum("input_tokens"),
    output_tokens: sum("output_tokens"),
    cache_read_input_tokens: sum("cache_read_input_tokens"),
    cache_creation_input_tokens: sum("cache_creation_input_tokens"),
  };
};
