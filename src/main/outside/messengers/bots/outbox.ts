/**
 * What a bot has to say lies on the disk until its chat has it. Neither a quit nor a night without a network loses any of it,
 * and what comes late says when it was written.
 */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { asText, isRecord } from "@riziro/shared";
import { writeTime } from "@riziro/shared/written-times";
import { atomicWriteFile, diskReason, namesIn } from "@riziro/storage/files";
import { createKeyedQueue } from "@riziro/storage/work";
import type { Said } from "../platform";
import { PlatformRefusal, splitText } from "../speaking";

const MINUTE_MS = 60_000;
const LATE_MS = 10 * MINUTE_MS;
const REFUSED = "⚠️ 有一条消息没能发到这里，平台没有接受它。内容请到电脑或手机上的 Riziro 里看。";

interface StoredLetter {
  id: string;
  chatId: string;
  at: number;
  /** Each of these is one message in the chat. */
  said: readonly Said[];
  /** How many of them the chat has already. */
  sent: number;
  /** The message that it answers. */
  answers?: string | undefined;
}

export interface Letter {
  post(): Posted;
  /** The chat has it in another way. */
  drop(): void;
}

interface Posted {
  /** From now on nothing can keep it from its chat. */
  isSafe: Promise<void>;
  /** True when the chat has it. Otherwise it comes later or never. Rejects when it was neither stored nor sent. */
  isOver: Promise<boolean>;
}

interface OutboxPorts {
  /** Of all bots. */
  folder: string;
  /** Of this bot: its letters begin with it. */
  name: string;
  mostCharacters: number;
  /** With the same `key` a platform that can tell takes it once. */
  deliver(chatId: string, said: Said, key: string): Promise<unknown>;
  /** Whoever reads there may still do so. */
  mayRead(chatId: string): boolean;
  /** The platform has refused it. True when it may take it later. */
  isPutOff(refusal: PlatformRefusal): boolean;
  /** The platform takes nothing for this chat, not even that something is missing there. */
  tellPerson(chatId: string, reason: string): void;
  log(text: string): void;
}

export type Outbox = ReturnType<typeof openOutbox>;

