/** What becomes of messages that wait, over several lives of the host. */
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createSecretBox } from "@riziro/storage/secrets";
import type { DroppedFile, RunCompletion } from "@riziro/shared/messages";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { Bot } from "../bots/bot-store";
import { openBindings } from "../bots/bindings";
import { openInbox } from "../bots/inbox";
import { openOutbox } from "../bots/outbox";
import type { HeardMessage, Platform, PlatformBot } from "../platform";
import type { MessengersPorts } from "../ports";
import type { Asker, RunRequest } from "../../../agents/runs";
import { createPersonActions } from "../../../agents/runs/person";
import type { NewSession } from "../../../workplace/sessions";
import { createChats } from ".";

/**
 * The first number in /model counts channels and the second counts models. With both channels
 * enabled, "/model 2 1" means CLOUD and its first model.
 */
const CHANNEL = {
  id: "channel",
  name: "本机",
  enabled: true,
  provider: "anthropic",
  agentRuntimes: ["pi"],
  models: [{ id: "model", name: "model", enabled: true }],
};
/**
 * Provider and models are the same as in CHANNEL, so a test can tell the two apart by id alone.
 */
const CLOUD = { ...CHANNEL, id: "cloud", name: "云端" };

/**
 * Whoever holds a session. `released` settles when the session is free again; the optional members
 * are set by tests that need an owner who takes messages in or makes way.
 */
interface Owner {
  released: Promise<void>;
  release(): void;
  isStopping: boolean;
  hasMadeWay?: boolean;
  join?(): Promise<void>;
}

/**
 * Both lives in a test share this folder, so the inbox, the bindings and undelivered letters pass
 * from one to the next. Each test gets a new one.
 */
let folder: string;
/** What outlives the host. */
let sessions: Map<string, { id: string; title: string; channelId?: string; modelId?: string }>;
/**
 * Keeps counting from one life to the next, so a session made after a restart or a deletion never
 * gets an id that was used before in the test.
 */
let sessionsMade: number;
/**
 * Runs by the id of what triggered them. A run that its life did not finish stays "running" here,
 * and that is how the next life can tell begun work from work that still waits.
 */
let begun: Map<string, { status: string }>;
/** What the person has chosen last, in any session. */
let agentChannelId: string;
/**
 * Read anew at each listChannels call, so a test can replace the list in the middle of a life.
 */
let channelsHere: (typeof CHANNEL)[];
/**
 * Does nothing until the first life puts its own close here. That close can be called twice, by
 * afterEach and then by the next startLife, so it has to bear repetition.
 */
let endLife = () => {};

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-chats-"));
  sessions = new Map();
  sessionsMade = 0;
  begun = new Map();
  agentChannelId = CHANNEL.id;
  channelsHere = [CHANNEL, CLOUD];
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockImplementation(() => {});
});
afterEach(() => endLife());

const inboxPath = () => join(folder, "inbox.json");

/**
 * Starts a host on what the last one left behind. Owners, askers and listeners are new, while the
 * folder, `sessions` and `begun` stay. A run still at work is thus forgotten without being
 * completed, just as after a kill.
 */
