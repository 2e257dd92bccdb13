/** Long work on the whole host with both real runtimes: what the model is told, and how it stays inside its window. */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { test } from "vitest";
import type { Script, ScriptStep } from "../../../tools/model-provider";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome({ RIZIRO_RETRY_BASE_MS: "10" });

/**
 * Leaves requests for a summary to the host's `answer`. Without this condition a compaction in the
 * middle of a turn could use up a reply that was meant for the agent.
 */
const reply = (...steps: ScriptStep[]): Script => ({ steps, when: (question) => !question.wantsSummary });
const read = (file_path: string) => ({ call: "Read", with: { file_path } });
const bash = (command: string) => ({ call: "Bash", with: { command } });
const done = reply({ say: "好了" });
const compactionsIn = (messages: SDKMessage[]) =>
  messages.filter((message) => message.type === "system" && message.subtype === "compact_boundary").length;
/**
 * Splitting gives one piece more than there are hits, so a text without the part gives 0.
 */
const timesIn = (text: string, part: string) => text.split(part).length - 1;

/**
 * Makes the folders on the way and returns the full path, which can go straight into a `read`.
 */
function put({ cwd }: AgentHost, name: string, content: string): string {
  mkdirSync(dirname(join(cwd, name)), { recursive: true });
  writeFileSync(join(cwd, name), content);
  return join(cwd, name);
}

const allowAll = ({ page, sessionId }: AgentHost) =>
  page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
const meterOf = ({ page, sessionId }: AgentHost) => page.call("agent:get-context-usage-snapshot", sessionId);
/**
 * With a one-letter name a line has 84 characters: 2 for name and space, 81 of text and a line
 * break. 250 of them make 21,000 characters, or some 5,250 tokens at four characters each.
 */
const page = (name: string) => `${name} ${"lorem ipsum dolor sit amet ".repeat(3)}\n`.repeat(250);

