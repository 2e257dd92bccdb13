/** What a parent knows of its children stays true when people go on with them, or take turns back, in either session. */
import { randomUUID } from "node:crypto";
import { promptTextOf } from "@riziro/shared/agent-messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { rewind, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
const steps = (...all: ScriptStep[]): Script => ({ steps: all });
const say = (text: string) => steps({ say: text });
const collaborate = (name: string, input: object) => steps({ call: `mcp__collaboration__${name}`, with: input });

/**
 * Acts on the parent's session and its children through the page. Nothing is kept between calls:
 * each one asks the host again, so a status read after a rewind or a restart is the present one.
 */
function driverOf(host: AgentHost) {
  const { sessionId, channelId } = host;
  const children = async () =>
    (await host.page.call("agent:list-sessions")).filter(({ parentSessionId }) => parentSessionId === sessionId);
  const log = async (id: string) => (await host.page.call("agent:get-sdk-messages", id, { tail: 100 })).messages;
  return {
    children,
    // Takes the last child in the host's list. With no child the result is undefined in spite of
    // the `!`, so call it once one has been made.
    child: async () => (await children()).at(-1)!,
    // Messages without prompt text give an empty list and drop out. The log reaches back 100
    // messages, enough for these short sessions.
    promptsOf: async (id: string) => (await log(id)).flatMap((message) => promptTextOf(message) ?? []),
    isIdle: async (id: string) => !(await host.page.call("agent:get-session-activity", id)),
    // Returns the uuid it sent, which a rewind can later use as the `turnId` of this turn. Wait
    // with `isIdle` for the end of the work.
    async tell(id: string, userMessage: string): Promise<string> {
      const uuid = randomUUID();
      await host.page.call("agent:send-message", {
        sessionId: id,
        userMessage,
        channelId,
        modelId: "riziro-small",
        uuid,
      });
      return uuid;
    },
    // Takes the first recovery in the list, and throws when there is none. The revision is read
    // right before the undo, which sends it back as the one it expects.
    async undoLast(id: string): Promise<void> {
      const [{ recoveryId, revision }] = (await host.page.call("agent:rewind-recoveries", id)) as [never];
      await host.page.call("agent:rewind-undo", { sessionId: id, recoveryId, expectedRevision: revision });
    },
  };
}

test.for<AgentRuntime>(["pi", "claude"])(
  "%s: a child that failed and that the person lets go on brings its parent the result, as long as that stands",
  async (runtime, { expect, onTestFinished }) => {
    let isFailing = true;
    // The order of the checks decides. A child's question may hold both its role text and "再试一次",
    // and the retry must win, or the child would give the plain "写好了" instead of the text with
    // 三十七页 that the test looks for.
    function answer({ text, results, toolNames }: Question): Script | undefined {
      if (toolNames.length === 0) return undefined;
      if (text.includes("再试一次")) return say("写好了三十七页");
      if (text.includes("你是 Riziro 协作 Agent"))
        return isFailing ? { refusal: { status: 400, message: "bad request" } } : say("写好了");
      if (text.includes("看看结果")) return results.length > 0 ? say("看过了") : collaborate("list_delegations", {});
      if (text.includes("所有协作子会话均已结束")) return say("知道了");
      return results.length > 0
        ? say("派出去了")
        : collaborate("delegate_agent", { task: "写报告", title: "报告", presetReference });
    }
    const host = await startAgentHost(runtime, { answer });
    onTestFinished(host.end);
    const { child, tell, isIdle, undoLast } = driverOf(host);
    // Counts requests, not notices: a later request that carries the notice in its history counts
    // as well.
    const wakes = () => host.asked().filter((body) => body.includes("所有协作子会话均已结束"));
    // The parent's model answers this with `list_delegations`, so the last request of the turn
    // holds what the host then says of the child.
    const look = async () => {
      await host.turn("看看结果");
      return host.asked().at(-1)!;
    };

    await host.turn("请派人写报告");
    await until(() => wakes().length === 1);
    expect(wakes()[0]).toContain("状态：失败");
    const { id } = await child();
    expect((await child()).delegationStatus).toBe("failed");
    // Switched only after the failure has reached the parent. `answer` reads the flag at each
    // question, so from here on the child succeeds.
    isFailing = false;
    await until(() => isIdle(host.sessionId));

    // The person speaks to the child directly, and the parent is asked nothing. The second notice
    // must therefore come from the host itself.
    await tell(id, "再试一次");
    await until(() => wakes().length === 2);
    expect(wakes()[1]).toContain("写好了三十七页");
    expect((await child()).delegationStatus).toBe("completed");
    await until(() => isIdle(host.sessionId));

    expect(await rewind(host, id)).toBe("committed");
    // The notice with the result may still stand in the parent's history. Cutting at the last
    // "看看结果" leaves what came after the latest question, so an old mention can't pass for a
    // present result.
    const results = (body: string) => body.slice(body.lastIndexOf("看看结果"));
    const gone = await look();
    expect(results(gone)).not.toContain("写好了三十七页");
    expect(gone).toContain("原来的结果不再成立");
    expect((await child()).delegationStatus).toBe("interrupted");
    // The undo comes after a sudden end, so the recovery has to be found again from what outlived
    // the host.
    await host.restart({ isKilled: true });
    await undoLast(id);
    const back = await look();
    expect(results(back)).toContain("写好了三十七页");
    // Splitting gives one piece more than there are hits. The first look has one note about the
    // turn taken back; the second has that one and another for the undo, hence 1 and 2.
    expect([gone, back].map((body) => body.split("撤回或恢复了一轮").length - 1)).toEqual([1, 2]);
    expect((await child()).delegationStatus).toBe("completed");
  },
);

