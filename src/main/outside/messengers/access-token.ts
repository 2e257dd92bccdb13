import type { BotCredentials } from "./platform";

/** A token is fetched anew a while before it runs out. */
const SPARE_S = 300;
const SHORTEST_S = 60;

export interface GivenToken {
  value: string;
  /** How long it holds. */
  seconds: number;
}

/** What a bot shows its platform with each request. It belongs to the credentials that it was given for. */
export function createAccessToken(
  credentials: () => BotCredentials,
  request: (credentials: BotCredentials) => Promise<GivenToken>,
) {
  let token: { value: string; of: BotCredentials; until: number } | undefined;
  return {
    async current(): Promise<string> {
      const now = credentials();
      // By the clock, which goes on while the computer sleeps.
      const isOurs = token?.of.account === now.account && token.of.secret === now.secret;
      if (token && isOurs && Date.now() < token.until) return token.value;
      const { value, seconds } = await request(now);
      token = { value, of: now, until: Date.now() + Math.max(SHORTEST_S, seconds - SPARE_S) * 1000 };
      return value;
    },
    /** The platform takes it no longer. */
    forget: () => void (token = undefined),
  };
}
