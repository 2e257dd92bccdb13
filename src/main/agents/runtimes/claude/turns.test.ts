/*
 * Plays whole conversations through the adapter and checks them from three sides: what the host
 * was asked, what the model got back, and how the turn ended. A test queues the model's replies
 * with `provider.play` before it calls `turn`, then compares the collected messages with the
 * requests that the provider saw. `lastSent` and `lastQuestion` read the latest request, so they
 * have to be checked before a further turn replaces it. A session goes on where a test passes the
 * `resume` of an earlier turn, and begins anew otherwise. Files in the work folder serve as
 * signals between a running command and the test.
 */
import { existsSync, globSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import type { AgentTool } from "@riziro/agent-core/contract";
import { callableName } from "@riziro/agent-core/foreign-tools";
import { watchLimits } from "@riziro/agent-core/run-limits";
import type { SDKSystemMessage, SDKTokenUsage } from "@riziro/shared/agent-messages";
import iconv from "iconv-lite";
import { expect, onTestFinished, test, vi } from "vitest";
import * as z from "zod";
import type { Script } from "../../../../../tools/model-provider";
import { SESSION, startClaude } from "./test-claude";
import { refuseInventedSearch } from "./tools";

const says = (say: string): Script => ({ steps: [{ say }] });
/**
 * One call makes one reply, so the calls of a script written this way come one request after
 * another. Calls meant to stand in the same reply are listed as steps of one script instead.
 */
const calls = (call: string, input: object): Script => ({ steps: [{ call, with: input }] });
const queued = (content: string) => ({ type: "user", message: { content }, uuid: "u", priority: "next" }) as const;

test("the host decides every call, a reply grows under its final uuid, and the next turn remembers", async () => {
  const { cwd, provider, turn, lastSent, lastQuestion } = await startClaude();
  const file_path = join(cwd, "sum.js");
  writeFileSync(file_path, "console.log(1 - 2)");
  const run = vi.fn<AgentTool["run"]>(async () => ({ content: [{ type: "text", text: "晴" }] }));
  provider.play(
    {
      steps: [
        { think: "先读文件" },
        { say: "我先看看这个文件里写了什么。" },
        { waitMs: 100 },
        { call: "Read", with: { file_path } },
      ],
    },
    calls("Edit", { file_path, old_string: "-", new_string: "+" }),
    calls("Bash", { command: "cd .. && ls" }),
    calls("Bash", { command: "cat sum.js" }),
    calls("Write", { file_path: join(cwd, "refused"), content: "" }),
    { steps: [{ call: "mcp__sky__weather", with: { city: "昆明" }, id: "weather" }] },
    says("修好了"),
  );
  const first = await turn({
    tools: [{ server: "sky", name: "weather", description: "天气", input: z.object({ city: z.string() }), run }],
    disallowedTools: ["WebFetch"],
    // Refuses by the host's name of the tool. The denial's message is expected as the result of
    // that call, and the turn has to go on to the weather call after it.
    canUseTool: async (name, updatedInput) =>
      name === "Write" ? { behavior: "deny", message: "不许写" } : { behavior: "allow", updatedInput },
  });

  expect(first.asked.map(([name]) => name)).toEqual(["Read", "Edit", "Bash", "Bash", "Write", "mcp__sky__weather"]);
  // Skips the results of Read, Edit and the first Bash. `1 + 2` comes from `cat sum.js` and shows
  // that the Edit had changed the minus before the command ran.
  expect(lastQuestion().results.slice(3)).toEqual(
    ["1 + 2", "不许写", "晴"].map((text) => expect.stringContaining(text)),
  );
  expect(lastQuestion().toolNames).toEqual(expect.arrayContaining(["Grep", "Glob", "TaskCreate", "AskUserQuestion"]));
  expect(lastQuestion().toolNames).not.toContain("WebFetch");
  expect(existsSync(join(cwd, "refused"))).toBe(false);
  expect(run).toHaveBeenCalledWith({ city: "昆明" }, expect.objectContaining({ toolUseId: "weather" }));
  const partials = first.all.filter((message) => message._partial);
  // Each partial has to bear the uuid of some final reply. The wait of 100 ms in the first script
  // leaves time for a partial before that reply is whole.
  expect(first.replies.map(({ uuid }) => uuid)).toEqual(expect.arrayContaining(partials.map(({ uuid }) => uuid)));
  expect(first.results).toMatchObject([
    { subtype: "success", modelUsage: { "riziro-small": { contextWindow: 200_000 } } },
  ]);

  provider.play(says("记得"));
  await turn({ resume: first.resume, reasoningLevel: "low", promptsFor: () => ({ systemPrompt: "新的提示" }) });
  // The old reply shows that the history came along, and the other two parts that the resumed
  // session took the new prompt and effort of this turn.
  expect(lastSent()).toMatch(/修好了.*新的提示.*"effort":"low"/);

  provider.play(says("<summary>修过加法</summary>"));
  const compaction = await turn({ resume: first.resume, prompt: "/compact" });
  // A compaction has no assistant message of its own. Its progress shows before `init`, and the
  // boundary comes before the result.
  expect(compaction.all.map((message) => ("subtype" in message ? message.subtype : message.type))).toEqual([
    "compacting",
    "init",
    "compact_boundary",
    "success",
  ]);
  // Instructions and tools still fill the window, and the next turn's request is no surprise.
  const boundary = compaction.all.find(
    (message) => message.type === "system" && message.subtype === "compact_boundary",
  );
  provider.play(says("好"));
  const [next] = (await turn({ resume: first.resume, prompt: "继续" })).replies;
  const predicted = (boundary as SDKSystemMessage).compact_metadata!.post_tokens! / next!.message.usage!.input_tokens!;
  // Compares the size told at the boundary with the input that the next request really had. 9,000
  // told against 10,000 used is off by 0.1 and passes, while 13,000 would be off by 0.3 and fail.
  expect(Math.abs(1 - predicted)).toBeLessThan(0.2);
});

test("questions and plans are the host's, and the library never holds a mode of its own", async () => {
  const { cwd, provider, turn, lastSent, lastQuestion } = await startClaude();
  const options = ["甲", "乙"].map((label) => ({ label, description: label }));
  // The plan is offered once under the tool's bare name and once under its full name with the
  // server in it. Both have to arrive at the host as ExitPlanMode.
  provider.play(
    calls("AskUserQuestion", { questions: [{ question: "哪个？", header: "选择", multiSelect: false, options }] }),
    calls("ExitPlanMode", { plan: "初稿" }),
    calls("mcp__plan__ExitPlanMode", { plan: "定稿" }),
    calls("EnterPlanMode", {}),
    // The person has left plan mode again, which the library is never told.
    calls("Write", { file_path: join(cwd, "done"), content: "好" }),
    says("完成"),
  );
  const { asked, blocks } = await turn({
    reasoningLevel: "off",
    // Decides by the plan's text, so the first draft is refused and the second accepted. The
    // person's answer to a question travels back inside `updatedInput`.
    canUseTool: async (name, input) =>
      input["plan"] === "初稿"
        ? { behavior: "deny", message: "再短一些" }
        : {
            behavior: "allow",
            updatedInput: { ...input, ...(name === "AskUserQuestion" && { answers: { "哪个？": "选了乙" } }) },
          },
  });

  const names = ["AskUserQuestion", "ExitPlanMode", "ExitPlanMode", "EnterPlanMode", "Write"];
  expect(asked.map(([name]) => name)).toEqual(names);
  // The calls shown in the replies bear the host's names too, so what is displayed matches what
  // was asked.
  expect(blocks.flatMap((block) => (block.type === "tool_use" ? [block.name] : []))).toEqual(names);
  expect(lastQuestion().results.slice(0, 3)).toEqual(
    ["选了乙", "再短一些", "已退出计划模式"].map((text) => expect.stringContaining(text)),
  );
  expect(readFileSync(join(cwd, "done"), "utf8")).toBe("好");
  expect(lastSent()).toContain('"thinking":{"type":"disabled"}');
  // EnterPlanMode was the last plan call. Had it switched the library's own mode, the library
  // would remind the model of it in this request, and the Write would not have gone through.
  expect(lastSent()).not.toMatch(/plan mode is (still )?active/i);
});

test("a command says how it ended, and of long output where the rest lies", async () => {
  const { provider, turn, lastQuestion } = await startClaude();
  const commands = [
    { command: "echo 坏了 >&2; exit 3" },
    { command: "sleep 600", timeout: 100 },
    { command: "seq 9999" },
  ];
  // All three commands stand in one reply, so their results come back together in the next
  // request, in the order of the calls.
  provider.play({ steps: commands.map((input) => ({ call: "Bash", with: input })) }, says("好"));
  await turn();
  const [failed, late, long] = lastQuestion().results;
  expect(failed).toContain("Exit code 3\n坏了");
  // The timeout is given in milliseconds and told in seconds, 100 as 0.1.
  expect(late).toContain("timed out after 0.1 seconds");
  expect(long).toMatch(/9999\b.*Showing last/s);
  // The path is taken from the notice in the result itself, as a model would do it. The file has
  // to run from 1 to 9999 although the result shows just the end. `[^]` matches line breaks as
  // well, which a dot without the `s` flag does not.
  expect(readFileSync(/Full output: (.+?)\]/.exec(long!)![1]!, "utf8")).toMatch(/^1\n2\n[^]*\n9999\n$/);
});

