/** Where each chat is answered. Whoever has such an address can speak there for the bot, so they are sealed. */
import type { SecretBox } from "@riziro/session-store/secrets";
import type { BotMemory } from "../platform";
import { readRecord } from "../read-record";

const MOST_CHATS = 200;

export function openReplyAddresses(memory: BotMemory, secrets: SecretBox) {
  /** The latest last. */
  let addresses: Map<string, string> | undefined;

  // Opens the sealed record at the first use and keeps the map from then on. What cannot be opened
  // is logged and counts as no addresses.
  function known(): Map<string, string> {
    if (addresses) return addresses;
    const { replyAddresses } = memory.read();
    let opened: Record<string, unknown> | undefined;
    try {
      opened = typeof replyAddresses === "string" ? readRecord(secrets.decryptToken(replyAddresses)) : undefined;
    } catch (error) {
      console.warn("[钉钉 Bridge] 回复地址没能读取:", error);
    }
    const stored = Object.entries(opened ?? {}).filter(
      (entry): entry is [string, string] => typeof entry[1] === "string",
    );
    return (addresses = new Map(stored));
  }

  return {
    get: (chatId: string) => known().get(chatId),
    set(chatId: string, address: string): void {
      const all = known();
      // An unchanged address costs no write, and the chat keeps its place in the order.
      if (all.get(chatId) === address) return;
      // A map leaves an existing key where it first stood, so the chat must be deleted to become
      // the latest.
      all.delete(chatId);
      all.set(chatId, address);
      // The first key is the one set longest ago: the 201st chat pushes it out.
      if (all.size > MOST_CHATS) all.delete(all.keys().next().value!);
      memory.write({ replyAddresses: secrets.encryptToken(JSON.stringify(Object.fromEntries(all))) });
    },
  };
}
