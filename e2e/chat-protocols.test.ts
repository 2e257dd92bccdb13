/*
 * Plays one table of model scripts to four channels and checks that page, stored messages and
 * provider see the same thing in each. The test opens a conversation per channel and runs the
 * whole table in it, so every check looks at the newest reply or message. A round goes in a fixed
 * order: prepare the channel, queue the scripts, send, act while the reply runs, then compare the
 * page, the store and what follows. A case that changes its channel has to put it back itself.
 */
import { expect, onTestFinished } from "vitest";
import type { Script } from "../tools/model-provider";
import { startSearchService } from "../tools/search-service";
import { isRead } from "./frame/agent";
import { CHAT_KEY, lastAsked, messagesOf, replyHasEnded, send, storedMessages, type Chat } from "./frame/chat";
import { test } from "./frame/test";

/** A provider of each protocol, and the name that the protocol has in the provider's record. */
const protocols = [
  ["anthropic-compatible", "anthropic"],
  ["custom", "openai-chat"],
  ["openai-responses", "openai-responses"],
  ["google", "google"],
] as const;

/**
 * `shown` is looked for piece by piece in the newest reply, and `stored` is a partial match, so
 * fields that it leaves out are not checked.
 */
interface Case {
  question: string;
  scripts: readonly Script[];
  before?(chat: Chat, channelId: string): Promise<unknown>;
  /** What the user does while the reply is written. */
  meanwhile?(chat: Chat): Promise<void>;
  shown: readonly string[];
  stored: object;
  afterwards?(chat: Chat, channelId: string): Promise<void>;
}

/**
 * A locator is looked up anew at each use, so after a retry this means the new reply and not the
 * failed one.
 */
const replyOf = ({ page }: Chat) => messagesOf(page, "assistant").last();
const setKey = ({ page }: Chat, id: string, apiKey: string) =>
  page.evaluate(([id, apiKey]) => window.desktopAPI.updateChannel(id, { apiKey }), [id, apiKey] as const);

/**
 * The script is queued before the click, because the click is what makes the request.
 */
async function retry(chat: Chat): Promise<void> {
  chat.provider.play({ steps: [{ say: "这次好了" }] });
  const again = replyOf(chat).getByRole("button", { name: "重试" });
  await again.waitFor();
  await isRead(chat.page);
  await again.click();
  await replyOf(chat).getByText("这次好了").waitFor();
  await replyHasEnded(chat.page);
  // A retry adds a message and keeps the failed one. Both hang on the same question, hence the
  // equal `parentId`.
  const [failed, second] = storedMessages(chat.riziro).slice(-2);
  expect(second).toMatchObject({ content: "这次好了", parentId: failed!.parentId });
  expect(second!.error).toBeUndefined();
}