test.concurrent.for(["pi", "claude"] as const)(
  "%s follows a project's instructions, outgrows its window, and keeps its task",
  async (runtime, { expect, onTestFinished }) => {
    const host: AgentHost = await startAgentHost(runtime, {
      project: true,
      model: "riziro-64k",
      // The model can sum up only what it is shown.
      answer(question) {
        // Looks into the request that asks for the summary. The cherries come into the summary
        // only if the task was still in what the host sent, so a compaction that drops it shows
        // later as "摘要：无".
        const knowsTask = JSON.stringify(host.provider.requests.at(-1)!.body).includes("红樱桃");
        return question.wantsSummary ? { steps: [{ say: knowsTask ? "摘要：清点红樱桃" : "摘要：无" }] } : undefined;
      },
    });
    onTestFinished(host.end);
    await allowAll(host);
    put(host, "AGENTS.md", "根目录的约定");
    put(host, ".riziro/profile.md", "樱桃园的来历");
    put(host, "web/CLAUDE.md", "网页目录的约定");
    const inWeb = put(host, "web/src/a.txt", "网页的内容");

    // Two reads in one reply and a third in the next: the first pair meets the web folder's
    // instructions before the model has seen them.
    host.provider.play(reply(read(inWeb), read(inWeb)), reply(read(inWeb)));
    host.provider.play({ ...done, usage: { input: 12_345, output: 67 } });
    await host.turn("请清点仓库里的红樱桃");
    const [first, second, third] = host.asked() as [string, string, string];
    expect(["樱桃园的来历", "根目录的约定", "网页目录的约定"].map((part) => timesIn(first, part))).toEqual([1, 1, 0]);
    // Both reads of the pair are put off, not just the first, and neither lets the content
    // through. The next request has the folder's instructions and, after the repeated read, the
    // content, each once.
    expect([timesIn(second, "请在下一轮收到指令后重试"), timesIn(second, "网页的内容")]).toEqual([2, 0]);
    expect(["根目录的约定", "网页目录的约定", "网页的内容"].map((part) => timesIn(third, part))).toEqual([1, 1, 1]);

    // The two token counts are those the scripted reply reported, and 65,536 is the window of the
    // 64k model.
    const reading = { inputTokens: 12_345, outputTokens: 67, contextWindow: 65_536 };
    expect(host.payloads().findLast((payload) => "contextUsage" in payload)).toMatchObject({ contextUsage: reading });
    await host.restart({ isKilled: true });
    expect(await meterOf(host)).toMatchObject(reading);
    // The first look after the restart may use this file. With it gone, the same reading has to be
    // won from what else the session has kept.
    rmSync(join(host.cwd, ".riziro/sessions", host.sessionId, "messages.jsonl.context-usage.json"));
    expect(await meterOf(host)).toMatchObject(reading);

    // Each page is read in a reply of its own, so the history grows by about 21,000 characters a
    // step and the host gets a chance to compact between requests. The files are written while the
    // list is built.
    const pages = [..."abcdefghij"].map((name) => reply(read(put(host, `${name}.txt`, page(name)))));
    host.provider.play(...pages, done);
    expect(await host.turn("把这些文件都读一遍")).toMatchObject({ outcomeStatus: "completed" });
    const byItself = compactionsIn(await host.log());
    expect(byItself).toBeGreaterThan(0);
    expect(host.asked().at(-1)).toContain("摘要：清点红樱桃");
    // Four characters count as one token, so no request may reach 262,144 characters. This is
    // checked over the requests of the whole turn, not just the last.
    expect(Math.max(...host.asked().map(({ length }) => length / 4))).toBeLessThan(65_536);

    // The reported 30,000 tokens give the meter a known height, which the compaction by hand must
    // bring down.
    host.provider.play(...pages.slice(0, 1), { ...done, usage: { input: 30_000, output: 5 } });
    await host.turn("再读一遍第一个");
    // Counted after the reading turn, so that a compaction the host made by itself there is not
    // taken for the one from `/compact`.
    const before = compactionsIn(await host.log());
    await host.turn("/compact");
    expect(compactionsIn(await host.log())).toBe(before + 1);
    expect(await meterOf(host)).toMatchObject({ contextWindow: 65_536 });
    expect((await meterOf(host))!.inputTokens).toBeLessThan(30_000);
    host.provider.play(done);
    await host.turn("任务是什么");
    expect(host.asked().at(-1)).toContain("摘要：清点红樱桃");
    expect(host.asked().at(-1)).toContain("根目录的约定");
  },
);

test.concurrent("pi sends old results as pointers to files that it may read", async ({ expect, onTestFinished }) => {
  const host = await startAgentHost("pi", { project: true });
  onTestFinished(host.end);
  host.provider.play(...[..."abcdefghijk"].map((name) => reply(read(put(host, `${name}.txt`, page(name))))), done);
  await host.turn("把这些文件都读一遍");
  const sizes = host.asked().map(({ length }) => length);
  // The last request must be over 50,000 characters shorter than the largest, which is more than
  // two whole pages. Merely ceasing to grow would not do.
  expect(sizes.at(-1)).toBeLessThan(Math.max(...sizes) - 50_000);
  // The first pointer in the request stands for the oldest result, page "a", and its file must
  // hold that page uncut.
  const [, file] = /完整输出（\d+ 个字符）已保存到 (.+?)；/.exec(host.asked().at(-1)!)!;
  expect(readFileSync(file!, "utf8")).toBe(page("a"));

  host.provider.play(reply(read(file!)), done);
  await host.turn("再看看第一个");
  // The request is JSON, where a line break is a backslash and an "n". Nearly all of the 250 lines
  // must be found, so the saved file is sent in full this time and not as another pointer.
  expect(timesIn(host.asked().at(-1)!, "\\na lorem")).toBeGreaterThan(240);
});

