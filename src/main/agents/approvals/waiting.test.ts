/*
 * Puts tool calls through test approvals and checks what the caller is told, what the ledger and
 * the page hear, and which mode gets stored. A run is opened in a permission mode, a call in it
 * either has an outcome at once or leaves a pending request, and the test then answers as the
 * person or as a parent session and awaits the decision. Runs within a test share one set of
 * approvals, so what is answered in one can bear on the next. Each test starts its own set, so
 * nothing carries over between tests.
 */
import { symlinkSync, utimesSync } from "node:fs";
import { join } from "node:path";
import type { ToolInput } from "@riziro/agent-core/contract";
import type { PermissionMode } from "@riziro/shared/permissions";
import { expect, onTestFinished, test, vi } from "vitest";
import { knowsLinks } from "../../../../tools/testing/wine";
import { fileAt, startTestApprovals } from "./test-approvals";

const gzip = (name: string) => ["Bash", { command: `gzip ${name}` }] as const;
const refusal = (message: string) => ({ behavior: "deny", message });

test("several calls wait at once, and the ledger runs again when the last is answered", async () => {
  const { run, approvals, events } = startTestApprovals();
  const { call, ledger } = run("auto");
  const [one, two] = [await call(...gzip("a")), await call("Bash", { command: "rm ~/b" })];
  expect(approvals.pendingRequests()).toMatchObject([
    { command: "gzip a", dangerLevel: "normal", alwaysAllows: "gzip 命令" },
    { command: "rm ~/b", dangerLevel: "dangerous" },
  ]);

  const answer = { behavior: "allow", alwaysAllow: false } as const;
  // Spread last, each entry replaces one id of an otherwise valid answer, so session, run and
  // request are each shown to be checked. The first call must still be open afterwards, as the
  // next answer goes to it.
  for (const foreign of [{ sessionId: "two" }, { runId: "other" }, { requestId: "other" }]) {
    expect(() => approvals.answer({ kind: "permission", ...one.ids, ...answer, ...foreign })).toThrow();
  }
  approvals.answer({ kind: "permission", ...one.ids, ...answer });
  expect(() => approvals.answer({ kind: "permission", ...one.ids, ...answer })).toThrow("已经结束");
  approvals.answer({ kind: "permission", ...two.ids, ...answer, behavior: "deny" });

  expect([await one.decision, (await two.decision).behavior]).toEqual([
    { behavior: "allow", updatedInput: { command: "gzip a" } },
    "deny",
  ]);
  const [a, b] = [one.ids.requestId, two.ids.requestId];
  // After a is answered b still waits, so the ledger is told of b a second time. Nothing is left
  // after b, and the list ends on its resume.
  expect(ledger).toEqual([`wait ${a}`, `wait ${b}`, `resume ${a}`, `wait ${b}`, `resume ${b}`]);
  // The first two events are the askings; what follows must be one end for each call, in the order
  // of the answers.
  expect(events.slice(2)).toEqual([
    { type: "settled", kind: "permission", requestId: a, behavior: "allow" },
    { type: "settled", kind: "permission", requestId: b, behavior: "deny" },
  ]);
});

test("what a tool deletes for good is marked, and allowed once at a time", async () => {
  const { run, approvals } = startTestApprovals();
  const { ids, request } = await run("auto").call("mcp__own__delete", {});
  expect(request).toMatchObject({ dangerLevel: "dangerous", warning: "删除后无法恢复。", alwaysAllows: undefined });
  // The answer asks for a standing permission although the request offered none. It lets this one
  // call through, and the same tool in the next run is asked about again.
  approvals.answer({ kind: "permission", ...ids, behavior: "allow", alwaysAllow: true });
  expect((await run("auto").call("mcp__own__delete", {})).outcome).toBe("ask");
});

