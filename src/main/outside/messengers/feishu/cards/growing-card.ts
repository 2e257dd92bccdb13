/** A card that is written anew in its place. One version is under way at a time, and only the newest counts. */
import { setTimeout as wait } from "node:timers/promises";
import { textIn } from "../../read-record";
import type { Messenger } from "../messenger";
import { dataOf, type FeishuService } from "../service";
import type { OpenCards } from "./open-cards";

/**
 * Counted from the first update that waits. Later ones replace its content without putting the
 * sending off.
 */
const BETWEEN_MS = 400;
/**
 * Retries come on top of the first attempt: three attempts at most, with pauses of 200 and 400 ms
 * between them.
 */
const MOST_RETRIES = 2;
const RETRY_MS = 200;

export interface GrowingCard {
  /** Soon. */
  update(card: object): void;
  /** Now, and for good. False when the platform did not take it; then it may be tried with another version. */
  finish(card: object): Promise<boolean>;
}

interface CardPlace {
  chatId: string;
  /** The message that it answers. */
  messageId?: string | undefined;
  heading: string;
}

export interface GrowingCardParts {
  service: Pick<FeishuService, "ask">;
  messenger: Messenger;
  openCards: Pick<OpenCards, "opened" | "closed">;
}

export async function openGrowingCard(
  { service, messenger, openCards }: GrowingCardParts,
  { chatId, messageId, heading }: CardPlace,
  first: object,
): Promise<GrowingCard> {
  const { ask } = service;
  const body = { type: "card_json", data: JSON.stringify(first) };
  const answer = await ask("/open-apis/cardkit/v1/cards", { method: "POST", body });
  const cardId = textIn(dataOf(answer), "card_id");
  if (!cardId) throw new Error(`cardkit.card.create 未返回 card_id: ${JSON.stringify(answer).slice(0, 200)}`);
  await messenger.send({ chatId, messageId }, "interactive", { type: "card", data: { card_id: cardId } });
  // Noted only after the message went out, so a send that throws leaves no entry behind.
  openCards.opened(cardId, heading);

  let sequence = 0;
  let pending: object | undefined;
  let timer: NodeJS.Timeout | undefined;
  let isOver = false;
  let isFinished = false;
  let sending: Promise<unknown> = Promise.resolve();
  let isSending = false;

  async function put(card: object): Promise<boolean> {
    // The number rises once for each version, outside the loop, so a retry repeats the same body
    // with the same number.
    const body = { card: { type: "card_json", data: JSON.stringify(card) }, sequence: ++sequence };
    for (let failures = 1; ; failures++) {
      try {
        await ask(`/open-apis/cardkit/v1/cards/${encodeURIComponent(cardId)}`, { method: "PUT", body });
        return true;
      } catch (error) {
        if (failures <= MOST_RETRIES) await wait(RETRY_MS * failures);
        else {
          console.warn("[飞书] cardkit.card.update 失败（已达最大重试）", cardId, body.sequence, String(error));
          return false;
        }
      }
    }
  }
  function schedule(): void {
    // While a version is being sent nothing is scheduled here. The `finally` in drain calls this
    // again, and so an update that came meanwhile gets its turn.
    if (!timer && !isSending && pending && !isOver) timer = setTimeout(() => void drain(), BETWEEN_MS);
  }
  function drain(): Promise<boolean> {
    timer = undefined;
    const card = pending!;
    // Emptied before the sending starts, so that an update arriving during it is kept as new.
    pending = undefined;
    isSending = true;
    const sent = put(card).finally(() => {
      isSending = false;
      schedule();
    });
    sending = sent;
    return sent;
  }

  return {
    update(card) {
      if (isOver) return;
      pending = card;
      schedule();
    },
    async finish(card) {
      if (isFinished) return true;
      // Set before anything is awaited: from here updates are ignored, and the end of a running
      // PUT cannot start another timer. Waiting for that PUT then gives the last version the
      // highest number.
      isOver = true;
      clearTimeout(timer);
      await sending;
      pending = card;
      // After a failure isFinished stays false and the card stays noted as open, so finish can be
      // called again. After a success further calls return true and send nothing.
      isFinished = await drain();
      if (isFinished) openCards.closed(cardId);
      return isFinished;
    },
  };
}
