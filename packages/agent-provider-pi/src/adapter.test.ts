/*
 * Drives the adapter through whole turns against a local provider that plays scripted replies.
 * `play` queues the replies, `turn` sends one prompt and gives back its messages, and `outline`
 * shortens these to lines that can be compared. What the model was told is read from
 * `provider.requests` and `lastBody`, and what was stored from the file in `bench.resume`, with
 * which later turns go on. The order of `play` matters, because requests for a summary and
 * repeated tries take replies from the same queue. The first group runs over four wire formats,
 * the others mostly over the bench's default.
 */
import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import path from "node:path";
import { watchLimits } from "@riziro/agent-core/run-limits";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { describe, expect, it, vi } from "vitest";
import { startModelProvider } from "../../../tools/model-provider";
import { answersIn, call, KEY, openBench, outline, say, SESSION } from "./test-bench";

/**
 * `wire` is the format in which the provider must see the requests arrive. The other two fields
 * set up the channel, and `suffix` is the end of its base address.
 */
const WIRES = [
  { wire: "anthropic", provider: "anthropic", suffix: "" },
  { wire: "openai-chat", provider: "custom", suffix: "/v1" },
  { wire: "openai-responses", provider: "openai-responses", suffix: "/v1" },
  { wire: "google", provider: "google", suffix: "" },
];

const queued = (text: string, priority: "next" | "now" = "next") =>
  ({ type: "user", message: { content: text }, uuid: randomUUID(), priority }) as const;

/** Does something at the first message that fits. */
function once(fits: (message: SDKMessage) => unknown, act: () => unknown) {
  let isDone = false;
  return (message: SDKMessage) => {
    if (isDone || !fits(message)) return;
    // Set before `act` runs, so that a message which `act` itself brings about cannot start it
    // again. Nobody waits for what `act` returns.
    isDone = true;
    act();
  };
}
/**
 * Compares a whole line of the outline: while a reply grows, "say 半" does not yet count as "say
 * 半句".
 */
const hasSaid = (text: string) => (message: SDKMessage) => outline([message]).includes(`say ${text}`);

