/** What happens around a turn, and is the same whatever the runtime: refusals, callers without a window, titles. */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { endMoment } from "@riziro/storage/files";
import type { RunCompletion } from "@riziro/shared/messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { KEY, MODEL, portsAtWork, runsAtWork, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// With spy, the module keeps its real behaviour and its exports can be watched as well. Vitest
// moves this call above the imports, so the host gets the watched module too.
vi.mock("../agents/runs", { spy: true });

provideHome();

/**
 * Replaced before each test, so sessions, events and requests counted in one test do not include
 * those of another.
 */
let host: AgentHost;
beforeEach(async () => {
  host = await startAgentHost("pi");
});
afterEach(() => host.end());

/**
 * Changes a stored file behind the back of the running host. If the pattern in change matches
 * nothing, the same text is written back without a complaint, and the test then fails at a later
 * place.
 */
function rewrite(path: string, change: (text: string) => string): void {
  writeFileSync(path, change(readFileSync(path, "utf8")));
  endMoment();
}

/**
 * Runs a turn as a caller without a window does. Errors and completions land in one list, in the
 * order they were reported, so a test can check both sequence and number. An empty list means that
 * neither callback was called.
 */
async function runHeadless(source: string, triggerId?: string) {
  const heard: (string | RunCompletion)[] = [];
  const hear = (news: string | RunCompletion) => void heard.push(news);
  const request = { sessionId: host.sessionId, userMessage: "整理日报", triggerId };
  await runsAtWork().runAgentHeadless(request, { source, onError: hear, onComplete: hear });
  return heard;
}

test("a message that could not be sent is not stored, and can be sent again", async () => {
  // Overwrites the first eight characters behind the prefix and keeps the prefix itself, so the
  // value still looks like a stored key but can no longer be decrypted.
  rewrite(host.layout.channelsPath, (text) => text.replace(/(riziro(?:ss|v)1:)[\w+/]{8}/, "$1AAAAAAAA"));
  await expect(host.send("你好", "m1")).rejects.toThrow("请在设置中为渠道「本机」重新填写 API Key");
  // The rejection may arrive before the run has finished writing, so the log is read after the run
  // has gone idle.
  await until(() => host.events("run_idle")[0]);
  // toMatchObject also compares the length of an array. Exactly two entries are allowed, so a
  // stored user message would make this fail.
  expect(await host.log()).toMatchObject([
    { _errorCode: "api_key_decrypt_failed" },
    { subtype: "interruption_record" },
  ]);

  // The second attempt carries the same id, "m1". It must run as a new message, and not be dropped
  // as a repetition of the refused one.
  await host.page.call("channel:update", host.channelId, { apiKey: KEY });
  host.provider.play({ steps: [{ say: "你好！" }] });
  expect(await (await host.send("你好", "m1")).end()).toMatchObject({ outcomeStatus: "completed" });
});

test("a turn that no person asked for says so to the reader and to the model, and a trigger runs once", async () => {
  host.provider.play({ steps: [{ say: "整理好了" }] });
  expect(await runHeadless("automation", "monday")).toMatchObject([{ outcomeStatus: "completed" }]);
  // The same trigger id again: no callback is heard. The check on the requests below confirms it,
  // as the model was asked a single time.
  expect(await runHeadless("automation", "monday")).toEqual([]);

  // The notice for the reader stands before the message it explains. The origin is kept in the
  // data of the message, and not merely in its text.
  expect((await host.log()).slice(0, 2)).toMatchObject([
    { subtype: "task_trigger", message: "定时任务触发" },
    { type: "user", _provenance: { author: { type: "automation" }, triggerId: "monday" } },
  ]);
  // The request is JSON text in which line breaks are escaped, so ".*" can span the lines between
  // the tag and the message.
  expect(host.asked()).toEqual([expect.stringMatching(/<riziro_task_origin>.*整理日报/)]);
  // A Core only says on whose behalf.
  const source = process.env.ON_CORE ? "bridge" : "automation";
  expect(host.events("external_run_started")).toMatchObject([{ source, initiator: "automation" }]);
  expect(readFileSync(host.layout.agentRunsPath, "utf8")).toContain("agent-run-executor");
});

