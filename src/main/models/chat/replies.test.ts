/*
 * Sends questions through the whole chat to a scripted model provider and checks what the page
 * hears, what is stored and what the provider was sent. A test queues scripts with
 * `provider.play`, sends with `ask`, and waits with `hear` until that run is over. The first block
 * repeats its tests for each of four protocols; the later ones mostly use a single protocol for
 * rules about retries, refused content, context, branches, time and titles. Provider and chat are
 * started anew for each test, and scripts are used up in the order in which requests arrive.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { ChatSendRequest } from "@riziro/shared/messages";
import { startModelProvider, type ModelProvider, type Script } from "../../../../tools/model-provider";
import { startTestChat, TEST_KEY } from "./test-chat";

const MODEL = "riziro-small";
/**
 * The first name is the provider of a channel and also serves as the channel's ID. The second is
 * the protocol that the scripted provider recognises in a request.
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
    // The two OpenAI protocols have `/v1` in their base address, the others do not.
    chat.addChannel({ id, provider: id, baseUrl: provider.url + (isOpenAi ? "/v1" : ""), models: [MODEL] });
  }
});
afterEach(async () => {
  // The chat goes first, as it may still be reading from the provider.
  await chat.end();
  await provider.close();
});

/**
 * Not reset between tests, so no run ID occurs twice in this process.
 */
let runs = 0;
/**
 * Resolves when the question has been accepted, not when it is answered; pass the result to `hear`
 * for that. Fields in `question` replace the defaults, and without a conversation ID a new
 * conversation is created.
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
  // Each recorded event is the list of its arguments. The first one carries the run ID, which
  // keeps several runs in one test apart.
  const of = <Event extends { runId: string }>(events: readonly (readonly [Event])[]) =>
    events.map(([event]) => event).filter((event) => event.runId === runId);
  // A run ends with either one completion or one error. The sum must be exactly 1, so a run that
  // reported both would fail here.
  await expect
    .poll(
      () => of(chat.page.received("chat:stream:complete")).length + of(chat.page.received("chat:stream:error")).length,
    )
    .toBe(1);
  const join = (events: { delta: string }[]) => events.map(({ delta }) => delta).join("");
  // Read after the end of the run, so that the last message is the stored reply.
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
 * The emoji takes two UTF-16 units and four bytes in UTF-8, so a stream cut at arbitrary places
 * can split it.
 */
const said = "阳光穿过大气时，蓝光😀散射得更多。\n\n所以天是蓝的。";
/**
 * `reply` is compared with the stored message and `error` with what the page is told; a case
 * without `error` must end cleanly. In the second case only `</think>` marks the thoughts: the
 * text before it joins the thoughts sent separately, with a blank line between, and `蓝光散射` remains
 * as content.
 */
const cases: { name: string; script: Script; reply: Partial<ConversationMessage>; error?: RegExp }[] = [
  {
    name: "thoughts and a text that is cut everywhere",
    script: { seed: 7, steps: [{ think: "想一想……" }, { say: said }] },
    reply: { content: said, reasoning: "想一想……" },
  },
  {
    name: "thoughts of which only the end is marked, beside others",
    script: { steps: [{ think: "先看" }, { say: "想一想\n</think>\n\n蓝光散射" }] },
    reply: { content: "蓝光散射", reasoning: "先看\n\n想一想" },
  },
  {
    name: "an error in the middle",
    script: { steps: [{ say: "阳光" }, { fail: "Overloaded, key sk-riziro-test" }] },
    reply: { content: "阳光" },
    error: /Overloaded, key \*\*\*/,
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
    reply: { content: "阳光", errorCode: "network_error" },
    error: /中断/,
  },
  {
    name: "an empty account that calls itself too many requests",
    script: { refusal: { status: 429, message: "You exceeded your current quota, please check your plan" } },
    reply: { content: "", errorCode: "billing_error" },
    error: /余额或额度不足/,
  },
  {
    name: "a gateway that gives up",
    // Another attempt would be answered.
    script: { refusal: { status: 524, message: "A timeout occurred" } },
    reply: { content: "", errorCode: "upstream_unavailable" },
    error: /（524），请稍后再试。/,
  },
  {
    name: "a refusal",
    script: { refusal: { status: 403, message: "no access" } },
    reply: { content: "", errorCode: "forbidden" },
    error: /API 错误 \(403\).*no access/,
  },
];