export function openOutbox({ folder, name, mostCharacters, deliver, mayRead, isPutOff, tellPerson, log }: OutboxPorts) {
  const chats = createKeyedQueue();
  /** By id. The others wait until the bot is there (again). */
  const inHand = new Map<string, StoredLetter>();
  /** Chats of which the person has heard that nothing arrives there. */
  const unreached = new Set<string>();
  const pathOf = (id: string) => join(folder, `${name}.${id}.json`);
  const keep = (letter: StoredLetter) =>
    atomicWriteFile(pathOf(letter.id), JSON.stringify(letter)).then(
      () => true,
      (error: unknown) => {
        log(`消息没能保存: ${diskReason(error)}`);
        return false;
      },
    );

  function letterOf(letter: StoredLetter, stored: Promise<boolean>, isLeft = false): Letter {
    const { id, chatId, at, said } = letter;
    inHand.set(id, letter);
    async function forget(): Promise<void> {
      if (await stored) rmSync(pathOf(id), { force: true });
      inHand.delete(id);
    }
    /** Without it the message is there all the same, and is not sent again. */
    const tellTime = async () =>
      deliver(chatId, `🕘 上面的消息写于 ${writeTime(at - (at % MINUTE_MS))}，当时没能发出。`, `${id}-at`);
    /** False when the chat takes nothing for now. */
    async function tellOfRefusal(refusal: PlatformRefusal): Promise<boolean> {
      try {
        await deliver(chatId, REFUSED, `${id}-refused`);
        unreached.delete(chatId);
      } catch (error) {
        log(`发送消息失败: ${String(error)}`);
        if (isPutOff(refusal)) return false;
        if (!unreached.has(chatId)) tellPerson(chatId, refusal.message);
        unreached.add(chatId);
      }
      return true;
    }
    async function send(): Promise<boolean> {
      if (!inHand.has(id)) return false;
      try {
        if (!mayRead(chatId)) {
          log(`聊天的人已不能使用这个 Bot，消息没有发出: ${chatId}`);
          return false;
        }
        for (const [place, one] of [...said.entries()].slice(letter.sent)) {
          await deliver(chatId, one, `${id}-${place}`);
          // After a quit it goes on from there.
          if (place + 1 < said.length && (await stored) && inHand.has(id)) await keep({ ...letter, sent: place + 1 });
        }
        unreached.delete(chatId);
        if (isLeft || Date.now() - at > LATE_MS) await tellTime().catch((error: unknown) => log(String(error)));
        return true;
      } catch (error) {
        log(`发送消息失败: ${String(error)}`);
        const isRefused = error instanceof PlatformRefusal && (isLeft || !isPutOff(error));
        if (isRefused && (await tellOfRefusal(error))) return false;
        inHand.delete(id);
        if (!(await stored)) throw error;
        return false;
      } finally {
        if (inHand.has(id)) await forget();
      }
    }
    return {
      post() {
        const isOver = chats.run(chatId, send);
        const isSafe = stored.then((isStored) => (isStored ? undefined : isOver.then(() => {})));
        // Not every caller waits for these two, and a failure is logged.
        for (const each of [isOver, isSafe]) each.catch(() => {});
        return { isOver, isSafe };
      },
      drop: () => void forget(),
    };
  }

  async function takeUp(): Promise<void> {
    const ids = (await namesIn(folder)).flatMap((file) =>
      file.startsWith(`${name}.`) && file.endsWith(".json") ? file.slice(name.length + 1, -".json".length) : [],
    );
    const waiting = ids.filter((id) => !inHand.has(id));
    const texts = await Promise.all(waiting.map((id) => readFile(pathOf(id), "utf8").catch(() => "")));
    const letters = waiting.flatMap((id, place) => readLetter(id, texts[place]!) ?? []);
    for (const letter of letters.sort((one, other) => one.at - other.at)) {
      letterOf(letter, Promise.resolve(true), true).post();
    }
  }
  let takingUp = Promise.resolve();

  return {
    mayRead,
    /** The letter is kept at once, and goes out when it is posted. */
    write(chatId: string, written: readonly Said[], answers?: string): Letter {
      const said = written.flatMap((one): readonly Said[] =>
        typeof one === "string" ? splitText(one, mostCharacters) : [one],
      );
      const letter: StoredLetter = { id: randomUUID(), chatId, at: Date.now(), said, sent: 0, answers };
      return letterOf(letter, keep(letter));
    },
    /** The answer to this message is on its way. */
    answers: (messageId: string) => [...inHand.values()].some((letter) => letter.answers === messageId),
    /**
     * What waits for its platform goes out, also what an earlier life of the host has left. One look at a time: no
     * letter is sent twice.
     */
    resume: (): Promise<void> =>
      (takingUp = takingUp.then(takeUp).catch((error: unknown) => log(`消息没能读取: ${diskReason(error)}`))),
    /** Nobody speaks for this bot any more. */
    async empty(): Promise<void> {
      inHand.clear();
      for (const file of await namesIn(folder))
        if (file.startsWith(`${name}.`)) rmSync(join(folder, file), { force: true });
    },
  };
}

function readLetter(id: string, text: string): StoredLetter | undefined {
  try {
    const stored: unknown = JSON.parse(text);
    if (!isRecord(stored) || typeof stored.chatId !== "string" || !Array.isArray(stored.said)) return undefined;
    const said = stored.said.filter((one): one is Said => typeof one === "string" || isRecord(one));
    const [at, sent] = [Number(stored.at) || Date.now(), Number(stored.sent) || 0];
    return { id, chatId: stored.chatId, at, said, sent, answers: asText(stored.answers) };
  } catch {
    return undefined;
  }
}