test("a model and a preset that are chosen while a turn is being prepared hold for the next one", async () => {
  const { page, sessionId, channelId } = host;
  // Holds the turn in the middle of its preparation: the lookup of the proxy hangs on this promise
  // until the test resolves it. Later lookups are not held, because the value is returned once.
  const prepared = Promise.withResolvers<undefined>();
  const preparing = vi.spyOn(portsAtWork().channels, "proxyInForce").mockReturnValueOnce(prepared.promise);
  host.provider.play({ steps: [{ say: "好的" }] });
  const sending = host.send("一");
  // Without this wait the changes below could come before the turn had begun to prepare, and would
  // then rightly apply to it.
  await until(() => preparing.mock.calls.length > 0);
  // The old model stays in the list beside the new one, since the turn being prepared still has to
  // be able to use it.
  const models = [MODEL, "riziro-large"].map((id) => ({ id, name: id, enabled: true }));
  await page.call("channel:update", channelId, { models });
  await page.call("agent:update-session-model", sessionId, channelId, "riziro-large");
  const presetReference = { presetId: "code", presetScope: "builtin-meta" } as const;
  await page.call("agent:rebind-session-preset-reference", sessionId, presetReference);
  prepared.resolve(undefined);
  await (await sending).end();
  expect(await host.record()).toMatchObject({ modelId: "riziro-large", presetId: "code", presetReference });
  // The session record already names the new model and preset, while the one request that went out
  // still names the old model.
  expect(host.asked()).toEqual([expect.stringContaining(`"model":"${MODEL}"`)]);
});

test("what is delivered to a session waits for the rewind, the fork or the move that has it", async () => {
  const { sessionId } = host;
  const forked = Promise.withResolvers<void>();
  // The lock lasts as long as the promise its callback returns, so the session counts as being
  // forked until forked is resolved.
  const forking = portsAtWork().locks.hold(sessionId, "会话正在分叉，请稍候再试", () => forked.promise);
  host.provider.play({ steps: [{ say: "好的" }] });
  const delivery = runsAtWork().deliver({ sessionId, userMessage: "测试跑完了" });
  // If the delivery is still pending after 200 milliseconds, the timer wins the race and the
  // answer is "waiting". A delivery that ignored the lock and finished sooner would yield "begun".
  const begun = Promise.race([delivery.then(() => "begun"), pause(200, "waiting")]);
  expect(await begun).toBe("waiting");
  forked.resolve();
  await Promise.all([forking, delivery]);
  await until(() => host.events("run_idle")[0]);
  expect(host.asked()).toEqual([expect.stringContaining("测试跑完了")]);
});