for (const [protocol, wire] of protocols) {
  test.each(cases)(`${protocol}: $name`, async ({ script, reply, error }) => {
    // A single script, although some refusals might pass later. A second attempt would get past
    // the refusal, and the case would fail for lack of an error.
    provider.play(script);
    const heard = await hear(await ask(protocol));
    // The streamed text must contain the stored content but may hold more, such as thoughts whose
    // end mark had not arrived yet.
    expect(heard.text).toContain(reply.content);
    expect(heard.reply).toMatchObject({ role: "assistant", model: MODEL, ...reply });
    expect(provider.requests.at(-1)).toMatchObject({ wire, key: "right" });
    if (error) {
      expect(heard.error?.error).toMatch(error);
      // The page and the stored message give the same words, so the reason is still there when the
      // conversation is opened again.
      expect(heard.reply.error).toBe(heard.error?.error);
    } else {
      expect(heard.error).toBeUndefined();
      expect(heard.reply).not.toHaveProperty("error");
    }
  });

  // Such an end is no failed run: the page hears a completion, and the note stands in the `error`
  // field of the stored reply beside the text that did arrive.
  test(`${protocol}: a reply that its length, a filter or the service ended says so`, async () => {
    for (const [end, words] of [
      ["length", /长度上限/],
      ["filter", /内容过滤/],
      ["insufficient_system_resource", /没有写完/],
    ] as const) {
      provider.play({ steps: [{ say: "阳光" }, { end }] });
      const { reply, error } = await hear(await ask(protocol));
      expect(error).toBeUndefined();
      expect(reply).toMatchObject({ content: "阳光", error: expect.stringMatching(words) });
    }
  });

  test(`${protocol}: each call of a tool is another one, whatever the service names it`, async () => {
    // Both calls carry the ID `call_0`, as if the service counted from zero in every answer.
    const look: Script = { steps: [{ call: "look_2", with: {}, id: "call_0" }] };
    provider.play(look, look, { steps: [{ say: "好了" }] });
    const { reply } = await hear(await ask(protocol));
    // Each call leaves two activities, so positions 0 and 2 belong to the first and the second
    // call. The gap in the pattern skips position 1.
    const [first, , second] = reply.toolActivities!.map(({ toolCallId }) => toolCallId);
    expect(reply.toolActivities).toMatchObject([first, first, second, second].map((toolCallId) => ({ toolCallId })));
    expect(second).not.toBe(first);
    // This protocol matches a result to its call by name, so the name must go back unchanged. The
    // five entries are the question, then call and result twice.
    if (protocol === "google") {
      const answer = { functionResponse: { name: "look_2" } };
      expect(provider.requests.at(-1)!.body).toMatchObject({ contents: [{}, {}, { parts: [answer] }, {}, {}] });
    }
  });

  test(`${protocol}: a stop keeps what has arrived`, async () => {
    provider.play({ steps: [{ say: "阳光" }, "silence"] });
    const request = await ask(protocol);
    // `silence` leaves the stream open. Waiting for the first piece makes sure that there is
    // something to keep.
    await expect.poll(() => chat.page.received("chat:stream:chunk").length).toBeGreaterThan(0);
    // A stop that names another run must change nothing. The refused question on the next line
    // shows that the reply is still being written.
    await chat.page.call("chat:stop-generation", request.conversationId, "another run");
    await expect(ask(protocol, { conversationId: request.conversationId })).rejects.toThrow("正在回复");
    await chat.page.call("chat:stop-generation", request.conversationId, request.runId);
    expect((await hear(request)).reply).toMatchObject({ content: "阳光", stopped: true });
    // Stopping also drops the connection, so the provider does not go on writing for nobody.
    await expect.poll(() => provider.requests.at(-1)?.isAbandoned).toBe(true);
  });
}

test("a provider that cannot answer just now is asked again, until the page has heard something", async () => {
  const busy: Script = { refusal: { status: 503, message: "overloaded" } };
  const busyInside: Script = { steps: [{ fail: "Overloaded" }] };
  // The first refusal is an HTTP status, the second an error inside a stream that had begun.
  // Neither gave the page any text, so both are followed by another attempt, which makes three
  // requests.
  provider.play(busy, busyInside, { steps: [{ say: "蓝光散射" }] });
  expect((await hear(await ask("anthropic-compatible"))).text).toBe("蓝光散射");
  expect(provider.requests).toHaveLength(3);

  // This address answers with a web page instead of a model's reply. The error quotes the page's
  // title to show what was reached.
  chat.addChannel({ id: "web", provider: "custom", baseUrl: `${provider.url}/html/v1`, models: [MODEL] });
  expect((await hear(await ask("web"))).error?.error).toMatch(/返回的是网页「欢迎使用网关」/);
});