test.for<AgentRuntime>(["pi", "claude"])(
  "%s: work that was taken back and ordered anew is done once, and nobody goes on with it when another turn goes back",
  async (runtime, { expect, onTestFinished }) => {
    let isSlow = true;
    function answer({ text, results, toolNames }: Question): Script | undefined {
      if (toolNames.length === 0) return undefined;
      // The minute's wait keeps the first child at work while its parent's turn is taken back.
      // Once `isSlow` is off, the same question is answered at once.
      if (text.includes("你是 Riziro 协作 Agent") || text.includes("现在就写"))
        return isSlow ? steps({ say: "在写" }, { waitMs: 60_000 }) : say("写好了");
      if (text.includes("所有协作子会话均已结束") || text.includes("谢谢")) return say("好");
      const [first] = results;
      // A first result with "未执行" means that the order was not carried out anew. The model then
      // picks the 36 characters of the delegation's id out of that text and goes on with the
      // existing child; the second result ends the turn.
      if (first?.includes("未执行")) {
        const [, delegationId] = /delegationId[^\da-f]+([\da-f-]{36})/.exec(first)!;
        return results.length > 1
          ? say("好")
          : collaborate("continue_delegation", { delegationId, message: "现在就写" });
      }
      // Both orders carry the same `taskKey`, which is what makes the second a repeat of the
      // first.
      return first
        ? say("派出去了")
        : collaborate("delegate_agent", { task: "写报告", taskKey: "report", title: "报告", presetReference });
    }
    const host = await startAgentHost(runtime, { answer });
    onTestFinished(host.end);
    const { sessionId } = host;
    const { children, promptsOf, tell, isIdle } = driverOf(host);
    await host.turn("请派人写报告");
    await rewind(host, sessionId);
    // Waits until no child is running any more. `every` also holds for an empty list, so this does
    // not prove that a child was there.
    await until(async () => (await children()).every(({ delegationStatus }) => delegationStatus !== "running"));

    isSlow = false;
    await host.turn("请派人写报告");
    await until(async () => (await children()).some(({ delegationStatus }) => delegationStatus === "completed"));
    await until(() => isIdle(sessionId));
    // Gathers the prompts of all children into one flat list. Comparing it before and after shows
    // both a new prompt to an old child and a new child with a prompt.
    const said = async () => (await Promise.all((await children()).map(({ id }) => promptsOf(id)))).flat();
    const before = await said();

    // This turn orders no work, so taking it back must leave the children alone.
    const turnId = await tell(sessionId, "谢谢");
    await until(() => isIdle(sessionId));
    const target = { kind: "before-turn" as const, turnId };
    const { plan } = await host.page.call("agent:rewind-prepare", { sessionId, target, mode: "both" });
    const { planId, revision: expectedRevision } = plan;
    await host.page.call("agent:rewind-execute", { sessionId, planId, expectedRevision });
    // There is no event to wait for when nothing should happen. The pause gives an unwanted prompt
    // time to show up before the lists are compared.
    await new Promise((resolve) => setTimeout(resolve, 1500));
    expect(await said()).toEqual(before);
  },
);

test("a result that the parent has fetched itself is told again when that turn goes", async ({
  expect,
  onTestFinished,
}) => {
  let isAwaited = false;
  function answer({ text, results, toolNames }: Question): Script | undefined {
    if (toolNames.length === 0) return undefined;
    // Until the parent waits, each question to the child brings a pause and another `ls`, so it
    // can't finish early. The result then reaches the parent through `wait_for_delegations`, which
    // is the case under test.
    if (text.includes("你是 Riziro 协作 Agent"))
      return isAwaited ? say("写好了三十七页") : steps({ waitMs: 300 }, { call: "Bash", with: { command: "ls" } });
    if (text.includes("接着做")) return say("好");
    if (text.includes("等结果")) {
      isAwaited = true;
      return results.length > 0 ? say("看过了") : collaborate("wait_for_delegations", {});
    }
    return results.length > 0
      ? say("派出去了")
      : collaborate("delegate_agent", { task: "写报告", title: "报告", presetReference });
  }
  const host = await startAgentHost("pi", { answer });
  onTestFinished(host.end);
  await host.turn("请派人写报告");
  // The last message before the waiting turn is the point to go back to. It has to be read now,
  // since the next turn adds to the log.
  const reply = (await host.log()).at(-1)!.uuid!;
  await host.turn("等结果");
  expect(host.asked().at(-1)).toContain("写好了三十七页");
  await rewind(host, host.sessionId, reply);
  await host.turn("接着做");
  expect(host.asked().at(-1)).toContain("写好了三十七页");
  await host.turn("再接着做");
  // Two pieces mean one hit: the result told in the turn before is still there, and it was not
  // told a second time.
  expect(host.asked().at(-1)!.split("写好了三十七页")).toHaveLength(2);
});
