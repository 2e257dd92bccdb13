/** What a bot says arrives whole and in order. While there is no way to the platform, it waits for one. */
import { randomUUID } from "node:crypto";
import { messageOf, shortened } from "@riziro/shared";
import { createKeyedQueue } from "@riziro/storage/work";
import { HttpFailure } from "@riziro/desktop/network";

const FIRST_PAUSE_MS = 1000;
const LONGEST_PAUSE_MS = 30_000;
/** Some fifteen minutes of them. */
const MOST_FAILURES = 35;

const MOST_SAID = 300;

/** The platform has heard it and says no. Asked again, it would say so again. */
export class PlatformRefusal extends Error {
  constructor(said: string, options?: ErrorOptions) {
    // A person reads it, and the platform decides how long it is.
    super(shortened(said, MOST_SAID), options);
  }
}

/**
 * A laptop that sleeps, or has no network, is away for a night. Only a platform that was reached and does not manage it is
 * given up.
 */
export async function insist<Answer>(send: () => Promise<Answer>): Promise<Answer> {
  let failures = 0;
  for (let pause = FIRST_PAUSE_MS; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    try {
      return await send();
    } catch (error) {
      const isOutOfReach = error instanceof HttpFailure && error.kind === "unreachable";
      if (!isOutOfReach) failures++;
      if (error instanceof PlatformRefusal || failures === MOST_FAILURES) throw error;
      console.warn(`[Bridge] 消息没能发出，${pause / 1000} 秒后重试:`, messageOf(error));
    }
    await new Promise((resolve) => setTimeout(resolve, pause).unref());
  }
}

/**
 * `prepare` gets pieces that the platform takes. What it returns may be called again when no answer came, and the platform
 * knows by then that it is the same message.
 */
export function createSpeaking(
  mostCharacters: number,
  prepare: (chatId: string, piece: string, key: string) => () => Promise<unknown>,
  split = splitText,
) {
  const chats = createKeyedQueue();
  /** Said again with the same `key`, it is the same message. */
  return (chatId: string, text: string, key: string = randomUUID()): Promise<void> =>
    chats.run(chatId, async () => {
      for (const [place, piece] of split(text, mostCharacters).entries()) {
        await insist(prepare(chatId, piece, `${key}-${place}`));
      }
    });
}

/** Pieces that a platform takes, in order. They end with a line where one is near, and never within a sign. */
export function splitText(text: string, most: number): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > most) {
    const line = rest.lastIndexOf("\n", most);
    const isHalf = /[\uD800-\uDBFF]/.test(rest[most - 1]!);
    const end = line > most / 2 ? line + 1 : isHalf ? most - 1 : most;
    pieces.push(rest.slice(0, end));
    rest = rest.slice(end);
  }
  return [...pieces, rest];
}
