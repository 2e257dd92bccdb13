/** Cards that still grow. Those that a crash has left say so when the bot is there again, and not that an agent works. */
import { isRecord } from "@riziro/shared";
import type { BotMemory } from "../../platform";
import { PlatformRefusal } from "../../speaking";
import type { FeishuService } from "../service";
import { markdown } from "./message-card";

const LEFT = "Riziro 中途退出，这张卡片不再更新。已完成的部分在会话里。";

export type OpenCards = ReturnType<typeof createOpenCards>;

export function createOpenCards({ ask }: Pick<FeishuService, "ask">, memory: BotMemory) {
  /** Of this life. */
  const ours = new Set<string>();
  function headings(): Record<string, unknown> {
    // Read anew on each call, so opened and closed build on what is stored now. Anything that is
    // not a record counts as no cards.
    const { openCards } = memory.read();
    return isRecord(openCards) ? openCards : {};
  }
  const store = (openCards: Record<string, unknown>) => memory.write({ openCards });
  function closed(cardId: string): void {
    // Takes out one id and stores the rest. An id that is not there changes nothing.
    const { [cardId]: _, ...others } = headings();
    store(others);
  }

  return {
    opened(cardId: string, heading: string): void {
      ours.add(cardId);
      store({ ...headings(), [cardId]: heading });
    },
    closed,
    async closeLeft(): Promise<void> {
      // Object.entries makes a list up front, so closed can store a smaller record during the
      // loop.
      for (const [cardId, heading] of Object.entries(headings())) {
        // A card opened in this process may still be growing and must not be called interrupted.
        if (ours.has(cardId)) continue;
        const card = {
          schema: "2.0",
          config: { streaming_mode: false, summary: { content: "已中断" } },
          header: { title: { tag: "plain_text", content: `${String(heading)} · Agent 已中断` }, template: "default" },
          body: { elements: [markdown(LEFT)] },
        };
        // Nobody knows how many versions there were.
        const body = {
          card: { type: "card_json", data: JSON.stringify(card) },
          sequence: Math.floor(Date.now() / 1000),
        };
        // Growing cards count their versions up from 1, so a number in seconds since 1970 lies far
        // above what they reached.
        try {
          await ask(`/open-apis/cardkit/v1/cards/${encodeURIComponent(cardId)}`, { method: "PUT", body });
        } catch (error) {
          console.warn("[飞书 Bridge] 中断的卡片没能更新:", String(error));
          // A refusal by the platform goes on to closed, and the card is not tried again. After
          // any other error its entry stays for the next call.
          if (!(error instanceof PlatformRefusal)) continue;
        }
        closed(cardId);
      }
    },
  };
}
