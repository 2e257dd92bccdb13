/** Where each chat is answered. Whoever has such an address can speak there for the bot, so they are sealed. */
import type { SecretBox } from "@riziro/storage/secrets";
import { asText, isRecord } from "@riziro/shared";
import type { BotMemory } from "../platform";
import { readRecord } from "../read-record";

const MOST_CHATS = 200;

interface ReplyAddress {
  webhook: string;
  /** When the webhook runs out. */
  until: number;
  /** The person of a chat of two, who can be written to without a webhook. Blank for a group. */
  staffId: string;
}

export function openReplyAddresses(memory: BotMemory, secrets: SecretBox) {
  /** The latest last. */
  let addresses: Map<string, ReplyAddress> | undefined;

  function known(): Map<string, ReplyAddress> {
    if (addresses) return addresses;
    const { replyAddresses } = memory.read();
    let opened: Record<string, unknown> | undefined;
    try {
      opened = typeof replyAddresses === "string" ? readRecord(secrets.decryptToken(replyAddresses)) : undefined;
    } catch (error) {
      console.warn("[钉钉 Bridge] 回复地址没能读取:", error);
    }
    const stored = Object.entries(opened ?? {}).flatMap(([chatId, address]): [string, ReplyAddress][] => {
      if (!isRecord(address) || typeof address.webhook !== "string") return [];
      const { webhook, until, staffId } = address;
      return [[chatId, { webhook, until: Number(until) || 0, staffId: asText(staffId) }]];
    });
    return (addresses = new Map(stored));
  }

  return {
    get: (chatId: string) => known().get(chatId),
    set(chatId: string, address: ReplyAddress): void {
      const all = known();
      all.delete(chatId);
      all.set(chatId, address);
      if (all.size > MOST_CHATS) all.delete(all.keys().next().value!);
      memory.write({ replyAddresses: secrets.encryptToken(JSON.stringify(Object.fromEntries(all))) });
    },
  };
}