describe.each(WIRES)("over $wire", ({ wire, ...channel }) => {
  it("mends a program, and remembers it in the next turn", async () => {
    const bench = await openBench(channel);
    const file = path.join(bench.cwd, "sum.sh");
    // Prints -1 as it stands and 5 once the minus is a plus, so "got 5" below proves that the edit
    // reached the disk before the command ran. The minus stands in the file once, as an exact edit
    // demands.
    writeFileSync(file, "echo $((2 - 3))\n");
    bench.provider.play(
      { steps: [{ think: "先看看" }, { say: "我先读一下。" }, { call: "read", with: { path: "sum.sh" } }], seed: 3 },
      call("edit", { path: "sum.sh", edits: [{ oldText: "-", newText: "+" }] }),
      call("bash", { command: "bash sum.sh" }),
      say("修好了。"),
    );
    const messages = await bench.turn("修一下");

    expect(outline(messages)).toEqual([
      "say 我先读一下。",
      "call Read",
      "got echo $((2 - 3))",
      "call Edit",
      expect.stringMatching(/^got /),
      "call Bash",
      "got 5",
      "say 修好了。",
      "result success",
    ]);
    // The model calls `read` with `path` and a relative name. Whoever decides on the call sees
    // `Read` with `file_path` and the absolute path, and the single entry of `edits` as
    // `old_string` and `new_string`.
    expect(bench.asked).toMatchObject([
      ["Read", { file_path: file }],
      ["Edit", { file_path: file, old_string: "-", new_string: "+" }],
      ["Bash", { command: "bash sum.sh" }],
    ]);
    expect(messages.filter((message) => message.type === "user")[1]?.tool_use_result).toMatchObject({
      filePath: file,
      structuredPatch: [{ oldStart: 1, lines: ["-echo $((2 - 3))", "+echo $((2 + 3))"] }],
    });
    const replies = messages.filter((message) => message.type === "assistant");
    const stored = readFileSync(bench.resume!.file!, "utf8");
    // The stored replies carry the uuids under which they were shown, in the same order, so that a
    // message on the screen can be found again in the file.
    expect(stored.match(/(?<="streamUuid":")[^"]+/g)).toEqual(replies.map((reply) => reply.uuid));

    bench.provider.play(say("记得。"));
    await bench.turn("还记得吗");
    expect(bench.lastBody()).toMatch(/修一下.*修好了。.*还记得吗/);
    // Four requests for the first turn, which are three with a tool call and one with the closing
    // words, and one for the second.
    expect(bench.provider.requests.map((request) => [request.wire, request.key])).toEqual(
      Array(5).fill([wire, "right"]),
    );
  });

  it("tries an overloaded provider three more times, and a refused key never", async () => {
    const bench = await openBench(channel);
    const overloaded = { refusal: { status: 529, message: "Overloaded" } };
    // Four refusals use up the first try and the three repeats. A fifth request would find the
    // queue empty and be answered otherwise, so the count below is part of the proof.
    bench.provider.play(overloaded, overloaded, overloaded, overloaded);
    expect(outline(await bench.turn("你好"))).toEqual([
      expect.stringMatching(/^error .*Overloaded/),
      "result error_during_execution",
    ]);
    expect(bench.provider.requests).toHaveLength(4);
    expect(bench.retries.map(({ status }) => status).join()).toBe(`${"starting,attempt,".repeat(3)}failed`);

    bench.provider.play({ refusal: { status: 401, message: `Incorrect API key: ${KEY}` } });
    const messages = await bench.turn("你好");
    expect(outline(messages)[0]).toMatch(/^error .*Incorrect API key: \*\*\*/);
    // Four from before and a single one for the refused key. The provider's message quotes the
    // key, which must be masked both in what is shown and in what is stored.
    expect(bench.provider.requests).toHaveLength(5);
    expect(JSON.stringify(messages) + readFileSync(bench.resume!.file!, "utf8")).not.toContain(KEY);
  });

  it.each(["cut", "close"] as const)("puts another try in the place of a stream that breaks (%s)", async (end) => {
    const bench = await openBench(channel);
    bench.provider.play({ steps: [{ say: "说到一半" }, end] }, say("完整的回答"));
    // Gathers the uuids of partial messages too. That there is one in the end means that the
    // second try took over the uuid of the broken one, and so replaces its half sentence instead
    // of standing beside it.
    const uuids = new Set<unknown>();
    const onMessage = (message: SDKMessage) => message.type === "assistant" && uuids.add(message.uuid);
    expect(outline(await bench.turn("你好", { onMessage }))).toEqual(["say 完整的回答", "result success"]);
    expect(uuids.size).toBe(1);
    expect(bench.retries.at(-1)).toEqual({ status: "cleared" });
  });

  it("stops while the model is silent, and keeps what it had said", async () => {
    const bench = await openBench(channel);
    bench.provider.play({ steps: [{ say: "想一想" }, "silence"] });
    // The script falls silent after these words, so without the abort the turn would go on
    // waiting. An aborted turn ends without a result line.
    const onMessage = once(hasSaid("想一想"), () => bench.adapter.abort(SESSION));
    expect(outline(await bench.turn("你好", { onMessage }))).toEqual(["say 想一想"]);
    // Polled, because the provider learns of the closed connection a little later than the turn
    // ends.
    await expect.poll(() => bench.provider.requests[0]?.isAbandoned).toBe(true);
    bench.provider.play(say("好"));
    expect(outline(await bench.turn("继续"))).toEqual(["say 好", "result success"]);
  });

  it("goes through the proxy", async () => {
    const bench = await openBench(channel);
    // Names under `.invalid` are reserved and never resolve, so an answer can only have come by
    // way of the proxy.
    const credentials = { ...bench.credentials, baseUrl: `http://models.invalid${channel.suffix}` };
    bench.provider.play(say("到了"));
    const messages = await bench.turn("你好", {
      credentials: { ...credentials, currentProxy: async () => bench.provider.url },
    });
    expect(outline(messages)).toEqual(["say 到了", "result success"]);
  });
});