/** Its agent waits for it. */
const subAgent = {
  description: "看看",
  prompt: "列出文件",
  subagent_type: "general-purpose",
  run_in_background: false,
};

test("a sub-agent's calls are the host's to decide too, and it works nowhere else", async () => {
  const { provider, turn } = await startClaude();
  // The first two replies are the main agent's, the next two its sub-agent's, and the last is the
  // main agent's again.
  provider.play(
    calls("Agent", { description: "另开一处", prompt: "改文件", isolation: "worktree" }),
    calls("Agent", { ...subAgent, model: "haiku" }),
    calls("Bash", { command: "ls" }),
    says("没有文件"),
    says("看完了"),
  );
  const { asked, said } = await turn();
  // The script calls Agent twice, yet the host is asked once: the call for a work tree of its own
  // is turned down before it gets that far.
  expect(asked.map(([name]) => name)).toEqual(["Agent", "Bash"]);
  expect(said.at(-1)).toBe("看完了");
  // The sub-agent was called with another model's name, but its requests have to use the model of
  // the turn.
  expect(new Set(provider.requests.map(({ model }) => model))).toEqual(new Set(["riziro-small"]));
});

test("a sub-agent is stopped alone with its command, and its agent goes on", async () => {
  const { adapter, cwd, provider, turn, lastQuestion } = await startClaude();
  provider.play(
    calls("Agent", subAgent),
    calls("Bash", { command: "while touch alive; do sleep 0.1; done" }),
    says("没有等它"),
  );
  // The id is known from `task_started`, which has to arrive before the sub-agent's first whole
  // reply for the stop below to name its task.
  let taskId = "";
  const { said } = await turn({}, async (message) => {
    if (message.type === "system" && message.subtype === "task_started") taskId = message.task_id!;
    if (message.type !== "assistant" || !message.parent_tool_use_id || message._partial) return;
    // The command creates this file as soon as it runs. Waiting for it makes sure that the stop
    // meets a running command and not one that is about to start.
    await vi.waitFor(() => expect(existsSync(join(cwd, "alive"))).toBe(true));
    await adapter.stopSubAgent!(SESSION, taskId);
  });
  expect([said.at(-1), lastQuestion().results[0]]).toEqual(["没有等它", expect.stringContaining("interrupted")]);
  // The loop touches the file about every 0.1 seconds. If the command had outlived the stop, the
  // file would be back several times over within the half second that follows.
  rmSync(join(cwd, "alive"), { force: true });
  await setTimeout(500);
  expect(existsSync(join(cwd, "alive"))).toBe(false);
});