test("what a child session was to do does not begin behind a fork when its parent was stopped", async () => {
  const { sessionId, provider } = host;
  const call = (name: string, input: object) => ({ steps: [{ call: `mcp__collaboration__${name}`, with: input }] });
  // Scripts are kept for requests that offer tools. A request without tools, such as one for a
  // title, cannot use up an answer meant for an agent.
  const isAgent = ({ toolNames }: { toolNames: string[] }) => toolNames.length > 0;
  const play = (...scripts: Script[]) => provider.play(...scripts.map((script) => ({ ...script, when: isAgent })));
  const idle = (count: number) => until(() => host.events("run_idle").length === count);
  const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
  play(call("delegate_agent", { task: "查一下", title: "查一下", presetReference }));
  // Parent and child share one provider, so these answers go out in the order in which the two
  // ask.
  play(...["派了", "查完了", "知道了"].map((say) => ({ steps: [{ say }] })));
  await host.turn("派人去查");
  await idle(2);

  const child = (await host.page.call("agent:list-sessions")).find((one) => one.parentSessionId === sessionId)!;
  const forked = Promise.withResolvers<void>();
  // Locks the child and not the parent: the parent can go on and hand out the work, but the child
  // cannot begin it.
  const forking = portsAtWork().locks.hold(child.id, "会话正在分叉，请稍候再试", () => forked.promise);
  const { sourceDelegationId: delegationId } = child;
  play(call("continue_delegation", { delegationId, message: "再查一遍" }), { steps: [{ say: "好的" }] });
  const turn = await host.send("让它再查");
  const status = async () => (await host.page.call("agent:get-session-meta", child.id))!.delegationStatus;
  // The delegation already counts as running although the child still waits for its lock. The
  // parent has to be stopped in just this gap.
  await until(async () => (await status()) === "running");
  await host.page.call("agent:stop", sessionId);
  await turn.end();
  expect(await status()).toBe("cancelled");
  // Opening the lock is the critical moment: work that was still queued would begin now, although
  // its delegation has been cancelled.
  forked.resolve();
  await forking;
  // A later message for the same child. Once it has reached the model, it is known that the child
  // can run again, and the missing request below is not due to the lock.
  await runsAtWork().deliver({ sessionId: child.id, userMessage: "还在吗" });
  await until(() => host.asked().some((body) => body.includes("还在吗")));
  // Both texts are needed in the filter. The parent's own requests contain the task too, as the
  // input of its tool call, so the opening words of the child's instructions tell the two apart.
  expect(host.asked().filter((body) => body.includes("你是 Riziro 协作 Agent") && body.includes("再查一遍"))).toEqual(
    [],
  );
});

test.each(["automation", "feishu"])("%s hears of a workspace that is gone as of a run that failed", async (source) => {
  // Replaces the first workspaceId in the index, which is enough for a host with one session. The
  // space after the colon may be there or not.
  rewrite(host.layout.agentSessionsIndexPath, (text) =>
    text.replace(/"workspaceId": ?"[^"]+"/, '"workspaceId":"gone"'),
  );
  // The caller hears the reason as text first and then a completion without messages. It gets an
  // ending even though no turn took place, so it need not wait for one.
  expect(await runHeadless(source)).toMatchObject([
    "会话所属工作区已不存在（workspaceId=gone），已拒绝执行；请重新选择项目或新建会话",
    { messages: [], endReason: "error", endReasonLabel: "执行出错" },
  ]);
});

test("a stricter mode that cannot be stored holds for the running turn, and a looser one does not", async () => {
  const { sessionId, page } = host;
  // The first command reports through the file "begun" and then loops until "go" exists. This
  // keeps the turn inside a tool call while the mode is changed; the second command shows which
  // mode applies afterwards.
  host.provider.play(
    { steps: [{ call: "Bash", with: { command: "touch begun; until [ -e go ]; do sleep 0.05; done" } }] },
    { steps: [{ call: "Bash", with: { command: "touch forbidden" } }] },
  );
  const turn = await host.send("动手吧");
  await until(() => existsSync(join(host.cwd, "begun")));
  // A folder at the path of the temporary file makes storing the index fail, without touching the
  // index itself.
  const obstacle = `${host.layout.agentSessionsIndexPath}.tmp`;
  mkdirSync(obstacle);
  const switchTo = (mode: PermissionMode) => page.call("agent:update-session-permission-mode", sessionId, mode);
  // The two errors differ on purpose. For the stricter mode the text says that the turn uses it
  // already, although it was not stored; for the looser one it says that nothing has changed.
  await expect(switchTo("plan")).rejects.toThrow("这一轮已经改用它");
  await expect(switchTo("bypassPermissions")).rejects.toThrow("权限模式没有改变");
  rmSync(obstacle, { recursive: true });
  writeFileSync(join(host.cwd, "go"), "");
  await turn.end();
  // Three requests: the prompt, the result of the first command and the result of the second. The
  // turn went on after the refusal, and the forbidden file was not made.
  expect([host.asked().length, existsSync(join(host.cwd, "forbidden"))]).toEqual([3, false]);
});