// A told of undefined means that the call goes on waiting. With the cap at auto, a wish for
// bypassPermissions comes out as auto, which still has to ask about gzip; without a cap it becomes
// bypassPermissions and the waiting call is allowed.
test.each<[wanted: string, cap: PermissionMode | undefined, mode: PermissionMode, told: string | undefined]>([
  ["plan", undefined, "plan", "deny"],
  ["bypassPermissions", undefined, "bypassPermissions", "allow"],
  ["bypassPermissions", "auto", "auto", undefined],
  ["acceptEdits", undefined, "auto", undefined],
])("a switch to %s under the cap %s holds for what waits", async (wanted, cap, mode, told) => {
  const { run, approvals } = startTestApprovals();
  const { call, guard } = run("auto", { modeCap: () => cap });
  const { decision } = await call(...gzip("a"));
  // setMode gives back the mode that now holds, which may differ from the one wished for.
  expect(guard.setMode(wanted as PermissionMode)).toBe(mode);
  if (told) expect((await decision).behavior).toBe(told);
  expect(approvals.pendingRequests()).toHaveLength(told ? 0 : 1);
});

test("an abort, a stop and a deletion refuse what waits, and tell the page", async () => {
  const { run, approvals, events } = startTestApprovals();
  const stopped = run("auto");
  const abort = new AbortController();
  // Three runs with one waiting call each, so that the three ways of ending below can be told
  // apart by their messages and kinds.
  const calls = [
    await run("auto").call(...gzip("a"), abort.signal),
    await stopped.call("ExitPlanMode", {}),
    await run("plan").call("AskUserQuestion", { questions: [{}] }),
  ];
  abort.abort();
  stopped.guard.close();
  approvals.forgetSession("one");

  expect(await Promise.all(calls.map(({ decision }) => decision))).toEqual(
    ["操作已中止", "操作已中止", "会话已结束"].map(refusal),
  );
  expect(events.slice(-3)).toMatchObject(
    ["permission", "plan", "question"].map((kind) => ({ type: "settled", kind, behavior: "deny" })),
  );
  // Closing a run goes past the ledger, so the one entry is the wait from the asking and no resume
  // follows it.
  expect(stopped.ledger).toHaveLength(1);
  // A closed run refuses even a plain read, without asking.
  expect((await stopped.call("Read", { file_path: "src/a.ts" })).outcome).toBe("deny");
});

test.each<[string, ToolInput]>([
  ["Bash", { command: "gzip a" }],
  ["AskUserQuestion", { questions: [{ question: "哪个？" }] }],
  ["ExitPlanMode", { plan: "一、二" }],
  ["mcp__own__read", {}],
])("nobody is asked about %s before the runtime waits for them, and then as things stand", async (name, input) => {
  const { run, approvals } = startTestApprovals();
  const question = { question: "可以吗？", options: [{ label: "可以" }], multiSelect: false };
  // Opens the notice for the last row alone, so that its request comes from the notice and the
  // other rows ask on their own account.
  const isOpenFor = (toolName: string) => toolName === "mcp__own__read";
  approvals.addNotice({ isOpenFor, question, agreed() {}, refusal: "", refusalWhenAway: "" });
  const requests = () => approvals.pendingRequests();

  async function begin() {
    const { guard } = run("auto");
    const [needed, possible] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
    // Signals that the guard has got as far as wanting to ask, then holds it there until the test
    // resolves the second promise. Between the two the test can change the run.
    const beforeAsking = () => (needed.resolve(), possible.promise);
    const signal = new AbortController().signal;
    const decision = guard.canUseTool(name, input, { toolUseId: "use", signal, beforeAsking });
    await needed.promise;
    // While the hook is pending the request must not show, or the person could answer a call that
    // the runtime does not wait for yet.
    expect(requests()).toEqual([]);
    return { guard, decision, letAsk: possible.resolve };
  }

  // The run is closed during the hold, so letting the guard go on must end in a refusal and not in
  // a request.
  const stopped = await begin();
  stopped.guard.close();
  stopped.letAsk();
  expect(await stopped.decision).toEqual(refusal("操作已中止"));
  // A switch of mode during the hold counts as well: bypassPermissions frees the command with no
  // request. Other rows are left out because a question or a notice is asked in that mode too.
  if (name === "Bash") {
    const freed = await begin();
    freed.guard.setMode("bypassPermissions");
    freed.letAsk();
    expect((await freed.decision).behavior).toBe("allow");
  }
  expect(requests()).toEqual([]);
  (await begin()).letAsk();
  await vi.waitUntil(() => requests().length === 1);
});