test("an agent goes on while its sub-agent works, and hears of what that reports before the turn is over", async () => {
  const { adapter, provider, turn, cwd } = await startClaude();
  // Both agents ask the same provider at the same time, so order alone cannot say whose reply is
  // next. The sub-agent's prompt in a question marks it as the sub-agent's.
  const isSubAgents = (question: object) => JSON.stringify(question).includes("列出文件");
  const isOwn = (question: object) => !isSubAgents(question);
  provider.play(
    { when: isOwn, ...calls("Agent", { ...subAgent, run_in_background: true }) },
    { when: isSubAgents, ...calls("Bash", { command: "until test -e asked; do sleep 0.1; done" }) },
    { when: isOwn, ...says("派出去了") },
    { when: isOwn, ...says("周三") },
    { when: isSubAgents, ...says("有三个文件") },
    { when: isOwn, ...says("查完了") },
  );
  const { said, results, all } = await turn({}, (message) => {
    if (message.type !== "assistant" || message._partial) return;
    const text = JSON.stringify(message.message.content);
    // Not awaited, because `turn` waits for this callback before it reads the next message, and
    // the stream would stand still until the joining had settled.
    if (text.includes("派出去了")) void adapter.joinTurn(SESSION, queued("今天周几"), { interrupt: true });
    // The sub-agent's command waits for this file, so its report cannot come before the main agent
    // has answered the joined question. That fixes the order of the four texts below.
    if (text.includes("周三")) writeFileSync(join(cwd, "asked"), "");
  });
  expect(said).toEqual(["派出去了", "周三", "有三个文件", "查完了"]);
  expect(results).toMatchObject([{ subtype: "success" }]);
  const answers = all.flatMap((each) =>
    each.type === "user" && !each.parent_tool_use_id ? [each.message.content] : [],
  );
  // Among the messages outside the sub-agent there is one tool result, and it carries what the
  // sub-agent reported in the end.
  expect(answers).toMatchObject([[{ content: "有三个文件", is_error: false }]]);
});