test("a service that names the time is asked again then, and the page can say how long that is", async () => {
  const busy = (rest: string): Script => ({
    refusal: { status: 429, message: "慢点", headers: { "retry-after": rest } },
  });
  // The header counts seconds: 1.2 becomes a rest of 1200 ms and then a second attempt. 7200 is
  // two hours, which is not waited for but told to the page as an error. That makes two requests
  // for the first question and one for the second.
  provider.play(busy("1.2"), { steps: [{ say: "蓝光散射" }] }, busy("7200"));
  const request = await ask("openai");
  expect((await hear(request)).text).toBe("蓝光散射");
  expect(chat.page.received("chat:stream:rest")).toMatchObject([[{ runId: request.runId, ms: 1200 }]]);
  expect((await hear(await ask("openai"))).error?.error).toMatch(/约 2 小时后再试/);
  expect(provider.requests).toHaveLength(3);
});

// The same refusal in two forms, as an HTTP error and as a stream that a filter ends. Both must
// lead to `content_refused`.
test.each<Script>([{ refusal: { status: 400, message: "Content Exists Risk" } }, { steps: [{ end: "filter" }] }])(
  "a question that was refused for its content spoils no later one for that model: %j",
  async (refused) => {
    chat.addChannel({ id: "other", provider: "openai", baseUrl: `${provider.url}/v1`, models: ["riziro-large"] });
    provider.play(refused);
    const { conversationId, ...first } = await ask("openai", { userMessage: "危险的问题" });
    expect((await hear({ conversationId, ...first })).reply.errorCode).toBe("content_refused");
    const sent = () => JSON.stringify(provider.requests.at(-1)!.body);
    const { branch } = await hear(await ask("openai", { conversationId, userMessage: "天为什么蓝" }));
    // The refused question is left out of what this model is sent but stays in the branch: two
    // questions and two replies make the four messages.
    expect(sent()).not.toContain("危险的问题");
    expect(branch).toHaveLength(4);
    await hear(await ask("other", { conversationId, modelId: "riziro-large" }));
    // The other model has refused nothing, so it gets the whole history, including that question.
    expect(sent()).toContain("危险的问题");
  },
);

test("what another model has answered instead of the one that refused is kept from that one", async () => {
  chat.addChannel({ id: "other", provider: "openai", baseUrl: `${provider.url}/v1`, models: ["riziro-large"] });
  const refusal = { refusal: { status: 400, message: "Content Exists Risk" } };
  provider.play(refusal, { steps: [{ say: "危险的回答" }] }, { steps: [{ say: "好" }] });
  const { branch, reply } = await hear(await ask("openai", { userMessage: "危险的问题" }));
  const question = { conversationId: (await chat.page.call("chat:list-conversations"))[0]!.id };
  // Naming the stored question sends it again instead of adding a second one. The other model's
  // answer then stands in a branch beside the refusal.
  const again = { ...question, userMessage: "危险的问题", pendingUserMessageId: branch[0]!.id };
  expect(reply.errorCode).toBe("content_refused");
  await hear(await ask("other", { ...again, modelId: "riziro-large" }));
  const sent = () => JSON.stringify(provider.requests.at(-1)!.body);
  await hear(await ask("openai", { ...question, userMessage: "天为什么蓝" }));
  // Neither the question nor the answer to it may reach the model that refused. The answer speaks
  // of the same matter and could bring about the next refusal.
  expect(sent()).not.toMatch(/危险/);

  // Asked in other words the question is another one. The second refusal tells what it is about.
  provider.play(refusal, { steps: [{ say: "危险的回答" }] }, refusal, { steps: [{ say: "好" }] });
  await hear(await ask("openai", { ...question, userMessage: "危险的问题" }));
  await hear(await ask("other", { ...question, userMessage: "换句话说", modelId: "riziro-large" }));
  // This question is harmless in itself, but the rephrased one and its answer go along with it,
  // and the script refuses again.
  expect((await hear(await ask("openai", { ...question, userMessage: "然后呢" }))).reply.errorCode).toBeDefined();
  await hear(await ask("openai", { ...question, userMessage: "海为什么蓝" }));
  // After the second refusal the whole stretch since the first is left out. What came before it,
  // `天为什么蓝`, is still sent, ahead of the new question.
  expect(sent()).toMatch(/天为什么蓝.*海为什么蓝/);
  expect(sent()).not.toMatch(/危险|换句话说|然后呢/);
});