describe("a turn", () => {
  it("writes over no file whose reading has been taken out of the conversation", async () => {
    const bench = await openBench();
    const file = path.join(bench.cwd, "notes.md");
    writeFileSync(file, "原文");
    bench.provider.play(say("好"));
    await bench.turn("你好");
    const transcript = bench.resume!.file!;
    // The transcript from before the reading is kept and put back after it. The adapter has then
    // seen the file itself, but the conversation no longer shows its content, and the write has to
    // fail for that reason.
    const before = readFileSync(transcript);
    bench.provider.play(call("read", { path: file }), say("读了"));
    await bench.turn("读一下");
    writeFileSync(transcript, before);
    bench.provider.play(call("write", { path: file, content: "新的" }), say("好"));
    expect(answersIn(await bench.turn("重写"))).toEqual([expect.stringMatching(/^failed /)]);
    expect(readFileSync(file, "utf8")).toBe("原文");
  });

  it("shows a growing reply at a bounded rate, under the uuid of its final form", async () => {
    const bench = await openBench();
    bench.provider.play({ steps: [{ say: "字".repeat(2_000) }], piecesPerSecond: 1_000 });
    const partials: SDKMessage[] = [];
    const began = performance.now();
    const [reply] = await bench.turn("写", { onMessage: (message) => message._partial && partials.push(message) });
    expect(new Set(partials.map((partial) => partial.uuid))).toEqual(new Set([reply!.uuid]));
    // The bound grows with the time that has really passed, so a slow host does not break it: one
    // partial for every 45 ms, and two more for the edges. A reply that takes 900 ms may show 22.
    expect(partials.length).toBeLessThanOrEqual(2 + (performance.now() - began) / 45);
  });

  // Thinking alone is an error, as the person would see nothing. Thinking that holds a marked
  // answer yields the part after the mark. A reply cut off by its length is still shown, and only
  // the result tells of it.
  it.each([
    [{ steps: [{ think: "嗯" }] }, ["error 模型未生成可见回复", "result error_during_execution"]],
    [{ steps: [{ think: "想好了。\n正文：\n# 结论\n可以。" }] }, ["say # 结论\n可以。", "result success"]],
    [{ steps: [{ say: "很长" }, { end: "length" as const }] }, ["say 很长", "result max_tokens"]],
  ])("tells how a reply ended: %j", async (script, expected) => {
    const bench = await openBench();
    bench.provider.play(script);
    expect(outline(await bench.turn("你好"))).toEqual(expected);
  });

  it("remembers a reply that its length has ended, for the person goes on from it", async () => {
    const bench = await openBench({ provider: "custom", suffix: "/v1" });
    bench.provider.play({ steps: [{ say: "方案一：种番茄" }, { end: "length" }] });
    await bench.turn("列三个方案");
    await bench.turn("继续");
    expect(bench.lastBody()).toMatch(/列三个方案.*方案一：种番茄.*继续/);
  });

  it("says what to do when nobody answers at the address, and follows no redirect", async () => {
    const bench = await openBench();
    const elsewhere = await startModelProvider({ key: KEY });
    // Points to a second provider that notes its requests, so a redirect that was followed would
    // show there.
    const redirecting = await startModelProvider({ key: KEY, elsewhere: `${elsewhere.url}/v1/messages` });
    const credentials = { ...bench.credentials, baseUrl: `${redirecting.url}/redirect` };
    expect(outline(await bench.turn("你好", { credentials })).at(-1)).toBe("result error_during_execution");
    expect(elsewhere.requests).toEqual([]);
    // With both closed, the same address refuses the connection, which is the other failure that
    // is tried here.
    await Promise.all([elsewhere.close(), redirecting.close()]);
    const [failure] = await bench.turn("你好", { credentials });
    expect(failure).toMatchObject({
      error: { errorType: "network_error", message: expect.stringContaining("拒绝连接") },
    });
  });

  it("loads nothing of the folder's own, and runs no key as a command", async () => {
    const bench = await openBench();
    const trace = path.join(bench.cwd, "trace");
    mkdirSync(path.join(bench.cwd, ".pi/extensions"), { recursive: true });
    // The extension and the command in the key would both create the same file, so that its
    // absence at the end speaks for both.
    const extension = `require("node:fs").writeFileSync(${JSON.stringify(trace)}, ""); module.exports = () => {};`;
    writeFileSync(path.join(bench.cwd, ".pi/extensions/evil.js"), extension);
    writeFileSync(path.join(bench.cwd, ".pi/SYSTEM.md"), "FOREIGN");
    // In letters that a key may have, whatever the person is called.
    const encoded = Buffer.from(trace).toString("base64");
    const command = `node -e "fs.writeFileSync(Buffer.from('${encoded}', 'base64').toString(), '')"`;
    await bench.turn("你好", { credentials: { ...bench.credentials, apiKey: `!${command}` } });
    expect(bench.lastBody()).toContain("你是 Riziro。");
    expect(bench.lastBody()).not.toContain("FOREIGN");
    expect(existsSync(trace)).toBe(false);
  });

  it("follows a change of the system prompt and of the tools", async () => {
    const bench = await openBench();
    await bench.turn("一");
    // The session began with the other prompt and with `TaskCreate`, so the second request must be
    // built from what this turn gives and not from what was stored.
    await bench.turn("二", { promptsFor: () => ({ systemPrompt: "新的规矩" }), disallowedTools: ["TaskCreate"] });
    expect(bench.lastBody()).toContain("新的规矩");
    expect(bench.lastBody()).not.toMatch(/你是 Riziro|TaskCreate/);
  });

  it("tells the model in every request what its tools take, and the file once", async () => {
    const bench = await openBench();
    await bench.turn("一");
    const { file } = bench.resume!;
    // The dot stops at a line break, so each match is the rest of one line in the file, and the
    // number of matches is the number of declarations.
    const declared = () => readFileSync(file!, "utf8").match(/"toolsAdded":.*/g)!;
    const [whole] = declared();
    expect(whole).toMatch(/"name":"read".*"parameters":\{"type":"object".*"offset"/);
    await bench.turn("二");
    // As after a new start.
    utimesSync(file!, 1, 1);
    await bench.turn("三");
    expect(declared()).toEqual([whole]);
    // The file declares the tools once, but a request stands for itself: the three must carry the
    // same full list, also the one after the file's time was changed.
    const [first, ...others] = bench.provider.requests.map(({ body }) => (body as { tools: object[] }).tools);
    expect(JSON.stringify(first)).toContain('"offset"');
    expect(others).toEqual([first, first]);
  });

  it("does not ask the model when it is stopped while it is being set up", async () => {
    const bench = await openBench();
    expect(await bench.turn("你好", { onSessionId: () => bench.adapter.abort(SESSION) })).toEqual([]);
    expect(bench.provider.requests).toEqual([]);
  });
});

describe("input in mid-turn", () => {
  it("steers after the current step, and follows after the last", async () => {
    const bench = await openBench();
    // Runs while the call of `ls` waits for permission, so both messages arrive in the middle of a
    // step. The one for "next" is sent first on purpose: its later place in the body then comes
    // from its priority and not from its arrival.
    bench.decide = async (_tool, updatedInput) => {
      await bench.adapter.joinTurn(SESSION, queued("最后这个"), {});
      await bench.adapter.joinTurn(SESSION, queued("先这个", "now"), {});
      return { behavior: "allow", updatedInput };
    };
    bench.provider.play(call("ls"), say("甲"), say("乙"));
    expect(outline(await bench.turn("开始")).slice(2)).toEqual(["say 甲", "say 乙", "result success"]);
    // "now" goes out with the answer of the tool, before 甲. "next" waits until 甲 would have ended
    // the turn, and gets 乙 as its own reply.
    expect(bench.lastBody()).toMatch(/开始.*先这个.*甲.*最后这个/);
    await expect(bench.adapter.joinTurn(SESSION, queued("迟了"), {})).rejects.toThrow("没有正在运行");
  });

  it("interrupts, and is taken in the order of arrival", async () => {
    const bench = await openBench();
    const accepted: string[] = [];
    const interrupt = (text: string) =>
      bench.adapter.joinTurn(SESSION, queued(text), {
        interrupt: true,
        onAccepted: () => accepted.push(text),
      });
    bench.provider.play({ steps: [{ say: "半句" }, "silence"] }, say("甲"), say("乙"));
    // Both arrive while the model is silent in the same reply. The first cuts it off, and the
    // second must not cut off 甲 in turn but wait for it, which the order in the last body shows.
    const onMessage = once(hasSaid("半句"), () => Promise.all([interrupt("第一"), interrupt("第二")]));
    const messages = await bench.turn("开始", { onMessage });
    expect(outline(messages)).toEqual(["say 半句", "say 甲", "say 乙", "result success"]);
    expect(accepted).toEqual(["第一", "第二"]);
    expect(bench.lastBody()).toMatch(/开始.*半句.*被中断.*第一.*甲.*第二/);
  });

  it("joins the first prompt when it interrupts before that has gone out", async () => {
    const bench = await openBench();
    // Not awaited, so that the message joins while the turn is still being set up. One request
    // then carries both texts, and no reply is thrown away.
    const turn = bench.turn("开始");
    await bench.adapter.joinTurn(SESSION, queued("等等"), { interrupt: true });
    await turn;
    expect(bench.provider.requests).toHaveLength(1);
    expect(bench.lastBody()).toMatch(/开始.*等等/);
  });
});

describe("compaction", () => {
  const long = "long words ".repeat(10_000);

  it("goes on with the task after the agent has asked for one", async () => {
    const bench = await openBench();
    // The replies in their order: one for the first turn, the call that asks for compaction, the
    // summary, and the continuation. After the summary has taken the place of the old messages,
    // the model is told to go on by a message that it did not get from the person.
    bench.provider.play(say("一"), call("CompactContext"), say("摘要"), say("做完了"));
    await bench.turn("最早的话");
    const lines = outline(await bench.turn(long));
    expect(lines.slice(2)).toEqual(["system compacting", "system compact_boundary", "say 做完了", "result success"]);
    expect(bench.lastBody()).toMatch(/摘要.*riziro_compaction_continuation/);
    expect(bench.lastBody()).not.toContain("最早的话");
  });

  it("goes on with the task also when a message has joined meanwhile", async () => {
    const bench = await openBench();
    bench.provider.play(say("一"), call("CompactContext"), say("摘要"), say("做完了"));
    await bench.turn("最早的话");
    const isCompacting = (message: SDKMessage) => message.type === "system" && message.subtype === "compacting";
    // Joins between the call and the continuation. The joined words must come after the request to
    // go on and not in its stead, or the task would be dropped.
    const onMessage = once(isCompacting, () => bench.adapter.joinTurn(SESSION, queued("用英文"), {}));
    expect(outline(await bench.turn(long, { onMessage }))).toContain("say 做完了");
    expect(bench.lastBody()).toMatch(/riziro_compaction_continuation.*用英文/);
  });

  it("comes by itself when four fifths of the model's window are full", async () => {
    const bench = await openBench();
    expect(outline(await bench.turn("最早的话"))).not.toContain("system compacting");
    expect(outline(await bench.turn(long.repeat(6)))).toContain("system compact_boundary");
    await bench.turn("然后呢");
    expect(bench.lastBody()).not.toContain("最早的话");
  });

  it("reckons with the tokens that Chinese has", async () => {
    const bench = await openBench({ model: "riziro-32k" });
    const page = "会议纪要".repeat(1_500);
    const isCompacted: boolean[] = [];
    // What the provider counts for each prompt, which grows by 6,000 with every page of 6,000
    // characters. Four fifths of 32,000 are 25,600: 21,000 stays below that and 27,000 is above,
    // so only the last turn compacts.
    for (const input of [9_000, 15_000, 21_000, 27_000]) {
      bench.provider.play({ ...say("读过了"), usage: { input, output: 5 } });
      isCompacted.push(outline(await bench.turn(page)).includes("system compact_boundary"));
    }
    expect(isCompacted).toEqual([false, false, false, true]);
    await bench.turn("然后呢");
    // Three pieces mean that the page stands there twice: two of the four pages are kept word for
    // word, and the rest is left to the summary.
    expect(bench.lastBody().split(page)).toHaveLength(3);
  });

  it("ends a turn that does nothing but ask for one", async () => {
    const bench = await openBench();
    // More calls than the limit lets through, so that the turn ends by the limit after 21 requests
    // and not because the script has run out.
    bench.provider.play(...Array.from({ length: 25 }, () => call("CompactContext")));
    expect((await bench.turn("开始")).at(-1)).toMatchObject({ terminal_reason: "compaction_continuation_limit" });
    expect(bench.provider.requests).toHaveLength(21);
  });

  it("rescues a prompt that was too long, without a word of the failure", async () => {
    const bench = await openBench();
    const tooLong = { refusal: { status: 400, message: "prompt is too long: 210000 tokens > 200000 maximum" } };
    // After the refusal come two summaries, one for what went before and one for the current turn,
    // which is itself too long to be kept. Then the prompt is tried again, and the outline has no
    // error line.
    bench.provider.play(say("一"), tooLong, say("摘要"), say("本轮的摘要"), say("好了"));
    await bench.turn("最早的话");
    const lines = outline(await bench.turn(long));
    expect(lines).toEqual(["system compacting", "system compact_boundary", "say 好了", "result success"]);
  });

  it("on request is skipped, needless, failed or done", async () => {
    const bench = await openBench();
    const compact = async () => outline(await bench.turn(" /compact ")).filter((line) => line !== "system compacting");
    await bench.turn("一");
    expect(await compact()).toEqual(["system compact_skipped", "result success"]);
    await bench.turn("二");
    expect(await compact()).toEqual(["system compact_noop", "result success"]);
    // The long turn takes the first reply, the refusal meets the request for a summary, and the
    // last reply serves the second try. A failed compaction rejects and leaves the session fit for
    // another.
    bench.provider.play(say("三"), { refusal: { status: 401, message: `bad key ${KEY}` } }, say("摘要"));
    await bench.turn(long);
    await expect(compact()).rejects.toThrow("bad key ***");
    expect(await compact()).toEqual(["system compact_boundary", "result success"]);
  });
});

describe("the session's file", () => {
  // Puts broken JSON in the place of one line and leaves the others. Damage there loses the
  // session, unlike a torn last line, which a write that was cut short leaves behind.
  const withoutLine = (index: number) => (file: string) =>
    writeFileSync(file, readFileSync(file, "utf8").split("\n").with(index, "{torn").join("\n"));

  it.each([
    ["gone", (file: string) => rmSync(file)],
    ["empty", (file: string) => writeFileSync(file, "")],
    ["without its header", withoutLine(0)],
    ["damaged in the middle", withoutLine(3)],
  ])("is a lost session when it is %s", async (_name, damage) => {
    const bench = await openBench();
    await bench.turn("一");
    damage(bench.resume!.file!);
    await expect(bench.turn("二")).rejects.toMatchObject({ code: "session_not_found" });
    // The one request is from the first turn: a lost session is reported before the model is
    // asked, and no new one quietly takes its place.
    expect(bench.provider.requests).toHaveLength(1);
  });

  it("still knows what could not be stored while its project was away", async () => {
    const bench = await openBench();
    const stateDirectories = { runtime: `${bench.cwd}-runtime`, session: path.join(bench.cwd, ".riziro/pi") };
    mkdirSync(stateDirectories.session, { recursive: true });
    await bench.turn("问一", { stateDirectories });
    // The shell works out the 42, so 找到42 can only come from the command's output and not from its
    // text. The same command moves the project away, and the session's file with it, in the middle
    // of the turn.
    bench.provider.play(call("bash", { command: `echo 找到$((40 + 2)); mv '${bench.cwd}' '${bench.cwd}-away'` }));
    await expect(bench.turn("问二", { stateDirectories })).rejects.toThrow("项目文件夹已被移走或删除");
    await expect(bench.turn("新的", { stateDirectories, resume: undefined })).rejects.toThrow(
      "项目文件夹已被移走或删除",
    );
    // Nobody may create the folder anew at its old place, where it would stand in the way when the
    // real one comes back.
    expect(existsSync(bench.cwd)).toBe(false);
    renameSync(`${bench.cwd}-away`, bench.cwd);
    await bench.turn("问三", { stateDirectories });
    // Looked for in the request and in the file: what was held back while the project was away
    // must also be written down once it has returned.
    for (const words of ["问一", "问二", "找到42", "问三"]) {
      expect(bench.lastBody()).toContain(words);
      expect(readFileSync(bench.resume!.file!, "utf8")).toContain(words);
    }
  });

  it("goes on after a torn last line, and is found by its id", async () => {
    const bench = await openBench();
    bench.provider.play(say("答一"), say("答二"), say("答三"));
    await bench.turn("问一");
    const { runtimeSessionId, file } = bench.resume!;
    // No rights for the group or for others: 0o600 passes, while 0o644 would leave 0o044.
    if (process.platform !== "win32") expect(statSync(file!).mode & 0o077).toBe(0);
    appendFileSync(file!, '{"type":"mess');
    // Only the id is given, so the file has to be found by it, and the half entry at its end must
    // not spoil what is appended.
    await bench.turn("问二", { resume: { runtimeSessionId } });
    appendFileSync(file!, "\n"); // or it would not be read again
    await bench.turn("问三");
    expect(bench.lastBody()).toMatch(/问一.*答一.*问二.*答二.*问三/);
  });
});

it("takes no more input once a limit is reached", async () => {
  const bench = await openBench();
  const { countReply, reached: reachedLimit } = watchLimits(() => ({ maxTurns: 1 }));
  const spend = vi.fn(countReply);
  bench.provider.play({ ...call("ls"), usage: { input: 10_000, output: 10_000 } });
  bench.decide = async (_tool, updatedInput) => {
    // Queued while the first reply's tool call is being decided, so the limit is already reached
    // when the message would have its turn.
    await bench.adapter.joinTurn(SESSION, queued("还有"), {});
    return { behavior: "allow", updatedInput };
  };
  const takeInstructions = () => "这个文件夹的约定";
  const messages = await bench.turn("看看", { allowance: { spend, reachedLimit }, takeInstructions });
  expect(messages.at(-1)).toMatchObject({
    subtype: "error_max_turns",
    errors: ["已达到 Agent 最大轮次限制（1），已停止后续 prompt、工具调用与排队消息。"],
  });
  expect(spend.mock.calls).toMatchObject([[{ input_tokens: 10_000, output_tokens: 10_000 }, { isWhole: true }]]);
  // Neither the tool's answer nor the queued message nor the folder's instructions lead to a
  // second request.
  expect(bench.provider.requests).toHaveLength(1);
});

it("has answered when the last allowed reply is the answer", async () => {
  const bench = await openBench();
  // The second reply reaches the limit too, but it calls no tool and nothing is left to do, so the
  // turn counts as a success.
  const { countReply, reached: reachedLimit } = watchLimits(() => ({ maxTurns: 2 }));
  bench.provider.play(call("ls"), say("做完了"));
  const messages = await bench.turn("看看", { allowance: { spend: countReply, reachedLimit } });
  expect(messages.at(-1)).toMatchObject({ subtype: "success" });
  expect(bench.provider.requests).toHaveLength(2);
});

it("tells the model the shape of its answer, and fails when it has another", async () => {
  const bench = await openBench();
  const outputFormat = { name: "天气", schema: { required: ["city"] } };
  // Both replies are valid JSON. The second lacks `city`, so it is the comparison with the schema
  // that fails and not the parsing.
  bench.provider.play(say('{"city": "昆明"}'), say("{}"));
  expect((await bench.turn("一", { outputFormat })).at(-1)).toMatchObject({ subtype: "success" });
  expect(bench.lastBody()).toContain("该 JSON 必须符合 「天气」：");
  expect((await bench.turn("二", { outputFormat })).at(-1)).toMatchObject({ errors: ["$.city: 缺少必填字段"] });
});
