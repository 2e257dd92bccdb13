/** What waits for a person, when several places answer it and the network is slow. */
import { randomUUID } from "node:crypto";
import type { ToolInput } from "@riziro/agent-core/contract";
import { expect, onTestFinished, test } from "vitest";
import { startTestApprovals } from "../../../../agents/approvals/test-approvals";
import type { HeardMessage } from "../../platform";
import type { MessengersPorts } from "../../ports";
import { PlatformRefusal } from "../../speaking";
import { createChatRequests } from ".";

/**
 * Runs the chat requests against test approvals and an imitated chat, with a fresh pair for each
 * test. A test raises a request through `call`, lets it be shown, writes as the person would, and
 * then compares the decision and the whole transcript in `said`. It may replace `deliver` and
 * `tellAgent` midway to hold back or refuse a step, because both are looked up at the moment of
 * use.
 */
function startChat() {
  const { approvals, run } = startTestApprovals();
  const said: string[] = [];
  const chat = {
    said,
    approvals,
    call: run("auto").call,
    isStopping: false,
    /** What is said now waits for this. */
    deliver: async (_text: string): Promise<void> => {},
    tellAgent: async (): Promise<boolean> => true,
    // No `sentAt` is given, so a message counts as written when `answer` runs. `requests` is
    // declared below, which works because nothing writes before `startChat` has returned.
    write: (text: string, files: object[] = []) =>
      requests.answer({ id: randomUUID(), chatId: "chat", text, files } as unknown as HeardMessage),
  };
  const requests = createChatRequests({
    ports: {
      approvals,
      person: { answer: approvals.answer },
      runs: { ownerOf: () => ({ isStopping: chat.isStopping }) },
      isLookedAt: () => false,
      platformTime: Date.now,
    } as unknown as MessengersPorts,
    seenIn: () => ({ chatId: "chat", title: "整理", isInGroup: false }),
    async say(_, text) {
      // Recorded before delivery, so `said` also holds texts that are still under way or get
      // refused.
      said.push(text);
      await chat.deliver(text);
    },
    tellAgent: () => chat.tellAgent(),
    log() {},
  });
  onTestFinished(requests.close);
  return chat;
}

/**
 * One timer turn lets the waiting promise callbacks run, among them the one that sets `shownAt`.
 * Without it, an answer would count as too early.
 */
const shown = () => new Promise((resolve) => setTimeout(resolve));

test("what the screen answers while a chat still does is over, and is not asked again", async () => {
  const chat = startChat();
  const { ids, decision } = await chat.call("Bash", { command: "gzip a" });
  await shown();
  const heard = Promise.withResolvers<boolean>();
  chat.tellAgent = () => heard.promise;
  // Not awaited: the words are more than a yes or no, so the answer hangs on `tellAgent` with the
  // request marked as in hand. The approval below settles it meanwhile, and the chat gets no
  // notice that it is over because the agent has read the words.
  const writing = chat.write("先备份再压缩");
  chat.approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: false });
  heard.resolve(true);
  expect([await writing, (await decision).behavior]).toEqual([true, "allow"]);
  expect(await chat.write("继续")).toBe(false);
  expect(chat.said).toEqual([expect.stringContaining("gzip a")]);
});

test("a word that comes before its request can be read allows nothing", async () => {
  const chat = startChat();
  const network = Promise.withResolvers<void>();
  chat.deliver = () => network.promise;
  const { decision } = await chat.call("Bash", { command: "gzip a" });
  expect(await chat.write("好的")).toBe(true);
  // Not an answer by itself, so it goes to the agent without a warning, unlike the yes before it.
  expect(await chat.write("顺便看看日志")).toBe(false);
  expect(chat.approvals.pendingRequests()).toHaveLength(1);
  network.resolve();
  await shown();
  // A picture alone cannot answer: the chat is reminded to use words, and false lets the picture
  // go on to the agent.
  expect(await chat.write("", [{ kind: "image" }])).toBe(false);
  await chat.write("好的");
  expect((await decision).behavior).toBe("allow");
  expect(chat.said).toEqual([
    expect.stringContaining("gzip a"),
    expect.stringContaining("没有算作回答"),
    expect.stringContaining("请用文字回答"),
    expect.stringContaining("已允许"),
  ]);
});

