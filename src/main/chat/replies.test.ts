/*
 * Runs whole replies, from a page's call through the chat to a local model provider that plays a
 * script, for each protocol in the table. A test sets the script first, sends a question with ask
 * and lets hear wait for the end of the run. It then compares what was pushed to the page with
 * what is stored on the branch, and in part with what the provider saw. Provider and chat are new
 * for each test, while the run counter goes on.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { ChatSendRequest } from "@riziro/shared/messages";
import { startModelProvider, type ModelProvider, type Script } from "../../../tools/model-provider";
import { startTestChat, TEST_KEY } from "./test-chat";

const MODEL = "riziro-small";
/**
 * The first name is the channel's provider and also its id, the second is the wire format that the
 * provider must have recognised in the request.
 */
const protocols = [
  ["anthropic-compatible", "anthropic"],
  ["openai", "openai-chat"],
  ["openai-responses", "openai-responses"],
  ["google", "google"],
] as const;

let provider: ModelProvider;
let chat: Awaited<ReturnType<typeof startTestChat>>;
beforeEach(async () => {
  provider = await startModelProvider({ key: TEST_KEY });
  chat = await startTestChat();
  for (const [id] of protocols) {
    const isOpenAi = id.startsWith("openai");
    chat.addChannel({ id, provider: id, baseUrl: provider.url + (isOpenAi ? "/v1" : ""), models: [MODEL] });
  }
});
afterEach(async () => {
  await chat.end();
  await provider.close();
});

/**
 * Each run needs an id of its own, because hear picks its events by it.
 */
let runs = 0;
/**
 * Makes a new conversation unless one is given. The fields of question come last in the request
 * and win over the defaults. It returns before the reply has ended, on which the stop test relies.
 */
async function ask(protocol: string, question: Partial<ChatSendRequest> = {}) {
  const conversationId = question.conversationId ?? (await chat.page.call("chat:create-conversation")).id;
  const request: ChatSendRequest = {
    conversationId,
    runId: `run-${++runs}`,
    userMessage: "为什么天是蓝的？",
    messageHistory: [],
    channelId: protocol,
    modelId: MODEL,
    ...question,
  };
  await chat.page.call("chat:send-message", request);
  return request;
}

/** What the page has heard of a run, once it is over. */
async function hear({ runId, conversationId }: ChatSendRequest) {
  // One test may run several replies in the same chat, so the events of other runs are left out.
  const of = <Event extends { runId: string }>(events: readonly (readonly [Event])[]) =>
    events.map(([event]) => event).filter((event) => event.runId === runId);
  // A run ends with either a complete or an error event, so the two counts together must come to
  // 1. Without either, this fails after 5 seconds.
  await expect
    .poll(
      () => of(chat.page.received("chat:stream:complete")).length + of(chat.page.received("chat:stream:error")).length,
      { timeout: 5000 },
    )
    .toBe(1);
  const join = (events: { delta: string }[]) => events.map(({ delta }) => delta).join("");
  // Read only after the end, when the reply must be stored.
  const branch = await chat.page.call("chat:get-branch", conversationId);
  return {
    text: join(of(chat.page.received("chat:stream:chunk"))),
    reasoning: join(of(chat.page.received("chat:stream:reasoning"))),
    tools: of(chat.page.received("chat:stream:tool-activity")).map(({ activity }) => activity),
    error: of(chat.page.received("chat:stream:error"))[0],
    branch,
    reply: branch.at(-1)!,
  };
}

/**
 * The emoji is two UTF-16 units and four UTF-8 bytes, so a cut inside it would show as damaged
 * text.
 */
const said = "阳光穿过大气时，蓝光😀散射得更多。\n\n所以天是蓝的。";
/**
 * The reply is what must be stored, also when the run fails: words that came before an error are
 * kept. Without an error pattern the run must end cleanly.
 */
const cases: { name: string; script: Script; reply: Partial<ConversationMessage>; error?: RegExp }[] = [
  {
    name: "thoughts and a text that is cut everywhere",
    script: { seed: 7, steps: [{ think: "想一想……" }, { say: said }] },
    reply: { content: said, reasoning: "想一想……" },
  },
  {
    name: "an error in the middle",
    script: { steps: [{ say: "阳光" }, { fail: "Overloaded, key sk-riziro-test" }] },
    reply: { content: "阳光" },
    error: /Overloaded, key \*\*\*/,
  },
  {
    name: "an error before the first word",
    script: { steps: [{ fail: "no capacity" }] },
    reply: { content: "" },
    error: /no capacity/,
  },
  {
    name: "a stream that closes too early",
    script: { steps: [{ say: "阳光" }, "close"] },
    reply: { content: "阳光" },
    error: /写完之前关闭/,
  },
  {
    name: "a broken connection",
    script: { steps: [{ say: "阳光" }, "cut"] },
    reply: { content: "阳光" },
    error: /中断/,
  },
  {
    name: "a refusal",
    script: { refusal: { status: 403, message: "no access" } },
    reply: { content: "" },
    error: /API 错误 \(403\).*no access/,
  },
];

for (const [protocol, wire] of protocols) {
  test.each(cases)(`${protocol}: $name`, async ({ script, reply, error }) => {
    provider.play(script);
    const heard = await hear(await ask(protocol));
    expect(heard.text).toBe(reply.content);
    expect(heard.reply).toMatchObject({ role: "assistant", model: MODEL, ...reply });
    expect(provider.requests.at(-1)).toMatchObject({ wire, key: "right" });
    if (error) {
      expect(heard.error?.error).toMatch(error);
      // The page and the stored message must give the same words.
      expect(heard.reply.error).toBe(heard.error?.error);
    } else {
      expect(heard.error).toBeUndefined();
      expect(heard.reply).not.toHaveProperty("error");
    }
  });

  test(`${protocol}: a reply that its length or a filter ended says so`, async () => {
    for (const [end, words] of [
      ["length", /长度上限/],
      ["filter", /内容过滤/],
    ] as const) {
      provider.play({ steps: [{ say: "阳光" }, { end }] });
      const { reply, error } = await hear(await ask(protocol));
      // Such an end is no failure of the run: the page gets no error event, and only the stored
      // message carries the note.
      expect(error).toBeUndefined();
      expect(reply).toMatchObject({ content: "阳光", error: expect.stringMatching(words) });
    }
  });

  test(`${protocol}: a stop keeps what has arrived`, async () => {
    provider.play({ steps: [{ say: "阳光" }, "silence"] });
    const request = await ask(protocol);
    await expect.poll(() => chat.page.received("chat:stream:chunk").length).toBeGreaterThan(0);
    // A stop that names another run must change nothing. The refused question on the next line
    // shows that the first reply is still being written.
    await chat.page.call("chat:stop-generation", request.conversationId, "another run");
    await expect(ask(protocol, { conversationId: request.conversationId })).rejects.toThrow("正在回复");
    await chat.page.call("chat:stop-generation", request.conversationId, request.runId);
    expect((await hear(request)).reply).toMatchObject({ content: "阳光", stopped: true });
    // The stop must reach the provider too, or the request would stay open behind a reply that has
    // ended.
    await expect.poll(() => provider.requests.at(-1)?.isAbandoned).toBe(true);
  });
}