test("thoughts before and after a call are parted from what is said, and the call keeps its place there", async () => {
  provider.play(
    { steps: [{ say: "想一想\n</think>\n\n先查" }, { call: "look", with: {} }] },
    { steps: [{ say: "再想想\n</think>\n\n好了" }] },
  );
  const { reply } = await hear(await ask("openai"));
  expect(reply).toMatchObject({ content: "先查\n\n好了", reasoning: "想一想\n\n再想想" });
  // The offset counts in the stored content, where the thoughts have been taken out. `先查` has two
  // characters, so the call stands at 2 and not behind the longer text that was streamed.
  expect(reply.toolActivities).toMatchObject([{ type: "start", textOffset: "先查".length }, { type: "result" }]);
});

test("a reply without a word says so", async () => {
  // Thoughts alone do not count as an answer.
  provider.play({ steps: [{ think: "想一想……" }] });
  expect((await hear(await ask("openai"))).reply).toMatchObject({ error: expect.stringContaining("没有写出任何内容") });
});

test("a reply that the disk refuses is never called complete", async () => {
  provider.play({ steps: [{ say: "阳光" }, "silence"] });
  const request = await ask("openai");
  // Put in place after `ask` has stored the question, so the first thing to meet the full disk is
  // the reply, which the stop tries to store. The question asked at the end then fails in the same
  // way while it is being stored.
  vi.spyOn(chat.conversations, "appendBranchTail").mockImplementation(() => {
    throw Object.assign(new Error("no space left on device"), { code: "ENOSPC" });
  });
  await chat.page.call("chat:stop-generation", request.conversationId);
  expect((await hear(request)).error?.error).toBe("回复没能保存：磁盘空间不足");
  await expect(ask("openai")).rejects.toThrow("消息没能保存：磁盘空间不足");
});

test("what can go nowhere is refused before anything is stored", async () => {
  const { id } = await chat.page.call("chat:create-conversation");
  const question = { conversationId: id };
  await expect(ask("gone", question)).rejects.toThrow("渠道已不存在");
  await expect(ask("openai", { ...question, modelId: "other" })).rejects.toThrow("没有启用模型 other");
  await expect(ask("openai", { ...question, userMessage: " " })).rejects.toThrow("消息不能为空");
  chat.addChannel({ id: "codex", provider: "openai-codex", baseUrl: "", models: [MODEL] });
  await expect(ask("codex", question)).rejects.toThrow("不支持的供应商: openai-codex");
  // Each refusal came before the question was written, so no unanswered question is left in the
  // branch.
  expect(chat.conversations.getConversationMessages(id)).toEqual([]);
});

test("the model is given the branch, its documents and pictures, and as many turns as wanted", async () => {
  const { id: conversationId } = await chat.page.call("chat:create-conversation");
  const attach = (filename: string, mediaType: string, bytes: string) =>
    chat.attachments.save(conversationId, filename, mediaType, Buffer.from(bytes));
  // The text may be empty because there are attachments. The picture is declared as PNG but begins
  // with the signature of a GIF.
  const first = await ask("openai", {
    conversationId,
    userMessage: "",
    attachments: [
      await attach('a">.txt', "text/plain", "正文"),
      await attach("empty.txt", "text/plain", " "),
      await attach("a.png", "image/png", "GIF89a"),
    ],
  });
  const { branch } = await hear(first);
  await hear(await ask("openai", { conversationId, userMessage: "二", systemMessage: "说中文" }));
  const sent = () => (provider.requests.at(-1)!.body as { messages: { role: string; content: unknown }[] }).messages;
  // Quote and angle bracket in the file name are escaped so that they cannot end the attribute or
  // the tag. A document with nothing but a space gets a note instead of an empty body.
  const documents = '\n<file name="a&#34;&#62;.txt">\n正文\n</file>\n<file name="empty.txt">\n[文件内容为空]\n</file>';
  // The picture goes out as `image/gif`: the bytes decide, not the declared type.
  expect(sent()).toMatchObject([
    { role: "system", content: "说中文" },
    { role: "user", content: [{ text: documents }, { image_url: { url: "data:image/gif;base64,R0lGODlh" } }] },
    { role: "assistant" },
    { role: "user", content: "二" },
  ]);
  // Gives the first letter of each role that was sent, so `uau` means question, answer, question.
  // Each call also adds one turn to the conversation, which the later expectations count on.
  const rolesWith = async (limits: Partial<ChatSendRequest>) => {
    await hear(await ask("openai", { conversationId, userMessage: "三", ...limits }));
    return sent()
      .map(({ role }) => role[0])
      .join("");
  };
  // The length counts earlier turns: 0 sends the new question alone, and 2 sends two questions
  // with their answers before it.
  expect(await rolesWith({ contextLength: 0 })).toBe("u");
  expect(await rolesWith({ contextLength: 2 })).toBe("uauau");
  // A divider that matches no message in the branch is ignored, so the length of 1 alone decides.
  expect(await rolesWith({ contextDividers: ["gone"], contextLength: 1 })).toBe("uau");
  // -1 sets no limit, so only the divider after the first answer counts. Of five earlier turns the
  // first is cut off, and four pairs and the new question remain.
  expect(await rolesWith({ contextDividers: [branch[1]!.id, "on another branch"], contextLength: -1 })).toBe(
    "uauauauau",
  );
});