test.concurrent("the governor proves a task from what pi's tools did", async ({ expect, onTestFinished }) => {
  const host = await startAgentHost("pi");
  onTestFinished(host.end);
  const { sessionId, provider, layout } = host;
  const view = async () => (await host.page.call("agent:get-pi-harness-snapshot", sessionId))!;
  // Appends an event to the session's graph file as one line of JSON, past the host. The host has
  // to pick it up from the file.
  const addToGraph = (type: string, taskId: string, payload: object) =>
    writeFileSync(
      join(layout.agentSessionsDir, `${sessionId}-graph.jsonl`),
      `${JSON.stringify({ type, taskId, timestamp: Date.now(), payload })}\n`,
      { flag: "a" },
    );
  await allowAll(host);

  // The refused request is tried again within the same turn. A plain question settles its goal
  // without making a task, while the harness log keeps count of the one retry.
  provider.play({ refusal: { status: 529, message: "Overloaded" } }, done);
  await host.turn("这个目录里有什么");
  expect(await view()).toMatchObject({ goal: { state: "settled" }, tasks: {} });
  expect(readFileSync(join(layout.agentSessionsDir, `${sessionId}-pi-harness.jsonl`), "utf8")).toContain('"retries":1');

  // The same command serves both times, and only the file decides: `throw 1` makes node exit with
  // 1, while an empty file loads without an error and passes.
  const check = reply(bash("node --test a.test.js"));
  const write = (content: string) => reply({ call: "Write", with: { file_path: "a.test.js", content } });
  provider.play(write("throw 1"), check, done);
  await host.turn("请持续推进，把测试修好。\n@verify: node --test a.test.js");
  const root = (await view()).goal!.activeTaskId!;
  expect(host.asked().at(-1)).toContain(`active: ${root} — 请持续推进，把测试修好`);
  expect((await view()).tasks[root]).toMatchObject({
    assurance: { state: "failed" },
    lastFactSummary: "Bash test failure exit=1",
  });

  // The made-up password is there to be found again: further down the task's subject must reach
  // the model with `[redacted]` in its place.
  addToGraph("task_created", "notes", { subject: "写说明 password=hunter2" });
  provider.play(write(""), check, done);
  await host.turn("再试一次");
  expect(host.asked().at(-1)).toContain("assurance: failed");
  expect((await view()).tasks).toMatchObject({
    [root]: { assurance: { state: "verified" }, execution: { state: "settled" } },
    notes: { shadowCandidate: { canManuallyContinue: true } },
  });

  // The model gives no answer, so the turn stays open until it is stopped. That is why the test
  // waits for one more request and not for the end of a turn.
  provider.play(reply("silence"));
  const asked = host.asked().length;
  await host.page.call("agent:continue-pi-harness-candidate", sessionId, "notes");
  await until(() => host.asked().length > asked);
  expect(host.asked().at(-1)).toMatch(/active: notes.*已就绪的任务：写说明 \[redacted\]/);
  await host.page.call("agent:stop", sessionId);
  expect((await view()).goal).toEqual({ state: "paused", activeTaskId: "notes", pauseReason: "user_stop" });

  // A stop takes the task from nobody, also when the agent had begun with it; nor does the host's sudden end.
  addToGraph("task_status_changed", "notes", { newStatus: "in_progress" });
  // Takes the count of requests anew each time, since those of earlier runs are still in the list
  // and would satisfy the wait at once.
  const goOn = async () => {
    provider.play(reply("silence"));
    const before = host.asked().length;
    await host.page.call("agent:continue-pi-harness-candidate", sessionId, "notes");
    await until(() => host.asked().length > before);
    expect((await view()).tasks["notes"]!.execution).toEqual({ state: "running" });
  };
  await goOn();
  // A sudden end leaves the task "interrupted", not "running", and the same call can take it up
  // again.
  await host.restart({ isKilled: true });
  expect((await view()).tasks["notes"]!.execution).toEqual({ state: "interrupted" });
  await goOn();
  await host.page.call("agent:stop", sessionId);

  // What the person allows now counts, and not what they did when it began.
  await host.page.call("agent:update-session-permission-mode", sessionId, "plan");
  provider.play(done);
  await host.turn("接着做");
  expect(host.asked().at(-1)).toContain("policy: plan");
  await host.page.call("agent:update-session-permission-mode", sessionId, "auto");
  provider.play(done);
  await host.turn("接着做");
  expect(host.asked().at(-1)).toContain("policy: auto");
});
