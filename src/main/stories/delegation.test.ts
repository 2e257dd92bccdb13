/** An agent shares its work with child sessions, on the whole host with both real runtimes. */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import type { Question, Script, ScriptStep } from "../../../tools/model-provider";
import { startAgentHost, until } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
const calls = (...steps: ScriptStep[]): Script => ({ steps });
const say = (text: string) => calls({ say: text });
const collaborate = (name: string, input: object = {}) => calls({ call: `mcp__collaboration__${name}`, with: input });
const question = {
  question: "用哪种格式？",
  header: "格式",
  multiSelect: false,
  options: ["表格", "列表"].map((label) => ({ label, description: label })),
};

/** Each child is known by its task. The parent goes on with what its calls have brought. */
function answer({ text, results, toolNames }: Question): Script | undefined {
  // Questions that offer no tools get no script from here, so they cannot be taken for a step of
  // the parent or of a child.
  if (toolNames.length === 0) return undefined;
  if (text.includes("你是 Riziro 协作 Agent")) {
    if (text.includes("会问的")) {
      // The answer that comes back through the parent holds 表格, which makes the summary 按表格写好了
      // that the test looks for later.
      return results.length > 0
        ? say(`按${results[0]!.includes("表格") ? "表格" : "别的"}写好了`)
        : calls({ call: "AskUserQuestion", with: { questions: [question] } });
    }
    // A minute is far longer than the test needs, so this child is still running when it is
    // stopped by hand, and again when the host is killed.
    if (text.includes("很慢的")) return calls({ waitMs: 60_000 }, { say: "太晚了" });
    return results.length > 0
      ? say(`查完了：${results[0]}`)
      : calls(
          { waitMs: 300 },
          { call: "Bash", with: { command: "cat 清单.txt" } },
          { call: "mcp__planning__create_todo", with: { title: "补清单" } },
        );
  }
  // Checked before 分头做, so a text that holds both is answered as the summary and does not delegate
  // again.
  if (text.includes("所有协作子会话均已结束")) return say("汇总好了");
  if (!text.includes("分头做")) return undefined;
  // The number of results is the parent's place in its work: none yet means delegate, one means
  // wait, two means answer the child's question, and from three on it speaks and ends its turn.
  switch (results.length) {
    case 0:
      return collaborate("delegate_agents", {
        items: ["会问的", "很慢的", "很快的"].map((task) => ({ task, title: `子任务：${task}`, presetReference })),
      });
    case 1:
      return collaborate("wait_for_delegations");
    case 2: {
      // Takes the first id of 36 hex digits and dashes after blockedEvent, skipping whatever
      // quotes or escapes stand between. If the wait came back without a blocked child, the match
      // is null and this throws.
      const [, blockedEventId] = /blockedEvent[^:]*:[^:]*id[^\da-f]+([\da-f-]{36})/.exec(results[1]!)!;
      return collaborate("answer_delegation_question", { blockedEventId, answers: { [question.question]: "表格" } });
    }
    default:
      return say("派出去了");
  }
}

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime, { answer });
  try {
    writeFileSync(join(host.cwd, "清单.txt"), "共三处");
    await host.turn("分头做三件事");
    const children = async () =>
      (await host.page.call("agent:list-sessions")).filter(({ parentSessionId }) => parentSessionId === host.sessionId);
    const child = async (name: string) => (await children()).find(({ title }) => title.includes(name))!;
    expect((await children()).length).toBe(3);
    expect(host.asked().at(-1)).toContain("answered");

    await until(async () => (await child("很快的")).delegationStatus === "completed");
    const { messages } = await host.page.call("agent:get-sdk-messages", (await child("很快的")).id, { tail: 9 });
    expect(JSON.stringify(messages)).toMatch(/查完了：.*共三处/);
    await until(async () => (await child("会问的")).delegationStatus === "completed");
    // Two children are through, but the slow one is not, so the parent has had its own turn and no
    // summary turn yet.
    expect(host.events("run_idle")).toHaveLength(1);
    await host.page.call("agent:stop", (await child("很慢的")).id);
    // Stopping the last child ends all three, which starts the summary turn. Its end is the second
    // run_idle.
    await until(() => host.events("run_idle").length === 2);
    // The quick one may have been heard of in the wait already.
    const returned = (await host.log()).map(({ _taskReturnReferences: all }) => Array.isArray(all) && all.slice(0, 2));
    // Entries without references are filtered out, so exactly one entry may carry them: the
    // children come back together and once. Cutting to two leaves out a third reference, which may
    // or may not be there.
    expect(returned.filter(Boolean)).toMatchObject([
      [{ status: "completed", summary: "按表格写好了" }, { status: "interrupted" }],
    ]);

    // Who takes the order back reads what stays.
    const target = { kind: "session-start" } as const;
    const request = { sessionId: host.sessionId, mode: "both", target } as const;
    const { plan } = await host.page.call("agent:rewind-prepare", request);
    expect(plan.leftOutside).toEqual(["子会话「子任务：很快的」创建待办「补清单」"]);

    // What was running when the host was killed is told as interrupted, and nobody starts by themselves.
    await host.turn("再分头做三件事");
    await host.restart({ isKilled: true });
    await until(async () => !(await children()).some(({ delegationStatus }) => delegationStatus === "running"));
    await until(async () => {
      const graph = await host.page.call("agent:get-graph", host.sessionId);
      return !Object.values(graph!.nodes).some(({ status }) => status === "in_progress");
    });
    const slow = (await children()).filter(({ title }) => title.includes("很慢的"));
    // One slow child was stopped by hand in the first round, the other was cut off by the kill in
    // the second. Both read the same afterwards.
    expect(slow.map(({ delegationStatus }) => delegationStatus)).toEqual(["interrupted", "interrupted"]);
    expect(host.events("external_run_started")).toEqual([]);
  } finally {
    await host.end();
  }
});
