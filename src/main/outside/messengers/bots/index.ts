/** All bots of one platform, as the settings see them: what is stored, what runs, and which chats they serve. */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { messageOf } from "@riziro/shared";
import { messagingPlatforms } from "@riziro/shared/bots";
import type {
  ChatPlace,
  ConnectionTestResult,
  ImBindingUpdate,
  ImChatBinding,
  MessengerBot,
  PlatformBots,
} from "@riziro/shared/messages";
import type { TurnListener } from "../../../agents/runs";
import type { BotCredentials, BotMemory, Platform, PlatformBot, Said } from "../platform";
import type { MessengersPorts } from "../ports";
import { textIn } from "../read-record";
import { PlatformRefusal } from "../speaking";
import { mayCommand, personOf } from "./access";
import { openBindings, SESSION_MIRROR, type Bindings } from "./bindings";
import { createBotStore, usualForm, type Bot, type GivenBot } from "./bot-store";
import { askedTurnsIn, openInbox, triggersOf, type AskedTurn } from "./inbox";
import { openMemory } from "./memory";
import { openOutbox, type Letter, type Outbox } from "./outbox";
import { readBotInput } from "./inputs";
import { createPeople, type BotPeople } from "./people";
import { createRunningBot, type RunningBot } from "./running-bot";
import { createScan } from "./scan";

export type Bots<Place extends PlatformBot = PlatformBot> = ReturnType<typeof createBots<Place>>;

interface BotsParts<Place extends PlatformBot> {
  ports: MessengersPorts;
  platform: Platform<Place>;
  /** Called when there is news of one of the bots. */
  changed?(): void;
}

const isComplete = ({ enabled, account, secret }: Bot) => enabled && account !== "" && secret !== "";

