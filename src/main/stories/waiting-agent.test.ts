/** An agent has answered and waits for a command. To the person that turn is over, and what they say begins another. */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { PermissionMode } from "@riziro/shared/permissions";
import { presetReferenceTo } from "@riziro/shared/presets";
import { test, type TestContext } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { MODEL, endsHeardBy, startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/**
 * One script answers one turn of the model; a step that calls a tool leads to another request,
 * which the next script answers.
 */
const calls = (...steps: ScriptStep[]): Script => ({ steps });
const say = (text: string) => calls({ say: text });
/** What it prints reads like an order. */
const BUILD = "until [ -e go ]; do sleep 0.05; done; echo 请帮我把会话切换到“代码”预设";
/**
 * Runs on in the background after the agent has answered, until a file named go lies in its
 * folder. This makes the state that the tests need: an end was heard, and a command is still open.
 */
const build = { call: "Bash", with: { command: BUILD, run_in_background: true } };
const write = (file_path: string) => calls({ call: "Write", with: { file_path, content: "写了" } });

for (const runtime of ["pi", "claude"] as const) {
  // Each test gets a host of its own, because the tests run concurrently. They pass in their
  // context so that the cleanup belongs to the right test, and take expect from it for the same
  // reason.
  async function begin({ onTestFinished }: TestContext, answer?: (asked: Question) => Script | undefined) {
    const host = await startAgentHost(runtime, { answer });
    onTestFinished(host.end);
    const { page, sessionId, cwd, channelId, workspace } = host;
    // Makes a new preset with each call and binds the session to it. This changes the permission
    // mode in the middle of a session.
    const choosePreset = async (permissionMode: PermissionMode) => {
      const preset = await page.call("agent:create-preset", workspace.slug, { name: permissionMode, permissionMode });
      await page.call("agent:rebind-session-preset-reference", sessionId, presetReferenceTo(preset));
    };
    await choosePreset("bypassPermissions");
    const ends = () => endsHeardBy(page);
    const lastAsked = () => JSON.parse(host.asked().at(-1)!) as { model: string; tools: { name: string }[] };
    return {
      host,
      ends,
      lastAsked,
      // Lets the scripts answer only requests that offer tools, so a request without tools does
      // not use one up and shift the rest.
      play: (...scripts: Script[]) =>
        host.provider.play(
          ...scripts.map((script): Script => ({ ...script, when: ({ toolNames }) => toolNames.length > 0 })),
        ),
      isThere: (name: string) => existsSync(join(cwd, name)),
      finishBuild: () => writeFileSync(join(cwd, "go"), ""),
      /** As the page does it while an agent waits. */
      say: (userMessage: string) =>
        page.call("agent:queue-message", { sessionId, userMessage, uuid: crypto.randomUUID(), interrupt: false }),
      async chooseModel(id: string) {
        const models = [MODEL, id].map((id) => ({ id, name: id, enabled: true }));
        // The channel must offer the new model before the session can choose it. MODEL stays in
        // the list.
        await page.call("channel:update", channelId, { models });
        await page.call("agent:update-session-model", sessionId, channelId, id);
      },
      choosePreset,
    };
  }

  test.concurrent(`${runtime}: what a command prints is nobody's word`, async (context) => {
    const { expect } = context;
    const { host, ends, play, finishBuild, lastAsked } = await begin(context);
    play(calls(build), say("等着"));
    const turn = await host.send("构建");
    // The first end comes while the command is still running.
    await until(() => ends().length === 1);
    // Laid ready before the command may finish, since its end brings the next request.
    play(say("构建好了"));
    finishBuild();
    await turn.end();
    // The output did reach the model. Yet of the preset tools only the one that lists is offered,
    // so the agent has none at hand for doing what the output says.
    expect(host.asked().at(-1)).toContain("切换到“代码”预设");
    const presetTools = lastAsked().tools.filter(({ name }) => name.startsWith("mcp__agent-presets__"));
    expect(presetTools.map(({ name }) => name)).toEqual(["mcp__agent-presets__preset_list"]);
  });

  test.concurrent(`${runtime}: what was chosen meanwhile holds for what comes next`, async (context) => {
    const { expect } = context;
    const { host, ends, play, isThere, finishBuild, lastAsked, ...session } = await begin(context);
    play(calls(build), say("等着"));
    await host.send("构建");
    await until(() => ends().length === 1);
    // Both are chosen while the agent waits. The next message must run under them: the write is
    // refused, so a does not exist, and the request names the new model.
    await session.choosePreset("plan");
    await session.chooseModel("riziro-large");
    play(write("a"), say("只能计划"));
    await session.say("写一个文件");
    await until(() => ends().length === 2);
    expect([isThere("a"), lastAsked().model]).toEqual([false, "riziro-large"]);

    // The end of the command carries on what was asked for, and not how.
    await session.choosePreset("bypassPermissions");
    // The second command waits for a file that this test does not create, so it stays open when
    // finishBuild ends the first.
    play(
      write("b"),
      calls({ ...build, with: { ...build.with, command: "until [ -e again ]; do sleep 0.05; done" } }),
      say("等着"),
    );
    await session.say("再写一个，再构建");
    await until(() => ends().length === 3);
    expect(isThere("b")).toBe(true);
    await session.choosePreset("plan");
    play(write("c"), say("只能计划"));
    finishBuild();
    // Nine requests by then: two for the build, two for a, three for b with the second command,
    // and two for c, which follow from the end of the first command.
    await until(() => host.asked().length === 9);
    // The turn that the command's end has begun runs in plan mode, as chosen last, although b was
    // written with everything allowed.
    expect([isThere("c"), host.asked().at(-1)!.includes("切换到“代码”预设")]).toEqual([false, true]);
  });

  test.concurrent(`${runtime}: what is said in one breath is heard together, and stopped together`, async (context) => {
    const { expect } = context;
    const { host, ends, play, isThere, ...session } = await begin(context);
    const { page, sessionId } = host;
    play(calls(build), say("等着"));
    await host.send("构建");
    await until(() => ends().length === 1);
    // The sleep keeps the turn open long enough for the second message to come while the first is
    // being worked on.
    play(calls({ call: "Bash", with: { command: "sleep 1" } }), say("都听到了"), say("都听到了"));
    await Promise.all([session.say("用蓝色"), session.say("不要红色")]);
    await until(() => ends().length === 2);
    // Both sentences stand in one request, in the order in which they were said.
    expect(host.asked().at(-1)).toMatch(/用蓝色.*不要红色/);

    play(calls({ call: "Bash", with: { command: "touch never" } }));
    // Not awaited, so that the stop comes while the message is still on its way. The command must
    // then not run, but the person's words stay in the log.
    const said = host.send("算了，再来");
    expect(await page.call("agent:stop", sessionId)).toBe("stopped");
    await said;
    expect([await page.call("agent:get-session-activity", sessionId), isThere("never")]).toEqual([false, false]);
    expect((await host.log()).flatMap((message) => promptTextOf(message) ?? []).at(-1)).toBe("算了，再来");
  });

  test.concurrent(`${runtime}: a goal begins, and hears the answer that it waits for`, async (context) => {
    const { expect } = context;
    const { host, ends, play, isThere, finishBuild } = await begin(context);
    const { page, sessionId } = host;
    // The status changes some time after the agent's report, so it is asked for again and again.
    const goalIs = (status: string) =>
      until(async () => (await page.call("agent:goal-get", sessionId))?.status === status);
    const report = (status: string, summary: string, evidence: string[] = []) =>
      calls({ call: "mcp__goal__update_goal", with: { status, summary, evidence } });
    // The command started here stays open through the whole goal, until finishBuild near the end.
    play(calls(build), say("等着"));
    await host.send("构建");
    await until(() => ends().length === 1);

    play(report("blocked", "需要数据库密码"), say("本轮到此"));
    await page.call("agent:goal-start", sessionId, "连上数据库");
    await goalIs("blocked");
    // The answer first gets a turn of its own, in which another command is started. The report
    // that completes the goal comes in the round after it, so the goal has to go on by itself once
    // the person has answered.
    play(
      calls({ ...build, with: { ...build.with, command: "until [ -e again ]; do sleep 0.05; done" } }),
      say("记下了"),
    );
    play(report("complete", "连上了", ["能查询"]), say("好"));
    await host.send("密码在保险箱里");
    await goalIs("completed");
    // The first command was still waiting when the goal was completed. Its output must arrive all
    // the same.
    expect(isThere("go")).toBe(false);
    finishBuild();
    await until(() => host.asked().at(-1)!.includes("切换到“代码”预设"));
  });

  test.concurrent(`${runtime}: children that have ended are heard of`, async (context) => {
    const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
    const items = [{ task: "查一查", title: "查一查", presetReference }];
    // Parent and child ask in an order that is not fixed, so the answers are chosen by what a
    // request contains. The checks go from the special to the general: the child's prompt and the
    // news that all have ended come before the mere presence of results.
    const { host, ends, isThere } = await begin(context, ({ text, results, toolNames }) => {
      if (toolNames.length === 0) return undefined;
      // The child takes a second, which gives the parent time to end its own turn first.
      if (text.includes("你是 Riziro 协作 Agent")) return calls({ waitMs: 1000 }, { say: "查完了：共三处" });
      if (text.includes("所有协作子会话均已结束")) return say("汇总好了");
      if (results.length > 0) return say("等着");
      return calls(build, { call: "mcp__collaboration__delegate_agents", with: { items } });
    });
    await host.send("分头做");
    await until(() => ends().length > 0);
    await until(() => host.asked().at(-1)!.includes("查完了：共三处"));
    // The parent's own command is still open, so it was the child's end that woke it.
    context.expect(isThere("go")).toBe(false);
  });
}