test("a stop ends sub-agents in the background too, and the next question gets its own answer", async () => {
  const { adapter, provider, turn } = await startClaude();
  const isSubAgents = (question: object) => JSON.stringify(question).includes("列出文件");
  provider.play(
    calls("Agent", { ...subAgent, run_in_background: true }),
    { when: isSubAgents, ...calls("Bash", { command: "sleep 600" }) },
    says("派出去了"),
  );
  const { resume } = await turn({}, async (message) => {
    if (message.type !== "assistant" || message._partial || !JSON.stringify(message).includes("派出去了")) return;
    // Gives the sub-agent time to send its request and start its command, so that the stop has
    // something in the background to end.
    await setTimeout(500);
    adapter.abort(SESSION);
  });
  // Two requests of the main agent and one of the sub-agent. A fourth would mean that work went on
  // after the stop.
  expect(provider.requests).toHaveLength(3);
  provider.play(says("记得"));
  // There is one reply in the script. If something left over from the stopped turn still asked the
  // provider, it would take this reply away from the new question.
  expect((await turn({ resume, prompt: "还记得吗" })).said).toEqual(["记得"]);
});

test.each<[string, Script, boolean]>([
  ["between two steps", { steps: [{ say: "第一句" }, { call: "Bash", with: { command: "true" } }] }, false],
  ["into a silent reply", { steps: [{ say: "第一句" }, "silence"] }, true],
  [
    "into a running command",
    { steps: [{ say: "第一句" }, { call: "Bash", with: { command: "touch begun; tail -f /dev/null" } }] },
    true,
  ],
])("a message that is sent %s belongs to the same turn", async (name, script, interrupt) => {
  const { cwd, provider, adapter, turn, lastSent } = await startClaude();
  provider.play(script, says("第二句"));
  let sent: Promise<void> | undefined;
  // A crash must not leave it there alone.
  const isInRecord = () =>
    globSync(join(cwd, "../state/projects/*/*.jsonl")).some((file) =>
      readFileSync(file, "utf8").includes("还有一件事"),
    );
  // Looks into the record at the very moment of acceptance and keeps the answer as the mock's
  // result. The check below expects false there and true after the turn: the message is accepted
  // first and written down later.
  const onAccepted = vi.fn(isInRecord);
  const send = async () => {
    // The third case has to interrupt a command that is really running, which `begun` proves. The
    // other two send as soon as the first assistant message arrives.
    if (name.includes("command")) await vi.waitUntil(() => existsSync(join(cwd, "begun")));
    await adapter.joinTurn(SESSION, queued("还有一件事"), { interrupt, onAccepted });
  };
  // Partials count as assistant messages here too, so `??=` sees to it that the message is sent
  // once. `void` gives `turn` nothing to wait for, and the stream flows on while the message is
  // being sent.
  const { said, results } = await turn({}, (message) => void (message.type === "assistant" && (sent ??= send())));
  await sent;
  expect(said).toEqual(["第一句", "第二句"]);
  expect(lastSent()).toContain("还有一件事");
  expect([onAccepted.mock.results, isInRecord()]).toMatchObject([[{ value: false }], true]);
  expect(results).toMatchObject([{ subtype: "success", terminal_reason: "completed" }]);
  // Once the turn is over there is nothing to join, and the message is refused rather than kept
  // for later.
  await expect(adapter.joinTurn(SESSION, queued("太晚了"), {})).rejects.toThrow("队列消息所属运行已失效");
});

test.each<[string, Script, string, RegExp, number]>([
  ["an overloaded provider", { refusal: { status: 529, message: "Overloaded" } }, "provider_error", /稍后再试/, 4],
  ["a refused key", { refusal: { status: 401, message: "No" } }, "invalid_api_key", /供应渠道和模型/, 1],
  ["an invalid request", { refusal: { status: 400, message: "Bad" } }, "invalid_request", /在设置中检查/, 2],
  ["an empty reply", { steps: [] }, "empty_output", /请重试/, 2],
  ["a cut stream", { steps: [{ say: "说到一半" }, "cut"] }, "network_error", /检查网络/, 4],
  [
    "a full context",
    { refusal: { status: 400, message: "prompt is too long: 300000 tokens > 200000 maximum" } },
    "prompt_too_long",
    /压缩上下文/,
    1,
  ],
])("%s fails the turn with words that say what to do", async (_name, script, code, words, requests) => {
  const { provider, turn } = await startClaude();
  // Ten copies are more than any case uses up, so the number of requests shows how often the
  // runtime asked and not where the script ended.
  provider.play(...Array<Script>(10).fill(script));
  const { replies, results, retries } = await turn();
  expect(replies.filter(({ error }) => error)).toMatchObject([
    { _errorCode: code, error: { message: expect.stringMatching(words) } },
  ]);
  expect(results).toMatchObject([{ subtype: "error_during_execution" }]);
  // A count of 4 is the first request and three repeats, 1 means that the failure was taken as
  // final at once.
  expect(provider.requests).toHaveLength(requests);
  // The cases with four requests are those whose repeats are told to the host, and they end in
  // `failed`. The cases with two also ask again, but no retry is reported for them.
  expect(retries.at(-1)?.status).toBe(requests === 4 ? "failed" : undefined);
});