function startLife({ takesPicturesAlone = true } = {}) {
  // The former life must let go first, or two hosts would work on the same inbox file.
  endLife();
  /** By session, who is at work there. */
  const owners = new Map<string, Owner>();
  // Holds the asker of the latest run in each session, which `answer` needs to report completion.
  const askers = new Map<string, Asker>();
  const listeners = new Set<(sessionId: string, payload: object) => void>();
  // `bot` hands out this same array each time, so a pop() in a test shuts the second person out at
  // once, even for messages already waiting.
  const allowedUserIds = ["甲", "乙"];
  const asked: string[] = [];
  /** With which each was asked. */
  const channels: (string | undefined)[] = [];
  const said: string[] = [];
  /** To what agents ask. */
  const answered: string[] = [];
  const requests = new Set<Parameters<MessengersPorts["approvals"]["follow"]>[0]>();
  let network: Promise<unknown> = Promise.resolve();
  // Makes a session busy. Called directly by a test, it leaves no run and no asker, as if somebody
  // outside the chat were at work there; such a session can be released but not answered.
  function occupy(sessionId: string): void {
    const { promise: released, resolve } = Promise.withResolvers<void>();
    // The owner goes before the promise settles, so whoever wakes on `released` already finds the
    // session free.
    const release = () => {
      owners.delete(sessionId);
      resolve();
    };
    owners.set(sessionId, { released, release, isStopping: false });
  }
  // Notes the request, takes the session and returns without waiting for a reply. The run lasts
  // until the test calls `answer` or releases the owner.
  async function send({ sessionId, userMessage, triggerId = "", channelId }: RunRequest, asker?: Asker): Promise<void> {
    // Thrown before anything is noted, so a refused request shows up neither in `asked` nor in
    // `begun`.
    if (owners.has(sessionId)) throw Object.assign(new Error("上一条消息仍在处理中"), { code: "AGENT_SESSION_BUSY" });
    begun.set(triggerId, { status: "running" });
    asked.push(`${sessionId}: ${userMessage}`);
    channels.push(channelId);
    // The trigger id is kept as `source`, by which `answer` later finds the run in `begun`.
    askers.set(sessionId, { ...asker, source: triggerId });
    occupy(sessionId);
  }
  // This is the real join, working on the `send` and `owners` above, so a message for a busy
  // session takes the same way through the code as in the host.
  const { join: joinTurn } = createPersonActions({
    entries: { send },
    turns: { ownerOf: (id: string) => owners.get(id) },
    approvals: {},
  } as unknown as Parameters<typeof createPersonActions>[0]);
  const ports = {
    settings: () => ({ agentChannelId, agentRuntime: "pi" }),
    listChannels: () => channelsHere,
    saveSessionFiles: async (_: string, files: DroppedFile[]) =>
      files.map(({ filename }) => ({ filename, targetPath: `/${filename}` })),
    coreHasData: () => false,
    platformTime: Date.now,
    automationChatsOf: () => [],
    sessions: {
      getSession: (id: string) => sessions.get(id),
      listSessions: () => [...sessions.values()],
      listWorkspaces: () => [],
      createSession({ title = "新会话", channelId, modelId }: NewSession) {
        const session = { id: `session-${++sessionsMade}`, title, channelId, modelId };
        sessions.set(session.id, session);
        return session;
      },
      // Setting a key that exists keeps its place in the map, so choosing a model does not change
      // the order in listSessions.
      chooseModel: (id: string, channelId: string, modelId: string) =>
        sessions.set(id, { ...sessions.get(id)!, channelId, modelId }),
    },
    runs: {
      ownerOf: (id: string) => owners.get(id),
      follow(listener: (sessionId: string, payload: object) => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
      findRunByTrigger: (id: string) => begun.get(id),
    },
    person: {
      send,
      join: joinTurn,
      stop: async () => "stopped",
      // Only the verdict is kept, so a test sees "deny" but not which request it was for.
      answer: async ({ behavior }: { behavior: string }) => void answered.push(behavior),
    },
    approvals: { follow: (listener: never) => (requests.add(listener), () => requests.delete(listener)) },
  } as unknown as MessengersPorts;
  // The key path lies in the shared folder too, so the next life works with the same one.
  const secrets = createSecretBox({
    secureStorage: { isAvailable: () => false, encrypt: () => new Uint8Array(), decrypt: () => "" },
    installationSecretPath: join(folder, "key"),
  });
  // Rebuilds a message from its record alone. What the platform gave beside the record, such as
  // names, does not come back this way.
  const read = (record: unknown) => ({ ...(record as HeardMessage), record });
  // The text is noted before the network is awaited. `said` therefore holds what was attempted,
  // including texts that hang or fail, and several tests count on that.
  async function say(_: string, text: string): Promise<void> {
    said.push(text);
    await network;
  }
  // Letters are delivered through `say`, so setNetwork holds up or breaks replies as well as
  // direct notices.
  const outbox = openOutbox({
    folder: join(folder, "letters"),
    mostCharacters: 1000,
    name: "feishu.bot",
    deliver: (chatId, one) => say(chatId, one as string),
    mayRead: () => true,
    isPutOff: () => false,
    tellPerson() {},
    log() {},
  });
  const chats = createChats({
    admitted() {},
    ports,
    platform: { source: "feishu", takesPicturesAlone } as Platform,
    place: { read, say } as PlatformBot,
    bot: () => ({ allowedUserIds }) as unknown as Bot,
    bindings: openBindings(join(folder, "bindings.json"), ports),
    inbox: openInbox(inboxPath(), secrets),
    outbox,
    setDefaultWorkspace() {},
    refused() {},
    log() {},
  });
  // Must point to this life before the test goes on, so that the next startLife or afterEach
  // closes the right one.
  endLife = chats.close;
  // Takes up what the inbox still holds. The outbox is not resumed here; the test about
  // undelivered replies does that itself.
  chats.resume();
  return {
    chats,
    outbox,
    asked,
    channels,
    said,
    answered,
    /** The agent there wants to run it. */
    ask(sessionId: string, command: string): void {
      // The command serves as the request id as well, so commands asked about in one life should
      // differ.
      const ids = { requestId: command, sessionId, runId: "run" };
      const request = {
        kind: "permission",
        ...ids,
        toolName: "Bash",
        toolInput: { command },
        command,
        description: command,
      };
      for (const listener of requests) listener(sessionId, { type: "asked", request } as never);
    },
    owners,
    allowedUserIds,
    occupy,
    /** Whoever is at work there has finished. */
    release: (sessionId: string) => owners.get(sessionId)!.release(),
    /** The chat's turn there has. */
    answer(sessionId: string, text: string, { goesOn = false } = {}): void {
      // Needs a run that `send` has begun. The text goes out first, then the completion, then the
      // status, and the release comes last, so whatever waits for the session finds the earlier
      // run finished.
      const { source: triggerId = "", onComplete } = askers.get(sessionId)!;
      const message = { type: "assistant", message: { content: [{ type: "text", text }] } };
      for (const listener of listeners) listener(sessionId, { kind: "sdk_message", message });
      const completion = { sessionId, messages: [], outcomeStatus: "completed", backgroundTasksPending: goesOn };
      onComplete?.(completion as unknown as RunCompletion);
      // With `goesOn` the first reply is out, but the run stays "running" and its session stays
      // taken.
      if (goesOn) return;
      begun.set(triggerId, { status: "completed" });
      owners.get(sessionId)!.release();
    },
    write: (
      texts: readonly string[],
      senderId = "甲",
      sentAt: (place: number) => number | undefined = () => undefined,
    ) =>
      texts.forEach((text, place) => {
        const message = { id: randomUUID(), chatId: "chat", senderId, text, sentAt: sentAt(place), files: [] };
        // Not awaited, so all texts of one call are handed over before the first is worked off.
        // This is how messages come to share a turn.
        void chats.hear(read(message));
      }),
    /** What is said now waits for this. */
    setNetwork: (next: Promise<unknown>) => void (network = next),
  };
}

/**
 * Waits until a turn is written to disk. Without it, a following command, release or kill could
 * overtake messages that are still being gathered.
 */
const hasTurn = () => expect.poll(() => readFileSync(inboxPath(), "utf8")).toContain('"turn"');

test("after a kill each turn is asked for by itself, in the session for which it was written", async () => {
  const before = startLife();
  before.write(["/new 报告"]);
  await expect.poll(() => before.said).toHaveLength(1);
  // With session-1 busy, the report can only wait. The later /new moves the chat to session-2,
  // where the next two texts begin at once as one turn.
  before.occupy("session-1");
  before.write(["写报告", "要短"]);
  await hasTurn();
  before.write(["/new 快问", "现在几点", "星期几"]);
  await expect.poll(() => before.asked).toEqual(["session-2: 现在几点\n\n星期几"]);

  const after = startLife();
  // The turn for session-1 never began, so it is asked for there although the chat has moved on.
  // The one in session-2 had begun, so it is not repeated and the chat gets a single notice.
  await expect.poll(() => after.asked).toEqual(["session-1: 写报告\n\n要短"]);
  expect(after.said.filter((text) => text.includes("中途退出"))).toHaveLength(1);
});

test("what version 0.1.0 has left is not done twice", async () => {
  const before = startLife();
  before.write(["写报告", "要短"]);
  await expect.poll(() => before.asked).toHaveLength(1);
  before.write(["然后发邮件"]);
  // Read with no await after the write, so `hear` must have put the message on disk before it
  // first gives way.
  const { known, waiting } = JSON.parse(readFileSync(inboxPath(), "utf8")) as { known: string[]; waiting: object[] };
  // JSON.stringify drops keys that are undefined, so the entries come back with no `turn` at all.
  writeFileSync(
    inboxPath(),
    JSON.stringify({ known, waiting: waiting.map((entry) => ({ ...entry, turn: undefined })) }),
  );

  const after = startLife();
  await expect.poll(() => after.asked).toEqual(["session-1: 然后发邮件"]);
  expect(after.said.filter((text) => text.includes("中途退出"))).toHaveLength(1);
});

test("what comes before the bot is all there keeps the names that the platform gave with it", async () => {
  const { chats, asked } = startLife();
  chats.pause();
  for (const [senderId, senderName] of Object.entries({ 甲: "王一", 乙: "李二" })) {
    const message = { id: randomUUID(), chatId: "chat", senderId, text: "改一下", files: [] };
    // The names stand beside the record and not in it, so they reach the agent after resume() only
    // if the inbox keeps them separately.
    await chats.hear({ ...message, record: message, senderName, groupName: "周会" });
  }
  chats.resume();
  await expect.poll(() => asked).toEqual(["session-1: 王一: 改一下\n\n李二: 改一下"]);
  expect(readFileSync(join(folder, "bindings.json"), "utf8")).toContain("周会");
});

test("numbers mean the list that the chat was shown, and a Chinese input method writes commands too", async () => {
  const { write, said } = startLife();
  write(["/new 甲", "／new 乙", "/list"]);
  await expect.poll(() => said).toHaveLength(3);
  // Somebody works in the other one.
  sessions = new Map([...sessions].toReversed());
  // An ideographic comma, a wide space and a wide digit have to read as "/switch 1". After the
  // reversal 甲 is second in `sessions`, yet 1 still means 甲, as in the list that was shown.
  write(["、switch　１"]);
  await expect.poll(() => said.at(-1)).toContain("已切换到会话: 甲");
});

test("what comes hours late, and in another order, says to the agent when it was written", async () => {
  const life = startLife();
  const noon = new Date(2026, 4, 6, 12).getTime();
  // The first text gets noon and the second 11:59:59, so they arrive in reverse. The agent must
  // get them in order of writing, under the later time, 12:00.
  life.write(["再提醒我", "半小时后开会"], "甲", (place) => noon - place * 1000);
  await expect.poll(() => life.asked).toHaveLength(1);
  expect(life.asked[0]).toMatch(/写于 2026-05-06 周三 12:00，[^]*半小时后开会\n\n再提醒我$/);
});

test("what was stopped before its session was free does not begin after a kill", async () => {
  const before = startLife();
  before.write(["/new"]);
  await expect.poll(() => before.said).toHaveLength(1);
  before.occupy("session-1");
  before.write(["删掉旧的"]);
  await hasTurn();
  // The chat is in session-2 by now, but /stop must still reach the turn that waits for session-1.
  before.write(["/new", "/stop"]);
  await expect.poll(() => before.said).toContain("✅ 已停止 Agent");

  const after = startLife();
  // A fresh message shows that the new life is working; being the sole entry in `asked`, it proves
  // the stopped turn is gone.
  after.write(["还在吗"]);
  await expect.poll(() => after.asked).toEqual(["session-2: 还在吗"]);
});

test("who is shut out while a message waits takes nothing along that others have said", async () => {
  const { write, asked, said, allowedUserIds, occupy, release } = startLife();
  write(["/new"]);
  await expect.poll(() => said).toHaveLength(1);
  occupy("session-1");
  write(["写报告"]);
  write(["删掉旧的"], "乙");
  await hasTurn();
  // Both messages already wait for session-1. The list has to be looked at again when the turn
  // begins, so that one text drops out and the other still goes.
  allowedUserIds.pop();
  release("session-1");
  await expect.poll(() => asked).toEqual(["session-1: 写报告"]);
});

test("who is shut out while their command waits for the network commands nothing", async () => {
  const { write, said, allowedUserIds, setNetwork } = startLife();
  const { promise, resolve: bringBack } = Promise.withResolvers<void>();
  setNetwork(promise);
  // The reply to /help hangs on the network, which keeps /new waiting behind it.
  write(["/help", "/new"], "乙");
  await expect.poll(() => said).toHaveLength(1);
  allowedUserIds.pop();
  bringBack();
  // The reply to this second /help shows that the queue has moved past /new, so a count of zero
  // sessions is final.
  write(["/help"]);
  await expect.poll(() => said).toHaveLength(2);
  expect(sessionsMade).toBe(0);
});

test("what waits for a session that is deleted begins another one", async () => {
  const { write, asked, said, occupy, release } = startLife();
  write(["/new"]);
  await expect.poll(() => said).toHaveLength(1);
  occupy("session-1");
  write(["写报告"]);
  await hasTurn();
  sessions.delete("session-1");
  release("session-1");
  await expect.poll(() => asked).toEqual(["session-2: 写报告"]);
});

test("an answer in pieces is one answer, and who only calls the bot has said nothing", async () => {
  const life = startLife();
  life.write(["打包"]);
  await expect.poll(() => life.asked).toHaveLength(1);
  const told: string[] = [];
  // Keeps what is handed to the run at work, so the test can tell words that joined it from words
  // that began a new run.
  const join = async (...[request]: unknown[]) => void told.push((request as RunRequest).userMessage);
  Object.assign(life.owners.get("session-1")!, { join });
  life.ask("session-1", "gzip a b");
  await expect.poll(() => life.said.at(-1)).toContain("gzip a b");
  // A bare call of the bot has no text. It must not count as an answer to the open question.
  life.write([""]);
  life.write(["可以", "但是不要动 b"]);
  // The pieces are judged together: "可以" alone would sound like consent, but with the condition
  // after it the answer is a refusal, and the words go to the agent. Gathering takes time, hence a
  // longer limit than the default of one second.
  await expect.poll(() => life.answered, { timeout: 5000 }).toEqual(["deny"]);
  expect(told).toEqual(["可以\n\n但是不要动 b"]);
  expect(life.asked).toHaveLength(1);
});

test("who comes back to a busy session is served in order, and each reply reaches the chat", async () => {
  const { write, asked, said, answer, occupy, release } = startLife();
  write(["/new"]);
  await expect.poll(() => said).toHaveLength(1);
  occupy("session-1");
  write(["第一件"]);
  await hasTurn();
  // The chat leaves for session-2 and comes back, so the second job queues behind the first in
  // session-1.
  write(["/new", "/switch 1", "第二件"]);
  // Splitting at the key gives one part more than there are turns: three parts mean two turns, one
  // for each job.
  await expect.poll(() => readFileSync(inboxPath(), "utf8").split('"turn"')).toHaveLength(3);
  release("session-1");
  await expect.poll(() => asked).toEqual(["session-1: 第一件"]);
  answer("session-1", "一好了");
  await expect.poll(() => asked).toHaveLength(2);
  answer("session-1", "二好了");
  await expect.poll(() => said.slice(-3)).toEqual(["一好了", expect.stringContaining("处理中"), "二好了"]);
});

test("a reply that found no way to its chat arrives in the next life, once and with its time", async () => {
  const before = startLife();
  before.write(["写报告"]);
  await expect.poll(() => before.asked).toHaveLength(1);
  before.setNetwork(Promise.reject(new Error("没有网络")));
  before.answer("session-1", "写好了");
  await expect.poll(() => before.said).toContain("写好了");
  // The message counts as done although its reply did not get through. From here on the letter in
  // the outbox is all that carries the reply.
  await expect.poll(() => JSON.parse(readFileSync(inboxPath(), "utf8"))).toMatchObject({ waiting: [] });

  const after = startLife();
  await after.outbox.resume();
  await expect.poll(() => after.said).toEqual(["写好了", expect.stringMatching(/写于 \d{4}-/)]);
  // An empty folder means that a third life would have nothing to send again.
  await expect.poll(() => readdirSync(join(folder, "letters"))).toEqual([]);
});

test("what waited behind a command begins nothing once its bot is off", async () => {
  vi.useFakeTimers();
  // Runs even when the test fails, so the fake clock does not leak into the next test.
  onTestFinished(() => void vi.useRealTimers());
  const { chats, write, asked, said, setNetwork } = startLife();
  const { promise, resolve: bringBack } = Promise.withResolvers<void>();
  setNetwork(promise);
  write(["/help", "写报告"]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(said).toHaveLength(1);
  // The bot goes off while /help is still being sent; when the network returns, the text behind it
  // must stay in the inbox.
  chats.pause();
  bringBack();
  await vi.advanceTimersByTimeAsync(5000);
  expect(asked).toEqual([]);
  chats.resume();
  // Each try moves the fake clock on by a second, because otherwise the delay before a turn would
  // never pass.
  await expect.poll(async () => (await vi.advanceTimersByTimeAsync(1000), asked)).toEqual(["session-1: 写报告"]);
});

test("a session keeps its channel, whatever was chosen elsewhere and over restarts, until its chat chooses another", async () => {
  const before = startLife();
  before.write(["写日记"]);
  await expect.poll(() => before.asked).toHaveLength(1);
  // A choice made outside this chat. The next life must still use the channel stored with
  // session-1.
  agentChannelId = CLOUD.id;

  const after = startLife();
  after.write(["继续"]);
  await expect.poll(() => after.channels).toEqual([CHANNEL.id]);
  after.answer("session-1", "好");
  after.write(["/model 2 1", "继续"]);
  await expect.poll(() => after.channels).toEqual([CHANNEL.id, CLOUD.id]);
  expect(sessions.get("session-1")!.channelId).toBe(CLOUD.id);
});

test("what was said to one provider goes to another only when the chat chooses that", async () => {
  const { write, asked, answer, said, channels } = startLife();
  write(["写日记"]);
  await expect.poll(() => asked).toHaveLength(1);
  answer("session-1", "好");
  // The session's channel is off while another would be ready. The chat must be pointed to /model
  // and nothing may run.
  channelsHere = [{ ...CHANNEL, enabled: false }, CLOUD];
  write(["继续"]);
  await expect.poll(() => said.at(-1)).toContain("/model");
  write(["/new", "/switch 1"]);
  await expect.poll(() => said.at(-1)).toMatch(/已切换到会话.*\n.*不会自动发给其它渠道/);
  expect(asked).toHaveLength(1);
  // Numbers count enabled channels, so with the first one off, "1 1" now means CLOUD.
  write(["/model 1 1", "继续"]);
  await expect.poll(() => channels).toEqual([CHANNEL.id, CLOUD.id]);
});

test("who was promised an answer hears that a quit has cut off what went on behind the first one", async () => {
  const before = startLife();
  before.write(["构建好了告诉我"]);
  await expect.poll(() => before.asked).toHaveLength(1);
  before.answer("session-1", "在构建了", { goesOn: true });
  await expect.poll(() => before.said).toContain("在构建了");
  // `said` fills before delivery has ended, so this leaves time for the reply to be put away
  // before the life ends.
  await new Promise((resolve) => setTimeout(resolve, 300));

  const after = startLife();
  // Exactly one text: the first reply is not repeated, and the notice stands for the work that was
  // still going on.
  await expect.poll(() => after.said).toEqual([expect.stringContaining("中途退出")]);
});

test("what came too late for a turn begins one that answers its chat", async () => {
  const { write, asked, said, answer, owners } = startLife();
  write(["写报告"]);
  await expect.poll(() => asked).toHaveLength(1);
  const owner = owners.get("session-1")!;
  // The agent was saying its last words, and makes way for another turn.
  owner.join = async () => {
    Object.assign(owner, { isStopping: true, hasMadeWay: true });
    setTimeout(owner.release);
    throw new Error("会话已结束");
  };
  write(["要短"]);
  await expect.poll(() => asked).toEqual(["session-1: 写报告", "session-1: 要短"]);
  answer("session-1", "改短了");
  await expect.poll(() => said.at(-1)).toBe("改短了");
});

test("pictures wait ten minutes for a word after the last of them, and whoever is too late hears of it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const options = { takesPicturesAlone: false };
  const { chats, said, write, asked } = startLife(options);
  // Sends a picture without words, then moves the clock two seconds so that it is taken in before
  // the next step.
  async function show(name: string): Promise<void> {
    const picture = { kind: "image" as const, name, load: async () => new Uint8Array(8) };
    const message = { id: randomUUID(), chatId: "chat", senderId: "甲", text: "", files: [picture] };
    void chats.hear({ ...message, record: message });
    await vi.advanceTimersByTimeAsync(2000);
  }
  const minutes = (count: number) => vi.advanceTimersByTimeAsync(count * 60_000);
  await show("一");
  await minutes(8);
  await show("二");
  // The first picture is now over sixteen minutes old but still kept, because the ten minutes
  // count from the second one.
  await minutes(8);
  expect(said).toEqual([expect.stringContaining("1 张图片"), expect.stringContaining("2 张图片")]);
  write(["放到报告里"]);
  await minutes(1);
  expect(asked).toEqual([expect.stringMatching(/一\.[^]*二\./)]);
  await show("三");
  await minutes(11);
  expect(said.at(-1)).toContain("不再保留");
  await show("四");
  // Closed by hand so that no timer of this life can give the notice. The time runs out while no
  // host is there, and the next one has to notice and say so.
  chats.close();
  await minutes(11);
  const after = startLife(options);
  await expect.poll(() => after.said).toEqual([expect.stringContaining("不再保留")]);
});