test("who asks in the welcome conversation is advised by a model that has the tutorial", async () => {
  const { id: conversationId } = (await chat.page.call("chat:create-welcome-conversation"))!;
  await hear(await ask("openai", { conversationId, userMessage: "我做行政" }));
  const tutorial = await chat.page.call("chat:get-tutorial-content");
  // The conversation begins with a greeting from the assistant, so a message from the user is put
  // before it. The tutorial is the greeting's attachment and is sent as part of its text.
  expect(provider.requests.at(-1)!.body).toMatchObject({
    messages: [
      { role: "user" }, // some services answer nobody else
      { role: "assistant", content: expect.stringContaining(tutorial) },
      { content: "我做行政" },
    ],
  });
});

test("a question is sent again or anew: every reply stays, in a branch of its own", async () => {
  const first = await ask("openai");
  const { branch } = await hear(first);
  const { conversationId } = first;
  // The question is kept and gets a second reply. The active branch now leads to the new one, and
  // the first stays in the store.
  const again = await hear(await ask("openai", { conversationId, pendingUserMessageId: branch[0]!.id }));
  expect(again.branch.map(({ id }) => id)).toEqual([branch[0]!.id, again.reply.id]);

  const edited = await chat.page.call("chat:fork-branch-at", conversationId, branch[0]!.id, {
    role: "user",
    content: "为什么海是蓝的？",
  });
  await hear(await ask("openai", { conversationId, pendingUserMessageId: edited.id }));
  // The request still carries the default `userMessage`, yet the model gets the text of the stored
  // message that was named.
  expect(provider.requests.at(-1)!.body).toMatchObject({ messages: [{ content: "为什么海是蓝的？" }] });
  // Two questions and three replies.
  expect(chat.conversations.getConversationMessages(conversationId)).toHaveLength(5);
  // Since the fork the first question is no longer on the active branch, so it cannot be answered
  // there.
  await expect(ask("openai", { conversationId, pendingUserMessageId: branch[0]!.id })).rejects.toThrow("当前分支");
});

test("each question tells its own time, in the same words for good; asked again, the present one", async () => {
  // Only the date is faked. Timers keep running, as the polling in `hear` needs them. Months count
  // from 0, so 1 is February.
  vi.useFakeTimers({ toFake: ["Date"], now: new Date(2026, 1, 28, 23, 59) });
  const sent = () => (provider.requests.at(-1)!.body as { messages: { content: string }[] }).messages;
  const first = await ask("openai", { tellsTime: true });
  const { conversationId } = first;
  const { branch } = await hear(first);
  const [system, question] = sent();
  expect(system!.content).toContain("<asked-at>");
  // The offset is matched by its form alone, so the test passes in whatever time zone it runs.
  expect(question!.content).toMatch(
    /^<asked-at>2026年2月28日 星期六 23:59（UTC[+-]\d\d:\d\d）<\/asked-at>\n为什么天是蓝的？$/,
  );
  // The time is added for the model; the stored question stays as the person wrote it.
  expect(branch[0]!.content).toBe("为什么天是蓝的？");

  vi.setSystemTime(new Date(2026, 2, 1, 0, 5));
  await hear(await ask("openai", { conversationId, userMessage: "二", tellsTime: true }));
  // The clock is past midnight, yet the first two messages are the same word for word. The time of
  // a question must come from the question, not from the moment of sending.
  expect(sent().slice(0, 2)).toEqual([system, question]);
  expect(sent().at(-1)!.content).toContain("2026年3月1日 星期日 00:05");

  vi.setSystemTime(new Date(2026, 2, 1, 9, 0));
  // Asking again gives the old question a new time. The last comparison, a day later, shows that
  // this new time has become the lasting one.
  await hear(await ask("openai", { conversationId, pendingUserMessageId: branch[0]!.id, tellsTime: true }));
  const again = sent();
  expect(again.at(-1)!.content).toContain("3月1日 星期日 09:00");
  vi.setSystemTime(new Date(2026, 2, 2, 9, 0));
  await hear(await ask("openai", { conversationId, userMessage: "三", tellsTime: true }));
  expect(sent().slice(0, 2)).toEqual(again);
  vi.useRealTimers();
});