test("a question is asked in every mode, and takes only texts for answers", async () => {
  const { run, approvals } = startTestApprovals();
  // The 7 and the null are no question and no option, and the preview is one character over the
  // 10,000 that are shown. The request drops the first two and cuts the third, while the input
  // handed back to the tool below keeps them as they came.
  const input = {
    questions: [7, { question: "哪个？", options: [{ label: "甲", preview: "长".repeat(10_001) }, null] }],
  };
  const { request, ids, decision } = await run("bypassPermissions").call("AskUserQuestion", input);
  expect(request).toMatchObject({
    questions: [{ question: "哪个？", multiSelect: false, options: [{ label: "甲", preview: "长".repeat(10_000) }] }],
  });
  // The number is turned down with a throw and the request stays open, so the proper answer on the
  // next line still reaches it.
  expect(() => approvals.answer({ kind: "question", ...ids, answers: { "哪个？": 1 as never } })).toThrow();
  approvals.answer({ kind: "question", ...ids, answers: { "哪个？": "甲" } });
  expect(await decision).toEqual({ behavior: "allow", updatedInput: { ...input, answers: { "哪个？": "甲" } } });
});

test("who answers the next morning has their agent know that", async () => {
  const { run, approvals } = startTestApprovals();
  const questions = [{ question: "发吗？", options: [{ label: "是" }] }];
  const { ids, decision } = await run("auto").call("AskUserQuestion", { questions });
  // The clock moves after the question was asked, so the answer falls on another day and gets its
  // date appended. Months count from zero: 4 is May, hence 2030-05-07.
  vi.spyOn(Date, "now").mockReturnValue(new Date(2030, 4, 7, 9).getTime());
  onTestFinished(() => void vi.restoreAllMocks());
  approvals.answer({ kind: "question", ...ids, answers: { "发吗？": "半小时后" } });
  const answers = { "发吗？": "半小时后（回答于 2030-05-07 周二 09:00）" };
  expect(await decision).toMatchObject({ updatedInput: { answers } });
});

test("a plan gets feedback and then approval, within the cap", async () => {
  const { run, approvals, cwd, events, storeMode } = startTestApprovals();
  const { call, guard } = run("plan", { modeCap: () => "auto" });
  await call("Write", { file_path: fileAt(join(cwd, ".context/plan/a.md"), "# 计划"), content: "# 计划" });

  // The first prompt names no tool and is shown with Bash; the second has no prompt text and is
  // dropped.
  const first = await call("ExitPlanMode", { allowedPrompts: [{ prompt: "运行测试" }, { tool: "Bash" }] });
  expect(first.request).toMatchObject({ plan: "# 计划", allowedPrompts: [{ tool: "Bash", prompt: "运行测试" }] });
  approvals.answer({ kind: "plan", ...first.ids, action: "feedback", feedback: "再细一点" });
  // Feedback reaches the agent as a refusal that carries the person's words, and the run stays in
  // plan mode for another try.
  expect([await first.decision, guard.permissionMode()]).toEqual([refusal("再细一点"), "plan"]);

  const second = await call("ExitPlanMode", {});
  approvals.answer({ kind: "plan", ...second.ids, action: "approve_auto" });
  expect(await second.decision).toMatchObject({ behavior: "allow", targetMode: "auto" });
  expect(storeMode.mock.calls).toEqual([["one", "auto", "user"]]);
  // The askings and ends are filtered out. Leaving plan mode has to be told before the new mode.
  expect(events.filter(({ type }) => type !== "asked" && type !== "settled")).toMatchObject([
    { type: "enter_plan_mode" },
    { type: "plan_mode_changed", active: true, source: "initial" },
    { type: "plan_mode_changed", active: false, source: "permission" },
    { type: "permission_mode_changed", mode: "auto" },
  ]);
});