const cases: readonly Case[] = [
  {
    question: "想一想，再查一查",
    scripts: [
      {
        seed: 7,
        steps: [{ think: "得查资料。" }, { say: "我先查。" }, { call: "web_search", with: { query: "种菜" } }],
      },
      { seed: 8, steps: [{ say: "盆要深。" }] },
    ],
    shown: ["搜索网页：种菜", "思考过程", "我先查。", "盆要深。"],
    stored: {
      reasoning: "得查资料。",
      content: "我先查。\n\n盆要深。",
      toolActivities: [{ type: "start" }, { type: "result", isError: false, input: { query: "种菜" } }],
    },
    // The phrase is in neither question nor script, so finding it in the last request shows that
    // the search result went back to the model.
    afterwards: async ({ provider }) => expect(lastAsked(provider)).toContain("浇水见干见湿"),
  },
  {
    question: "写一篇长文",
    scripts: [{ steps: [{ say: "上半篇" }, { end: "length" }] }],
    shown: ["上半篇", "回复还没写完"],
    stored: { content: "上半篇" },
    async afterwards(chat) {
      chat.provider.play({ steps: [{ say: "下半篇" }] });
      await replyOf(chat).getByRole("button", { name: "接着写" }).click();
      await replyOf(chat).getByText("下半篇").waitFor();
      await replyHasEnded(chat.page);
      // The half that was written has to stand before the request to go on. The body is JSON on
      // one line, so `.*` can span its messages.
      expect(lastAsked(chat.provider)).toMatch(/上半篇.*接着写/);
    },
  },
  {
    question: "写到一半停下",
    scripts: [{ steps: [{ say: "刚写了开头" }, "silence"] }],
    async meanwhile(chat) {
      await replyOf(chat).getByText("刚写了开头").waitFor();
      await chat.page.getByRole("button", { name: /^停止/ }).click();
      // Requests abandoned under earlier protocols are still in the record. Comparing with the
      // last body asked makes sure that it is this one that was cut off.
      await expect
        .poll(() => chat.provider.requests.findLast(({ isAbandoned }) => isAbandoned)?.body)
        .toSatisfy((body) => JSON.stringify(body) === lastAsked(chat.provider));
    },
    shown: ["刚写了开头", "（已中止）"],
    stored: { content: "刚写了开头", stopped: true },
  },
  {
    question: "一开始就出错",
    scripts: [{ refusal: { status: 400, message: "The prompt was refused" } }],
    shown: ["The prompt was refused"],
    stored: { content: "", error: expect.stringContaining("(400)") },
    afterwards: retry,
  },
  {
    question: "写了一些才出错",
    scripts: [{ steps: [{ say: "前半句" }, { fail: "The model broke down" }] }],
    shown: ["前半句", "The model broke down"],
    stored: { content: "前半句", error: expect.stringContaining("The model broke down") },
    afterwards: retry,
  },
  {
    question: "密钥被吊销",
    scripts: [],
    // With no script queued, the refusal comes from the key alone.
    before: (chat, id) => setKey(chat, id, "sk-revoked-yesterday"),
    shown: ["认证失败", "打开渠道设置"],
    stored: { content: "", error: expect.not.stringContaining("sk-revoked-yesterday") },
    async afterwards(chat, id) {
      // The good key has to be back before the retry, which would be refused again otherwise.
      await setKey(chat, id, CHAT_KEY);
      await retry(chat);
    },
  },
];

test("the same scripts look the same in all four protocols", async ({ startChat }) => {
  const search = await startSearchService({ key: "tvly-test" });
  onTestFinished(search.close);
  const tools = {
    toolStates: { "web-search": { enabled: true } },
    toolCredentials: { "web-search": { apiKey: "tvly-test", baseUrl: search.url } },
  };
  // Each conversation is titled with its channel's id, by which the loop finds its tab.
  const chat = await startChat({
    providers: protocols.map(([id]) => id),
    conversations: protocols.map(([title]) => ({ title })),
    files: { ".riziro/chat-tools.json": JSON.stringify(tools) },
  });
  const { page, provider, riziro } = chat;
  await page.getByRole("button", { name: "开启思考模式" }).click();

  // The option for Riziro Large appears once for each channel, so `place` picks the right one as
  // long as the list keeps the order of `protocols`.
  for (const [place, [channelId, wire]] of protocols.entries()) {
    await page
      .getByRole("tab")
      .filter({ has: page.getByText(channelId, { exact: true }) })
      .click();
    await page.getByRole("button", { name: /^模型：/ }).click();
    await page
      .getByRole("option", { name: /Riziro Large/ })
      .nth(place)
      .click();
    await page.getByRole("dialog", { name: "选择模型" }).waitFor({ state: "detached" });

    for (const { question, scripts, before, meanwhile, shown, stored, afterwards } of cases) {
      const where = `${wire}: ${question}`;
      await before?.(chat, channelId);
      provider.play(...scripts);
      await send(page, question);
      await messagesOf(page, "user").getByText(question).waitFor();
      await meanwhile?.(chat);
      await replyHasEnded(page);
      for (const text of shown)
        await expect.poll(() => replyOf(chat).textContent(), { message: where }).toContain(text);
      expect(storedMessages(riziro).at(-1), where).toMatchObject(stored);
      await afterwards?.(chat, channelId);
    }
    // Proves that the cases ran over the intended protocol, since a wrongly chosen channel could
    // give the same page.
    expect(provider.requests.at(-1)?.wire).toBe(wire);
  }
  // One case calls the search, once in each protocol: four in all.
  expect(search.requests).toHaveLength(protocols.length);
  expect(riziro.log()).not.toMatch(new RegExp(`sk-revoked-yesterday|${CHAT_KEY}`));
});