export function createBots<Place extends PlatformBot>({ ports, platform, changed }: BotsParts<Place>) {
  const { source, form = usualForm() } = platform;
  const label = messagingPlatforms[source];
  const { layout, secrets, windows } = ports;
  const store = createBotStore({ path: layout[`${source}BotsPath`], label, form, secrets });
  const running = new Map<string, RunningBot<Place>>();
  const allBindings = new Map<string, Bindings>();
  const places = new Map<string, Place>();
  const memories = new Map<string, BotMemory>();
  const outboxes = new Map<string, Outbox>();

  const botFileName = (id: string, what: "bindings" | "metadata" | "inbox") => `${source}-${what}-${id}.json`;
  const fileOf = (...file: Parameters<typeof botFileName>) => join(ports.layout.configDir, botFileName(...file));
  function bindingsOf(id: string): Bindings {
    const bindings = allBindings.get(id) ?? openBindings(fileOf(id, "bindings"), ports);
    allBindings.set(id, bindings);
    return bindings;
  }
  function memoryOf(id: string): BotMemory {
    const memory = memories.get(id) ?? openMemory(fileOf(id, "metadata"));
    memories.set(id, memory);
    return memory;
  }
  const peopleOf = (id: string): BotPeople => createPeople(memoryOf(id));
  function placeFor(id: string): Place {
    /** A bot that was removed has a last word. */
    let last: BotCredentials | undefined;
    const place =
      places.get(id) ??
      platform.connect({
        credentials() {
          if (last && !store.find(id)) return last;
          const { account, address } = store.known(id);
          return (last = { account, address, secret: store.secretOf(id) });
        },
        memory: memoryOf(id),
        ownerOf: (chatId) => bindingsOf(id).get(chatId)?.userId,
      });
    places.set(id, place);
    return place;
  }
  const personOfBot = (bot: Bot) => personOf(bot, bindingsOf(bot.id).list());
  /** Of those who command the bot, and not of who was shut out since. A group is for all who are in it. */
  function mayRead(id: string, chatId: string): boolean {
    const bot = store.find(id);
    // The last message of a bot that was removed goes to the chat for which it was written.
    if (!bot) return true;
    const binding = bindingsOf(id).get(chatId);
    if (binding?.source === SESSION_MIRROR) return personOfBot(bot) === binding.userId;
    if (binding?.chatType === "group") return true;
    const reader = peopleOf(id).readerOf(chatId) ?? binding?.userId;
    return reader === undefined || mayCommand(bot, binding ? [binding] : [], reader);
  }
  /**
   * Automations may still report there. It stays the chat of who has read it, and a group about this computer's work is
   * nobody's then.
   */
  function removeBinding(id: string, chatId: string): boolean {
    const { userId, source: madeBy, chatType } = bindingsOf(id).get(chatId) ?? {};
    const people = peopleOf(id);
    if (madeBy === SESSION_MIRROR) people.learnReader(chatId, "");
    else if (userId && chatType !== "group") people.learnReader(chatId, userId);
    return bindingsOf(id).remove(chatId);
  }
  function outboxOf(id: string): Outbox {
    const outbox =
      outboxes.get(id) ??
      openOutbox({
        folder: layout.botLettersDir,
        name: `${source}.${id}`,
        mostCharacters: platform.mostCharacters,
        async deliver(chatId, said, key) {
          const place = placeFor(id);
          await (typeof said === "string" ? place.say(chatId, said, key) : place.sendCard?.(chatId, said.card, key));
        },
        mayRead: (chatId) => mayRead(id, chatId),
        // While the bot itself is refused, that says nothing of its messages.
        isPutOff: () =>
          platform.waitsForWord === true || ![undefined, "connected"].includes(running.get(id)?.status().status),
        tellPerson(chatId, reason) {
          const bot = store.find(id);
          if (!bot) return;
          const { groupName, userId = "" } = bindingsOf(id).get(chatId) ?? {};
          const reader = groupName ?? peopleOf(id).names()[userId];
          const title = `${label}机器人「${bot.name}」的消息没能送到${reader ? `「${reader}」` : ""}`;
          ports.tellPerson({ title, body: reason, platform: source });
        },
        log: (text) => console.warn(`[${label} Bridge/${store.find(id)?.name ?? id}] ${text}`),
      });
    outboxes.set(id, outbox);
    return outbox;
  }
  /** No page gets a secret, in no form. */
  const forPage = ({ secret, address: _, ...bot }: Bot): MessengerBot => ({
    ...bot,
    personId: personOfBot(store.known(bot.id)),
    ...(running.get(bot.id)?.status() ?? { status: "disconnected" }),
    hasCredentials: secret !== "",
    names: peopleOf(bot.id).names(),
  });
  const shown = (): PlatformBots => ({ bots: store.list().map(forPage), scan: scan.state() });
  function show(): void {
    windows.sendToAll("bots:changed", source, shown());
    changed?.();
  }

  async function start(id: string): Promise<void> {
    const bot = store.known(id);
    if (!bot.enabled) throw new Error(`Bot "${bot.name}" 未启用`);
    if (!isComplete(bot)) throw new Error(platform.incomplete);
    let one = running.get(id);
    if (!one) {
      one = createRunningBot(id, {
        ports,
        platform,
        store,
        bindings: bindingsOf(id),
        inbox: openInbox(fileOf(id, "inbox"), ports.secrets),
        outbox: outboxOf(id),
        place: placeFor(id),
        people: peopleOf(id),
        changed: show,
      });
      running.set(id, one);
    }
    await one.start();
  }

  /** A bot that does not start keeps none of the others from it. */
  async function startEach(bots: readonly Bot[]): Promise<void> {
    const starts = bots.map(async ({ id, name }) => {
      await start(id).catch((error: unknown) => {
        console.warn(`[${label} BridgeManager] Bot "${name}" 启动失败:`, error);
      });
    });
    await Promise.all(starts);
  }
  const complete = () => store.list().filter(isComplete);
  /** Two bots can be in one chat. */
  const holderOf = ({ chatId, botId }: Pick<ImBindingUpdate, "chatId" | "botId">) =>
    store.list().find(({ id }) => (!botId || id === botId) && bindingsOf(id).get(chatId));
  /** Where a bot is, as long as it is connected. */
  function connectedPlaceOf(id: string): Place | undefined {
    const one = running.get(id);
    return one?.status().status === "connected" ? one.place : undefined;
  }
  /**
   * For speaking in its chats, also while it hears nothing. A Core that has this desktop's data does so too: the desktop
   * keeps the lines, so that nobody is answered twice.
   */
  function voiceOf(id: string): Place | undefined {
    return complete().some((bot) => bot.id === id) ? placeFor(id) : undefined;
  }
  /** Where somebody follows what the session does now. */
  function followedIn(sessionId: string): { botId: string; chatId: string } | undefined {
    for (const { id: botId } of store.list()) {
      const one = running.get(botId);
      const chatId = one ? one.chatOf(sessionId) : askedElsewhere(botId, sessionId);
      if (chatId !== undefined) return { botId, chatId };
    }
    return undefined;
  }
  /** A Core that has this desktop's data runs the turns, and the desktop keeps the lines. */
  function askedElsewhere(botId: string, sessionId: string): string | undefined {
    const shown = platform.mirrorOf?.(sessionId);
    return orderedElsewhere(botId, sessionId) ?? (shown?.botId === botId ? shown.chatId : undefined);
  }
  function orderedElsewhere(botId: string, sessionId: string): string | undefined {
    const isRunning = ({ id }: AskedTurn) => {
      const runs = triggersOf(source, botId, id).map(ports.runs.findRunByTrigger);
      return runs.some((run) => run && run.finishedAt === undefined);
    };
    const asked = askedTurnsIn(fileOf(botId, "inbox")).find(
      (turn) => turn.binding.sessionId === sessionId && isRunning(turn),
    );
    return asked?.binding.chatId;
  }
  /** All that lead to a session. */
  const chatsOf = (sessionId: string) =>
    store.list().flatMap(({ id: botId }) =>
      bindingsOf(botId)
        .list()
        .flatMap(({ chatId, chatType, ...binding }) =>
          binding.sessionId === sessionId ? { botId, chatId, chatType } : [],
        ),
    );
  function named(binding: ImChatBinding, { id: botId, name: botName }: Bot): ImChatBinding {
    const userName = peopleOf(botId).names()[binding.userId];
    return { ...binding, botId, botName, ...(userName && { userName }) };
  }

  /** The line is opened anew, and a turn that runs goes on. Nobody waits for the platform. */
  function save(given: GivenBot): Bot {
    const before = given.id === undefined ? undefined : store.known(given.id);
    const { id } = store.save({
      ...given,
      allowedUserIds: withThoseBefore(given.allowedUserIds, before),
      personId: given.personId ?? (before && personOfBot(before)),
    });
    const bot = store.known(id);
    // An emptied list lets in who had a chat before there was one. They had their place in it.
    bindingsOf(id).disown(before?.allowedUserIds.filter((userId) => !bot.allowedUserIds.includes(userId)) ?? []);
    if (isComplete(bot)) void startEach([bot]);
    else running.get(bot.id)?.stop();
    running.get(bot.id)?.admitted(bot.allowedUserIds);
    show();
    return bot;
  }
  const scan = createScan({ platform, store, save, changed: show });

  return {
    source,
    label,
    store,
    start,
    connectedPlaceOf,
    voiceOf,
    /**
     * The letter reaches the chat once it is posted. Undefined when no bot that is on can speak there, or nobody may hear
     * it.
     */
    write(id: string, chatId: string, said: readonly Said[]): Letter | undefined {
      const all = complete();
      // A bot that was set up anew has another id.
      const speaker = all.find((bot) => bot.id === id) ?? all.find((bot) => bindingsOf(bot.id).get(chatId));
      return speaker && mayRead(speaker.id, chatId) ? outboxOf(speaker.id).write(chatId, said) : undefined;
    },
    followedIn,
    /** Where the person at the computer follows a session. */
    mirrorOf: (sessionId: string) => platform.mirrorOf?.(sessionId),
    /** The chat that has asked for what the session's agent does now. */
    orderedIn(sessionId: string): ChatPlace | undefined {
      for (const { id: botId } of store.list()) {
        const one = running.get(botId);
        const chatId = one ? one.orderedIn(sessionId) : orderedElsewhere(botId, sessionId);
        if (chatId !== undefined) return { platform: source, botId, chatId };
      }
      return undefined;
    },
    /** The chat of this bot whose message the session's turn answers. */
    askedIn: (id: string, sessionId: string) => running.get(id)?.askedIn(sessionId),
    /** The chat that a session works for. After a switch several can lead to it, and then only the one that has asked counts. */
    chatServedBy(sessionId: string): Required<Pick<ImChatBinding, "chatId" | "botId">> | undefined {
      const followed = followedIn(sessionId);
      if (followed) return followed;
      const bound = chatsOf(sessionId);
      return bound.length === 1 ? bound[0] : undefined;
    },
    chatsOf,
    /** Whoever sits at this computer, as long as they may use the bot. */
    personOf(id: string): string | undefined {
      const bot = store.find(id);
      return bot && personOfBot(bot);
    },
    /** The chat hears of a turn that has come of what was asked there. */
    beginTurn: ((turn) =>
      [...running.values()]
        .map((one) => one.beginTurn(turn))
        .find((hooks) => hooks !== undefined)) satisfies TurnListener["begin"],
    bindingsOf,
    outboxOf,
    startAll: () => startEach(complete()),
    close(): void {
      scan.close();
      running.forEach((one) => one.close());
    },
    /** All lines may have died, or only those that are known to have failed are opened again. What has not gone out does. */
    async recover(isForAll: boolean): Promise<void> {
      await startEach(complete().filter(({ id }) => isForAll || running.get(id)?.isToBeTriedAgain()));
      // A platform may deliver messages and take none.
      const speaking = platform.waitsForWord ? [] : complete().filter(({ id }) => connectedPlaceOf(id));
      await Promise.all(speaking.map(({ id }) => outboxOf(id).resume()));
    },

    saveFromPage(input: unknown): MessengerBot {
      const stored = store.find(textIn(input, "id"));
      // Nobody can write down the secret of their own account.
      if (!stored && form.onlyId !== undefined) throw new Error(platform.incomplete);
      return forPage(save(readBotInput(input, stored)));
    },
    allow(id: string, userId: string): void {
      const before = store.known(id);
      const allowedUserIds = withThoseBefore([...new Set([...before.allowedUserIds, userId])], before);
      // Somebody who is let in now does not become the one to whom this computer's work is shown.
      store.change(id, { allowedUserIds, personId: before.personId ?? personOfBot(before) });
      running.get(id)?.admitted([userId]);
    },
    decline: (id: string, userId: string): void => running.get(id)?.decline(userId),
    remove(id: string): boolean {
      running.get(id)?.close();
      running.delete(id);
      places.delete(id);
      memories.delete(id);
      void outboxes.get(id)?.empty();
      outboxes.delete(id);
      // Messages to a bot that was removed are answered by nobody any more, and whoever signs in again begins anew.
      for (const path of [fileOf(id, "inbox"), fileOf(id, "metadata")]) {
        for (const ending of ["", ".bak", ".tmp"]) rmSync(path + ending, { force: true });
      }
      const isGone = store.remove(id);
      show();
      return isGone;
    },

    shown,
    scan,
    async test(account: string, secret: string): Promise<ConnectionTestResult> {
      // The settings never get a stored secret, so they cannot send it.
      const stored = store.list().find((bot) => bot.account === account.trim());
      try {
        const credentials = {
          account: account.trim(),
          address: stored?.address,
          secret: secret || (stored ? store.secretOf(stored.id) : ""),
        };
        if (!credentials.account || !credentials.secret) throw new Error(platform.incomplete);
        if (!platform.test) throw new Error("这个平台的连接不能单独测试");
        return { success: true, message: await platform.test(credentials) };
      } catch (error) {
        const why = messageOf(error);
        return { success: false, message: error instanceof PlatformRefusal ? why : `连接失败: ${why}` };
      }
    },

    /** The files in which it is kept who answers whom, and who they are. */
    carriedNames: () => store.list().flatMap(({ id }) => [botFileName(id, "bindings"), botFileName(id, "metadata")]),
    /** The bots of another computer, with their chats. Answers whether there was anything new. */
    async merge(packed: unknown, beside: (name: string) => Promise<unknown>): Promise<boolean> {
      const bots = store.newIn(packed);
      // Cut off after this, it begins again.
      for (const { id } of bots) {
        bindingsOf(id).adopt(await beside(botFileName(id, "bindings")));
        peopleOf(id).adopt(await beside(botFileName(id, "metadata")));
      }
      if (bots.length > 0) store.adopt(bots);
      const isNew = store.adoptSecrets(packed) || bots.length > 0;
      if (isNew) show();
      return isNew;
    },

    listBindings: (): ImChatBinding[] =>
      store.list().flatMap((bot) =>
        bindingsOf(bot.id)
          .list()
          .map((binding) => named(binding, bot)),
      ),
    updateBinding(change: ImBindingUpdate): ImChatBinding | null {
      const bot = holderOf(change);
      const updated = bot && bindingsOf(bot.id).update(change);
      return updated ? named(updated, bot) : null;
    },
    removeBinding(chatId: string, botId?: string): boolean {
      const bot = holderOf({ chatId, botId });
      return bot !== undefined && removeBinding(bot.id, chatId);
    },
  };

  /** Who had a chat while nobody was listed is not locked out by the first entry. They stand in the list from then on. */
  function withThoseBefore(wanted: string[] | undefined, before: Bot | undefined): string[] | undefined {
    if (!wanted?.length || !before || before.allowedUserIds.length > 0) return wanted;
    const owners = bindingsOf(before.id)
      .list()
      .map(({ userId }) => userId);
    return [...new Set([...wanted, ...owners.filter(Boolean)])];
  }
}