test.each(["cut", "silence"] as const)("after a %s a reply is asked for again, and replaces the first", async (end) => {
  // Two seconds keep the silent case short. The stub is taken back when the test ends, so that
  // other tests run with the usual limit.
  vi.stubEnv("RIZIRO_LONGEST_SILENCE_MS", "2000");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { provider, turn } = await startClaude();
  provider.play({ steps: [{ say: "说到一半" }, end] }, says("这次说完了"));
  const { all, said, retries } = await turn();
  expect(said).toEqual(["这次说完了"]);
  // Partials are included, so the broken beginning and the complete reply share one uuid. Whoever
  // shows messages by uuid replaces the first with the second and does not keep both.
  expect(new Set(all.filter(({ type }) => type === "assistant").map(({ uuid }) => uuid)).size).toBe(1);
  // `cleared` is what `end` in retries.ts reports when it is called without the text of a failure.
  expect(retries.map(({ status }) => status)).toEqual(["starting", "attempt", "cleared"]);
});

test("a reply at its length limit, and a compaction that is needless or fails, are told as what they are", async () => {
  const { provider, turn } = await startClaude();
  // No session is resumed, so there is nothing to compact. That is a success with a notice, not an
  // error.
  const needless = await turn({ prompt: "/compact" });
  expect(needless.all.slice(-2)).toMatchObject([{ subtype: "compact_noop" }, { subtype: "success" }]);

  // Four copies leave room for repeated requests. What counts is the result: the limit has its own
  // subtype and does not pass for a finished reply.
  provider.play(...Array<Script>(4).fill({ steps: [{ say: "很长" }, { end: "length" }] }));
  const { resume, results } = await turn();
  expect(results).toMatchObject([{ subtype: "max_tokens" }]);

  provider.play(...Array<Script>(4).fill({ refusal: { status: 402, message: "Payment required" } }));
  const failed = await turn({ prompt: "/compact", resume });
  expect(failed.all.slice(-2)).toMatchObject([{ _errorCode: "billing_error" }, { is_error: true }]);
});

test("a compaction takes no message along: what is said meanwhile is for the next turn", async () => {
  const { adapter, provider, turn } = await startClaude();
  // The second of waiting keeps the compaction open long enough for a message to be offered to it.
  provider.play(says("好"), { steps: [{ waitMs: 1000 }, { say: "<summary>说了好</summary>" }] });
  const { resume } = await turn();
  let joining: Promise<unknown> | undefined;
  const { results } = await turn({ resume, prompt: "/compact" }, () => {
    // `??=` offers the message at the first message of the turn alone. The refusal is caught right
    // here and turned into its text, since a rejection without a handler would fail the run while
    // the turn is still being read.
    joining ??= adapter.joinTurn(SESSION, queued("今天周几"), {}).catch((refusal: Error) => refusal.message);
  });
  expect(await joining).toContain("队列消息所属运行已失效");
  expect(results).toMatchObject([{ subtype: "success" }]);
});

test("a search is judged at the place where it will look", async () => {
  const { provider, turn } = await startClaude();
  // The leading space and the tilde are deliberate input for `withPlainPath`, which trims the path
  // and resolves it before the host is asked.
  provider.play(calls("Grep", { pattern: "KEY", path: " ~/.ssh" }), says("好"));
  const { asked } = await turn({ canUseTool: async () => ({ behavior: "deny", message: "不行" }) });
  // The host sees the absolute path, so its decision is about the place that would be searched.
  // The denial also keeps this test out of the real home folder.
  expect(asked).toEqual([["Grep", { pattern: "KEY", path: join(homedir(), ".ssh") }]]);
});

test("a search finds what it looks for, but not the keys of the project's servers", async () => {
  const { cwd, provider, turn } = await startClaude();
  // Two of the files have the same name, and just the one in `.riziro` has to stay out of the
  // results. An exclusion by file name alone would lose `src/mcp.json` too.
  for (const name of [".riziro/mcp.json", "src/mcp.json", "src/a.ts"]) {
    mkdirSync(dirname(join(cwd, name)), { recursive: true });
    writeFileSync(join(cwd, name), "KEY");
  }
  const finds = async (input: object) => {
    provider.play(calls("Grep", { pattern: "KEY", ...input }), says("好"));
    const { all } = await turn();
    const results = JSON.stringify(all.filter(({ type }) => type === "user"));
    // Filters a fixed list instead of reading the names from the result, so the expected order
    // does not depend on the order in which the search found them.
    return [".riziro/mcp.json", "src/mcp.json", "src/a.ts"].filter((name) => results.includes(name));
  };
  expect(await finds({})).toEqual(["src/mcp.json", "src/a.ts"]);
  // A glob from the model is joined with the exclusion of `withoutServerKeys` and does not replace
  // it, although `*.json` by itself would match the file with the keys.
  expect(await finds({ glob: "*.json" })).toEqual(["src/mcp.json"]);
  // The comma inside the braces must not split the glob, and an absolute path to search in must
  // not undo the exclusion.
  expect(await finds({ glob: "*.{json,ts}", path: cwd })).toEqual(["src/mcp.json", "src/a.ts"]);
});