test("quitting stores what has arrived, and a conversation takes its reply along", async () => {
  provider.play({ steps: [{ say: "阳光" }, "silence"] }, { steps: [{ say: "海水" }, "silence"] });
  const kept = await ask("openai");
  const deleted = await ask("google");
  // Two replies are being written, so more than one piece is awaited before either is ended.
  await expect.poll(() => chat.page.received("chat:stream:chunk").length).toBeGreaterThan(1);
  await chat.page.call("chat:delete-conversation", deleted.conversationId);
  await chat.chat.stopReplies();
  expect(chat.conversations.getConversationBranch(kept.conversationId).at(-1)).toMatchObject({ stopped: true });
  // The reply of the deleted conversation had text too, but quitting must not bring that
  // conversation back by storing it.
  expect(chat.conversations.getConversationMessages(deleted.conversationId)).toEqual([]);
});

test("a conversation is named after what it is about, until a person names it", async () => {
  provider.play({ refusal: { status: 401, message: "密钥无效" } });
  const first = await ask("openai", { userMessage: "为什么天是蓝的？\n请简单说" });
  const { conversationId: id, channelId, modelId } = first;
  expect((await hear(first)).error).toBeDefined();
  // The title comes from the question itself, so it is there even though the provider refused the
  // key. The line break has become a space.
  expect(chat.conversations.getConversationMeta(id)).toMatchObject({ title: "为什么天是蓝的？ 请简单说" });
  await hear(await ask("openai", { conversationId: id, userMessage: "谢谢" }));
  const follow = () => chat.page.call("chat:auto-title", { conversationId: id, channelId, modelId });
  expect(await follow()).toMatchObject({ title: "为什么天是蓝的？ 请简单", titleRefineAttempts: 1 });
  await chat.page.call("chat:update-title", id, "天空");
  // A person has named the conversation, so automatic naming gives `null` and changes nothing.
  expect(await follow()).toBeNull();
  await chat.page.call("chat:update-conversation-model", id, "", "");
  await expect(chat.page.call("chat:regenerate-title", id)).rejects.toThrow("没有可用渠道或模型");
  // Asked for explicitly, a new title is made despite the person's earlier decision, and the mark
  // of that decision stays.
  const renamed = await chat.page.call("chat:regenerate-title", id, "google", modelId);
  expect(renamed).toMatchObject({ title: "为什么天是蓝的？ 请简单", titleLockedAt: expect.any(Number) });

  const cleared = chat.conversations.getConversationBranch(id).at(-1)!;
  // The divider stands after the last message, so nothing is left from which a title could be
  // made.
  await chat.page.call("chat:update-context-dividers", id, [cleared.id]);
  await expect(chat.page.call("chat:regenerate-title", id, "google", modelId)).rejects.toThrow("上下文已清除");
  await hear(
    await ask("openai", { conversationId: id, userMessage: "海水为什么是咸的？", contextDividers: [cleared.id] }),
  );
  await chat.page.call("chat:regenerate-title", id, "google", modelId);
  // The lookahead is tried at each character before `海水`, so the match fails if the cleared
  // question stands anywhere ahead of it.
  expect(JSON.stringify(provider.requests.at(-1)!.body)).toMatch(/^((?!天是蓝的).)*海水/);
});

test("a key that a provider repeats in a refusal is in no log", async () => {
  // A 503 is followed by another attempt, which succeeds. The refusal then shows in the log, not
  // in the reply.
  provider.play({ refusal: { status: 503, message: `no quota for ${TEST_KEY}` } }, { steps: [{ say: "好" }] });
  await hear(await ask("openai"));
  const logged = JSON.stringify(vi.mocked(console.warn).mock.calls);
  // Shows that the refusal was logged at all; without this the next check would also pass on an
  // empty log.
  expect(logged).toContain("no quota for");
  expect(logged).not.toContain(TEST_KEY);
});