test("the plan that an earlier turn has written is shown, and nothing that a link in its place leads to", async () => {
  const { run, cwd, homeDir } = startTestApprovals();
  const earlier = fileAt(join(cwd, ".context/plan/a.md"), "# 旧计划");
  // Sets the older file's time to one second after the epoch, so that b.md is clearly the newest
  // plan.
  utimesSync(earlier, 1, 1);
  fileAt(join(cwd, ".context/plan/b.md"), "# 计划");
  const shown = async () => ((await run("plan").call("ExitPlanMode", {})).request as { plan?: string }).plan;
  expect(await shown()).toMatch(/^计划文件 b\.md，写于 .+：\n\n# 计划$/);
  if (!knowsLinks) return;
  // The link is the latest entry in the folder, yet the text shown must still be that of b.md. The
  // old plan would not pass either, since "# 旧计划" does not contain "# 计划".
  symlinkSync(fileAt(join(homeDir, "日记.md"), "私事"), join(cwd, ".context/plan/c.md"));
  expect(await shown()).toContain("# 计划");
});

test("from a chat the person releases a session that is in plan mode, and only that", async () => {
  const { run, approvals, storeMode } = startTestApprovals();
  const planned = run("plan", { asksInReply: true });
  const { ids, decision } = await planned.call("ExitPlanMode", { plan: "一、二" });
  approvals.answer({ kind: "plan", ...ids, action: "approve_edit" });
  expect((await decision).behavior).toBe("allow");
  expect([planned.guard.permissionMode(), storeMode.mock.calls]).toEqual(["auto", [["one", "auto", "user"]]]);

  const ownPlan = run("auto", { asksInReply: true });
  await ownPlan.call("EnterPlanMode", {});
  // This run began in auto and its agent entered plan mode itself, so leaving it is refused
  // outright. The second round shows that asking again does not help.
  for (const _ of [1, 2]) expect((await ownPlan.call("ExitPlanMode", { plan: "一、二" })).outcome).toBe("deny");
});

test("an approval that the ledger cannot follow changes no mode", async () => {
  const { run, approvals, storeMode } = startTestApprovals();
  // A failing resume turns the approval into a refusal inside settle. The mode may change only on
  // the decision that comes back from there, so the run stays in plan and nothing is stored.
  const resume = () => {
    throw new Error("磁盘已满");
  };
  const { call, guard } = run("plan", { ledger: { wait() {}, resume } });
  const { ids, decision } = await call("ExitPlanMode", {});
  approvals.answer({ kind: "plan", ...ids, action: "approve_edit" });
  expect(await decision).toEqual(refusal("计划审批恢复记账失败：磁盘已满"));
  expect([guard.permissionMode(), storeMode.mock.calls]).toEqual(["plan", []]);
});

test("while the agent plans of its own accord nothing is changed, until the person approves the plan", async () => {
  const { run, approvals, storeMode } = startTestApprovals();
  const { call, guard } = run("auto");
  const edit = ["Edit", { file_path: "src/a.ts", old_string: "", new_string: "x" }] as const;
  const waiting = await call(...gzip("a"));
  expect((await call("EnterPlanMode", {})).outcome).toBe("allow");
  // Entering plan mode also refuses the command that was already waiting, and a later edit is
  // refused without asking.
  expect([(await waiting.decision).behavior, (await call(...edit)).outcome]).toEqual(["deny", "deny"]);
  expect(guard.permissionMode()).toBe("plan");
  // Its turn may end before that, with a question.
  const asking = run("auto");
  await asking.call("EnterPlanMode", {});
  asking.guard.close();
  // Two runs have entered plan mode by now but one was closed, so the single entry shows that the
  // mode is stored when a run ends while still planning, not on entering.
  expect(storeMode.mock.calls).toEqual([["one", "plan", "agent"]]);

  const { ids, decision } = await call("ExitPlanMode", { plan: "改一行" });
  approvals.answer({ kind: "plan", ...ids, action: "approve_edit" });
  await decision;
  expect([(await call(...edit)).outcome, guard.permissionMode()]).toEqual(["allow", "auto"]);
});

test("in bypass the agent enters and leaves plan mode without asking", async () => {
  const { run, events } = startTestApprovals();
  const { call } = run("bypassPermissions");
  for (const name of ["EnterPlanMode", "ExitPlanMode"]) expect((await call(name, {})).outcome).toBe("allow");
  // The arrays must be equally long, so these two events also prove that no request was sent to
  // the page.
  expect(events).toMatchObject([true, false].map((active) => ({ type: "plan_mode_changed", active, source: "tool" })));
});

// Holds a parent to what it may do itself. In auto it cannot approve the child's gzip until the
// person has given it a standing permission for gzip commands, which "gzip own" brings about and
// which then covers "gzip a".
test.each<[PermissionMode, parentsOwn: string | undefined, isAnswered: boolean]>([
  ["auto", undefined, false],
  ["auto", "gzip own", true],
  ["plan", undefined, false],
  ["bypassPermissions", undefined, true],
])("a parent in the mode %s that may itself run %s allows its child that: %s", async (mode, own, isAnswered) => {
  const { run, approvals } = startTestApprovals();
  const parent = run(mode, { sessionId: "parent", runId: "of parent" });
  if (own) {
    const { ids } = await parent.call("Bash", { command: own });
    const asked = { ...ids, sessionId: "parent", runId: "of parent" };
    approvals.answer({ kind: "permission", ...asked, behavior: "allow", alwaysAllow: true });
  }
  const { ids, decision } = await run("auto").call(...gzip("a"));
  const answer = (behavior: "allow" | "deny") => approvals.answerAsParent("parent", ids, { behavior }).answered;
  expect(answer("allow")).toBe(isAnswered);
  if (isAnswered) expect((await decision).behavior).toBe("allow");
  else expect([approvals.pendingRequests().length, answer("deny")]).toEqual([1, true]);
});

test("a parent answers every question of its child, or none, and two that read the same are two", async () => {
  const { run, approvals } = startTestApprovals();
  run("auto", { sessionId: "parent", runId: "of parent" });
  const questions = ["甲？", "甲？"].map((question) => ({ question, options: [{ label: "好" }] }));
  const { ids, decision } = await run("auto").call("AskUserQuestion", { questions });
  const answer = (answers: Record<string, string>) => approvals.answerAsParent("parent", ids, { answers });
  // Answers are keyed by the question's text, so the second of two equal questions is renamed
  // "甲？（2）". One answer does not fill both, and the note names the one that is lacking.
  expect(answer({ "甲？": "好" })).toMatchObject({
    answered: false,
    note: expect.stringContaining("还缺：「甲？（2）」"),
  });
  const answers = { "甲？": "好", "甲？（2）": "不" };
  expect(answer(answers)).toEqual({ answered: true });
  expect(await decision).toMatchObject({ updatedInput: { answers, questions: [{}, { question: "甲？（2）" }] } });
  // A late answer from a parent comes back as not answered, where the person's own late answer
  // throws.
  expect(answer(answers).answered).toBe(false);
});

test.each<[PermissionMode, isApproved: boolean]>([
  ["auto", false],
  ["bypassPermissions", true],
])("a parent in the mode %s approves its child's plan: %s", async (mode, isApproved) => {
  const { run, approvals, storeMode } = startTestApprovals();
  run(mode, { sessionId: "parent", runId: "of parent" });
  const { call, guard } = run("plan", { modeCap: () => mode });
  const first = await call("ExitPlanMode", { plan: "一、二" });
  // Refusing with feedback is open to a parent in both modes; approving, tried next, takes
  // bypassPermissions.
  expect(approvals.answerAsParent("parent", first.ids, { behavior: "deny", feedback: "先写测试" }).answered).toBe(true);
  expect(await first.decision).toEqual(refusal("先写测试"));
  const second = await call("ExitPlanMode", { plan: "二、一" });
  expect(approvals.answerAsParent("parent", second.ids, { behavior: "allow" }).answered).toBe(isApproved);
  expect([guard.permissionMode(), approvals.pendingRequests().length]).toEqual(isApproved ? [mode, 0] : ["plan", 1]);
  // The child may change its mode for the run, but a parent's approval is not written to the
  // session as the person's is.
  expect(storeMode).not.toHaveBeenCalled();
});

test("a child is held to its parent's mode as it is now, and has no plan of its own to be approved", async () => {
  const { run } = startTestApprovals();
  let cap: PermissionMode = "bypassPermissions";
  // The cap is a function and is read anew at each call, so changing the variable between calls
  // moves the same run from allow to ask to deny.
  const { call } = run("bypassPermissions", { modeCap: () => cap });
  expect((await call(...gzip("a"))).outcome).toBe("allow");
  cap = "auto";
  expect((await call(...gzip("b"))).outcome).toBe("ask");
  cap = "plan";
  expect((await call(...gzip("c"))).outcome).toBe("deny");
  expect(await (await call("ExitPlanMode", { plan: "一、二" })).decision).toEqual(
    refusal(expect.stringContaining("最终回复") as string),
  );
});

test("what the person has to know before a tool is asked once, in every mode, and only they agree", async () => {
  const { run, approvals } = startTestApprovals();
  let isOpen = true;
  const options = [{ label: "可以" }, { label: "不用" }];
  approvals.addNotice({
    isOpenFor: (toolName) => isOpen && toolName === "BrowserNewTab",
    question: { question: "可以用浏览器吗？", options, multiSelect: false },
    // Agreement closes the notice by clearing isOpen, after which isOpenFor no longer holds any
    // tool back.
    agreed: () => (isOpen = false),
    refusal: "没有同意",
    refusalWhenAway: "没有人在",
  });
  const open = ["BrowserNewTab", {}] as const;
  const answer = (request: object, text: string) =>
    approvals.answer({ kind: "question", ...request, answers: { "可以用浏览器吗？": text } } as never);

  const refused = run("bypassPermissions");
  const first = await refused.call(...open);
  const [asked] = approvals.pendingRequests();
  // A notice is for the person alone: the parent's answer is turned down although its text is one
  // of the options.
  expect(approvals.answerAsParent("parent", asked!, { answers: { "可以用浏览器吗？": "可以" } })).toMatchObject({
    answered: false,
  });
  answer(first.ids, "不用");
  expect(await first.decision).toEqual(refusal("没有同意"));
  // The refusal is remembered for this run, so the same call gets it again with no new request.
  // The later run is asked afresh.
  expect(await (await refused.call(...open)).decision).toEqual(refusal("没有同意"));

  const unattended = run("bypassPermissions", { isUnattended: true });
  expect(await (await unattended.call(...open)).decision).toEqual(refusal("没有人在"));

  const { call, guard } = run("bypassPermissions");
  const one = await call(...open);
  // A second call to the same tool while the question is open. It joins that question, and one
  // agreement has to free both.
  const beside = guard.canUseTool(...open, { toolUseId: "beside", signal: new AbortController().signal });
  // Gives the second call a turn of the event loop, in which a request of its own would have shown
  // up.
  await new Promise(setImmediate);
  expect(approvals.pendingRequests()).toHaveLength(1);
  answer(one.ids, "嗯？");
  // Neither yes nor no: it is asked once more.
  await vi.waitUntil(() => approvals.pendingRequests().length === 1);
  // Free wording counts as agreement too; this text is not one of the labels.
  answer(approvals.pendingRequests()[0]!, "好的，用吧");
  for (const decision of [one.decision, beside]) expect((await decision).behavior).toBe("allow");
});
