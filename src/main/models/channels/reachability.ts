import { isUnreached } from "@riziro/agent-core/patience";
import type { HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import { describeProvider } from "@riziro/shared/providers";
import type { ChannelStore } from "./store/channel-store";

const LONGEST_WAIT_MS = 15_000;

/**
 * Why nobody can reach a channel's service now. Undefined when it answers, whatever it says, and when nobody can tell. What
 * is asked of it is its front page, without a key.
 */
export async function whyUnreachable(
  { store, http }: { store: ChannelStore; http: HttpClient },
  channelId: string,
): Promise<string | undefined> {
  const { provider = "", baseUrl, agentBaseUrl } = store.find(channelId) ?? {};
  const usual = baseUrl || describeProvider(provider)?.baseUrl;
  const addresses = [usual, agentBaseUrl].filter((each) => each && URL.canParse(each));
  const reasons = await Promise.all(
    addresses.map(async (address) => {
      try {
        const answer = await http.send({ url: new URL(address!).origin, answerTimeoutMs: LONGEST_WAIT_MS });
        await answer.readText(1);
        return undefined;
      } catch (error) {
        return isUnreached(error) ? messageOf(error) : undefined;
      }
    }),
  );
  return reasons.every(Boolean) ? reasons[0] : undefined;
}