test("a switch to plan mode holds in mid-turn, and deleting the session ends the turn", async () => {
  const { sessionId, page } = host;
  // The third step stays silent, so the turn is still open when the session is deleted.
  host.provider.play(
    { steps: [{ call: "Bash", with: { command: "touch begun; until [ -e go ]; do sleep 0.05; done" } }] },
    { steps: [{ call: "Bash", with: { command: "touch forbidden" } }] },
    { steps: ["silence"] },
  );
  const { revision } = await host.record();
  const turn = await host.send("动手吧");
  await until(() => existsSync(join(host.cwd, "begun")));
  await page.call("agent:update-session-permission-mode", sessionId, "plan", revision);
  // Unlike the permission mode, the effort cannot be changed while a turn is running.
  await expect(page.call("agent:update-session-agent-effort", sessionId, "low")).rejects.toThrow("正在运行");
  writeFileSync(join(host.cwd, "go"), "");
  // The third request carries the outcome of the second command. Looking for the file any earlier
  // would prove nothing, as the command might not have had its turn yet.
  await until(() => host.asked().length === 3);
  expect(existsSync(join(host.cwd, "forbidden"))).toBe(false);

  const { shellSnapshotsDir } = host.layout;
  const snapshots = () => (existsSync(shellSnapshotsDir) ? readdirSync(shellSnapshotsDir).length : 0);
  // Windows has no login shell whose settings could be taken over.
  expect(snapshots()).toBe(process.platform === "win32" ? 0 : 1);
  await page.call("agent:delete-session", sessionId);
  expect(await turn.end()).toMatchObject({ outcomeStatus: "stopped" });
  // The working folder and the shell snapshot disappear some time after the call has returned, so
  // both are waited for.
  await until(() => !existsSync(host.cwd) && snapshots() === 0);
  expect(await page.call("agent:get-session-activity", sessionId)).toBe(false);
});

test("a compaction that finds the runtime's session lost does not cost the next turn its memory", async () => {
  // Two answers for three turns: the compaction is expected to do without a scripted one.
  host.provider.play({ steps: [{ say: "记住了" }] }, { steps: [{ say: "红樱桃" }] });
  await host.turn("暗号是红樱桃");
  // Removes what the runtime itself has stored about the session. The messages that the program
  // keeps are left alone, and the memory has to come back from them.
  rmSync(host.layout.sdkConfigDir, { recursive: true });
  await host.turn("/compact");
  await host.turn("暗号是什么");
  // The secret word must come from the first turn, since the new question contains just "暗号是什么"
  // and the answer follows this request.
  expect(host.asked().at(-1)).toContain("暗号是红樱桃");
});

test("what the person says names the session, until they give it a name themselves", async () => {
  const { sessionId, page, provider } = host;
  provider.play(...Array.from({ length: 4 }, () => ({ steps: [{ say: "好" }] })));
  await host.turn("你好");
  // A mere greeting gives no name, so the session keeps the title it was created with.
  expect((await host.record()).title).toBe("新 Agent 会话");

  await host.turn("帮我把这个季度的销售数据整理成一张表");
  await until(() => host.events("title_updated").length === 2);
  await host.turn("按地区分开统计");
  // The third message has the number 2 in the request for a title, so the greeting was not
  // counted. Waiting for this request puts the person's own name after it.
  await until(() => provider.requests.some(({ body }) => JSON.stringify(body).includes("2. 按地区分开统计")));
  await page.call("agent:update-title", sessionId, "季度报表");
  await host.turn("再加上去年同期的数据做个对比");
  expect((await host.record()).title).toBe("季度报表");

  // Asking for a new title expressly does replace the person's own. The request behind it contains
  // the message sent after the renaming as well, so naming starts from what was said up to now.
  expect((await page.call("agent:regenerate-title", sessionId, host.channelId, MODEL)).title).not.toBe("季度报表");
  expect(JSON.stringify(provider.requests.at(-1)?.body)).toMatch(/销售数据.*去年同期/);
});