test("old Chinese texts are read, searched and edited as what they say, and of documents the words are read", async () => {
  const { cwd, provider, turn, lastSent, lastQuestion } = await startClaude();
  const [file_path, pdf, docx] = ["纪要.txt", "合同.pdf", "报价.docx"].map((name) => join(cwd, name)) as [
    string,
    string,
    string,
  ];
  // Written as GBK with Windows line breaks. The next file holds the same word in UTF-8, so a
  // search finds one by the library's own means and the other by the second search in
  // `wholeSearch`.
  writeFileSync(file_path, iconv.encode("金额\r\n回款完成 82%\r\n", "gbk"));
  writeFileSync(join(cwd, "新的.txt"), "回款");
  // The contents of the documents hardly matter, because `extractText` in test-claude.ts gives the
  // same three lines for each file with one of its endings.
  writeFileSync(pdf, "%PDF-1.7\n");
  writeFileSync(docx, "PK\x03\x04\0\0");
  writeFileSync(join(cwd, "报价.eml"), "Subject: x\n\n5oql5Lu3\n");
  provider.play(
    calls("Read", { file_path, offset: 2, limit: 1 }),
    calls("Grep", { pattern: "回款", output_mode: "content" }),
    calls("Grep", { pattern: "回款" }),
    calls("Grep", { pattern: "回款", head_limit: 1 }),
    calls("Read", { file_path: pdf }),
    calls("Read", { file_path: join(cwd, "报价.eml"), offset: 3 }),
    calls("mcp__texts__ReadDocument", { file_path: "报价.docx", offset: 2 }),
    calls("Write", { file_path, content: "" }),
    calls("mcp__texts__EditEncoded", { file_path, old_string: "82", new_string: "91" }),
    says("好"),
  );
  const { all, asked, blocks } = await turn();
  // With a `head_limit` of 1 the library's own match fills the limit, so the room for others is 0
  // and the GBK file is not added. Without the limit both files are listed.
  expect(lastQuestion().results).toEqual([
    "2\t回款完成 82%",
    "新的.txt:1:回款\n纪要.txt:2:回款完成 82%",
    "Found 2 files\n新的.txt\n纪要.txt",
    "Found 1 file\n新的.txt",
    expect.stringContaining("2\t乙方"),
    expect.stringMatching(/^3\t金额/),
    expect.stringMatching(/"乙方\\n金额\\n/),
    expect.stringContaining("not valid UTF-8"),
    expect.stringContaining("updated"),
  ]);
  // GB18030 contains GBK, so a GBK file may rightly be called by that name. The first sentence
  // accompanies text that was decoded again, the second comes from `nameEncodedEditor` after the
  // refused Write.
  expect(lastSent()).toContain("文件的编码是 GB18030。mcp__texts__EditEncoded 会保持它");
  expect(lastSent()).toContain("文件的编码是 GB18030，用 mcp__texts__EditEncoded 修改它");
  // Decoding the file's bytes shows that the edit changed the number and left both the encoding
  // and the line breaks as they were.
  expect(iconv.decode(readFileSync(file_path), "gbk")).toBe("金额\r\n回款完成 91%\r\n");
  // For the host they are the library's own.
  const lines = [" 金额", "-回款完成 82%", "+回款完成 91%"];
  // The patch has the shape that the library gives for its own Edit, with the unchanged line as
  // context, so the host can show the change in the same way.
  const edited = { structuredPatch: [{ oldStart: 1, newStart: 1, lines }] };
  expect(all.findLast(({ type }) => type === "user")).toMatchObject({ tool_use_result: edited });
  const names = ["Read", "Grep", "Grep", "Grep", "Read", "Read", "Read", "Write", "Edit"];
  expect(asked.map(([name]) => name)).toEqual(names);
  // The model gave a relative path to ReadDocument. The host is asked about the absolute one, as
  // it would be for a Read.
  expect(asked[6]![1]).toMatchObject({ file_path: docx });
  expect(blocks.flatMap((block) => (block.type === "tool_use" ? [block.name] : []))).toEqual(names);
});

test("a file that is written anew keeps its line breaks, and the host is asked once", async () => {
  const { cwd, provider, turn } = await startClaude();
  // About this one the library asks again.
  const file_path = join(cwd, ".claude/settings.json");
  mkdirSync(dirname(file_path));
  // The file has Windows line breaks and the model writes plain ones. `withFileBreaks` looks at
  // the file as it was before the write, so both breaks of the new content have to come out as
  // `\r\n`.
  writeFileSync(file_path, "{\r\n}\r\n");
  provider.play(calls("Read", { file_path }), calls("Write", { file_path, content: "{}\n\n" }), says("好"));
  const { asked } = await turn();
  expect(readFileSync(file_path, "utf8")).toBe("{}\r\n\r\n");
  // The library's second question about the same Write must not reach the host, or a person would
  // have to confirm one write twice.
  expect(asked.map(([name]) => name)).toEqual(["Read", "Write"]);
});

test("another server gets what the model has said, under a Chinese name too, which no provider takes", async () => {
  const { provider, turn, lastQuestion } = await startClaude();
  const run = vi.fn<AgentTool["run"]>(async () => ({ content: [{ type: "text", text: "晴" }] }));
  // One parameter has a name that has to be replaced for the model, the other is called
  // `file_path` like a field of the host's own tools but belongs to the foreign server.
  const parameters = { type: "object", properties: { 城市: { type: "string" }, file_path: {} }, required: ["城市"] };
  const foreign = { server: { name: "天气", type: "http" }, parameters };
  const weather = { server: "sky", name: "weather", description: "天气", input: z.looseObject({}), foreign, run };
  // The model calls the parameter by the name that `callableName` makes of it. The adapter has to
  // turn it back before anyone else sees the input.
  provider.play(calls("mcp__sky__weather", { [callableName("城市", 64)]: "昆明", file_path: "main/a" }), says("晴"));
  const { asked, blocks } = await turn({ tools: [weather] });
  expect(lastQuestion().results).toEqual([expect.stringContaining("晴")]);
  // The tool, the host's decision and the displayed call all get this same input. `main/a` stays
  // relative, because `PATH_FIELDS` knows the host's names alone and leaves other servers' paths
  // as the model gave them.
  const input = { 城市: "昆明", file_path: "main/a" };
  expect(run).toHaveBeenCalledWith(input, expect.anything());
  expect(asked).toEqual([["mcp__sky__weather", input]]);
  expect(blocks[0]).toMatchObject({ input });
});

test("a session whose record is gone or unreadable is a lost session", async () => {
  const { home, provider, turn } = await startClaude();
  provider.play(says("好"));
  const { resume } = await turn();
  const [record] = globSync(join(home, "state/projects/*", `${resume.runtimeSessionId}.jsonl`));
  writeFileSync(record!, "not a record\n");
  const heard = vi.fn();
  // Three ways to lose a session: a record that exists but cannot be read, a well-formed id
  // without a record, and an id that is no UUID at all.
  for (const runtimeSessionId of [resume.runtimeSessionId, crypto.randomUUID(), "no-uuid"]) {
    await expect(turn({ resume: { runtimeSessionId } }, heard)).rejects.toMatchObject({ code: "session_not_found" });
  }
  // The failure has to come before the first message, so nothing of a turn is shown that never
  // began.
  expect(heard).not.toHaveBeenCalled();
});

test("a project that is gone when the turn begins is named", async () => {
  const { cwd, turn } = await startClaude();
  // The folder vanishes after the adapter has been made and before the turn. Node reports a
  // missing working folder with the same ENOENT as a missing program, so the message has to name
  // the folder itself.
  rmSync(cwd, { recursive: true });
  await expect(turn()).rejects.toThrow("项目文件夹已被移走或删除");
});

test("a damaged state file costs one turn, not all of them", async () => {
  const { home, provider, turn } = await startClaude();
  mkdirSync(join(home, "state"));
  // Stands for a write that was broken off: the JSON begins but does not end.
  writeFileSync(join(home, "state/.claude.json"), "{torn");
  await expect(turn()).rejects.toThrow("现已重置");
  provider.play(says("好"));
  // The test repairs nothing in between, so the second turn works because the first one has reset
  // the file.
  expect((await turn()).said).toEqual(["好"]);
});

test("an answer of another shape than the one asked for fails", async () => {
  const { provider, turn, lastSent } = await startClaude();
  const outputFormat = { schema: { required: ["city"] } };
  // Both replies are valid JSON, but the second lacks the required `city`. So the check has to be
  // against the schema and not just the syntax.
  provider.play(says('{"city": "昆明"}'), says("{}"));
  const first = await turn({ outputFormat });
  expect(first.results).toMatchObject([{ subtype: "success" }]);
  expect(lastSent()).toContain("该 JSON 必须符合 指定 JSON Schema：");
  const second = await turn({ outputFormat, resume: first.resume });
  // The error names the place in the answer, with `$` for its root, and the missing field.
  expect(second.results).toMatchObject([{ errors: ["$.city: 缺少必填字段"] }]);
});

test("what a service without a web search says from memory is no search result", async () => {
  const { provider, turn, lastQuestion } = await startClaude();
  // The middle reply goes to the request that the search itself makes. The last one answers the
  // model's own turn after the search result.
  provider.play(calls("WebSearch", { query: "天气" }), says("今天晴，见 https://example.com"), says("查不到"));
  await turn();
  // The made-up address must be gone and the notice of `refuseInventedSearch` must stand in its
  // place. `[^]*` lets the notice come after line breaks.
  expect(lastQuestion().results).toEqual([expect.stringMatching(/^(?!.*example\.com)[^]*没有搜索/)]);

  // Calls the hook directly with results that show a real search, which the turn above does not
  // produce.
  const search = (...results: unknown[]) =>
    refuseInventedSearch(
      { hook_event_name: "PostToolUse", tool_name: "WebSearch", tool_response: { results } } as never,
      undefined,
      { signal: new AbortController().signal },
    );
  // An empty answer leaves the result untouched. A part that is not a string proves that a search
  // took place, even with an empty list and with text beside it.
  expect(await search({ tool_use_id: "1", content: [] }, "没有找到")).toEqual({});
  // A search that failed has still been tried, so its error reaches the model and is not replaced
  // by the notice.
  expect(await search("Web search error: max_uses_exceeded")).toEqual({});
});

test("at a limit an agent no longer answers what its sub-agents report in the background", async () => {
  const { provider, turn } = await startClaude();
  const { countReply, reached: reachedLimit } = watchLimits(() => ({ maxTurns: 3 }));
  const isSubAgents = (question: object) => JSON.stringify(question).includes("列出文件");
  // The sub-agent waits half a second, so its report comes after the main agent has said its last
  // words.
  provider.play(
    calls("Agent", { ...subAgent, run_in_background: true }),
    { when: isSubAgents, steps: [{ waitMs: 500 }, { say: "有三个文件" }] },
    says("派出去了"),
  );
  // The two replies of the main agent and the one of the sub-agent make three, which is the limit.
  // The report would call for a fourth, so the turn ends with the report shown but not answered.
  const { said, results } = await turn({
    allowance: { spend: (_, { isWhole }) => isWhole && countReply(), reachedLimit },
  });
  expect(said).toEqual(["派出去了", "有三个文件"]);
  expect(results).toMatchObject([{ subtype: "error_max_turns", is_error: true }]);
});

test("each request counts once toward a limit, a sub-agent's too, and the calls of the last one still run", async () => {
  const { provider, turn, lastSent } = await startClaude();
  const { countReply, reached: reachedLimit } = watchLimits(() => ({ maxTurns: 3 }));
  const used: SDKTokenUsage[] = [];
  // Usage may arrive in several portions for one request, so the tokens of all of them are added
  // up, while a reply is counted once, when it is whole.
  function spend(usage: SDKTokenUsage, { isWhole }: { isWhole: boolean }) {
    used.push(usage);
    if (isWhole) countReply();
  }
  // Thought, text and call are three blocks of one reply. Counting by block would reach the limit
  // of 3 within the first request.
  const steps = [{ think: "先想想" }, { say: "我看看" }];
  const usage = { input: 1_000, output: 100 };
  provider.play(
    { steps: [...steps, { call: "Bash", with: { command: "echo 一" } }], usage },
    { steps: [...steps, { call: "Agent", with: subAgent }], usage },
    { steps: [...steps, { call: "Bash", with: { command: "echo 二" } }], usage },
  );
  const { results, resume } = await turn({ allowance: { spend, reachedLimit } });
  expect(results).toMatchObject([{ subtype: "error_max_turns", is_error: true }]);
  const sumOf = (counter: keyof SDKTokenUsage) => used.reduce((sum, one) => sum + one[counter]!, 0);
  // Three requests of 1,000 and 100 tokens each give 3,000 and 300. A higher sum would mean that a
  // portion was counted twice.
  expect([provider.requests.length, sumOf("input_tokens"), sumOf("output_tokens")]).toEqual([3, 3_000, 300]);
  provider.play(says("好"));
  expect((await turn({ resume, prompt: "继续" })).said).toEqual(["好"]);
  // A turn that ended at its limit can be resumed. Its history holds both the first command and
  // the call of the sub-agent ahead of the new prompt.
  expect(lastSent()).toMatch(/echo 一.*列出文件.*继续/);
});