test("who asks back has neither allowed nor refused, and answers next", async () => {
  const chat = startChat();
  const { decision } = await chat.call("Bash", { command: "gzip a" });
  await shown();
  for (const text of ["嗯？", "等一下"]) expect(await chat.write(text)).toBe(true);
  expect(chat.approvals.pendingRequests()).toHaveLength(1);
  await chat.write("嗯，可以");
  expect((await decision).behavior).toBe("allow");
  // Each text is cut down to the part that tells it apart. The request is shown once, so the last
  // `gzip a` comes from the outcome.
  expect(chat.said.map((text) => /gzip a|还不算回答/.exec(text)?.[0])).toEqual([
    "gzip a",
    "还不算回答",
    "还不算回答",
    "gzip a",
  ]);
});

test("where the platform refuses the words of a request, its person still hears that one waits", async () => {
  const chat = startChat();
  chat.deliver = async (text) => {
    // Only the request carries this word, so the notice that follows is delivered. The chat then
    // drops the request while the approvals still hold it, which is why the later yes is no
    // answer.
    if (text.includes("gzip")) throw new PlatformRefusal("内容不合规");
  };
  await chat.call("Bash", { command: "gzip a" });
  await shown();
  expect(chat.said.at(-1)).toMatch(/请到电脑或手机上/);
  expect(await chat.write("好的")).toBe(false);
  expect(chat.approvals.pendingRequests()).toHaveLength(1);
});

// Each row pins what a reader could be misled by: a direction mark appears as its code, and the
// second line of `body` is indented so that its `to:` cannot pass for a field. The last time is
// noon UTC on the first day of 1970, which keeps that date in zones from UTC-12 to just short of
// UTC+12.
test.each<[name: string, input: ToolInput, ...shown: string[]]>([
  ["Bash", { command: "python3 send.py *客户*" }, "执行命令: python3 send.py *客户*\n"],
  ["Bash", { command: "npm test '<!--' ; bash a ; : '-->'" }, "npm test '<!--' ; bash a ; : '-->'\n"],
  ["Bash", { command: "make a\nmake \u202eb" }, "\nmake a\nmake \\u{202e}b\n"],
  ["mcp__mail__send", { to: "a@b.cn", body: "你好\nto: c@d.cn" }, "\nto: a@b.cn\nbody: 你好\n  to: c@d.cn\n"],
  ["Write", { file_path: "~/a.md", content: "一" }, "\ncontent: 一\n"],
  [
    "mcp__planning__create_calendar_event",
    { title: "评审", startAt: "2099-01-05 14:00" },
    "\n标题: 评审\n开始: 2099-01-05 14:00\n",
  ],
  [
    "mcp__automation__create_automation",
    { prompt: "写周报", nextRunAt: 43_200_000 },
    "\nprompt: 写周报\nnextRunAt: 1970/1/1",
  ],
])("a chat shows exactly what %s would do with %j", async (name, input, shown) => {
  const chat = startChat();
  await chat.call(name, input);
  expect(chat.said).toEqual([expect.stringContaining(shown)]);
});

// The body alone has exactly the 20,000 characters allowed, so the words around it push the text
// over the limit.
test.each([
  ["a key", "key = sk-a8f3k2m9x7q4w1z6"],
  ["more than anybody reads", "字".repeat(20_000)],
])("what holds %s is decided elsewhere", async (_, body) => {
  const chat = startChat();
  await chat.call("mcp__mail__send", { body });
  await shown();
  // The request itself is missing from `said` because it is turned down before `say` is called.
  expect(chat.said).toEqual([expect.stringMatching(/请到电脑或手机上/)]);
});

test("a stop at the computer asks nothing more, and no word from the chat begins again what it has ended", async () => {
  const chat = startChat();
  await chat.call("Bash", { command: "gzip a" });
  await chat.call("Bash", { command: "gzip b" });
  await shown();
  chat.approvals.forgetSession("one");
  // Longer than the 100 ms after which the chat looks again, so `gzip b` would have been asked by
  // now if it were still open.
  await new Promise((resolve) => setTimeout(resolve, 200));
  // The stopped request was kept as missed, so a bare yes soon after is held back from the agent
  // and answered with the notice.
  expect(await chat.write("允许")).toBe(true);
  expect(chat.said).toEqual([expect.stringContaining("gzip a"), expect.stringContaining("已经停止")]);
});
