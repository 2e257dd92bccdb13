/*
 * Takes one drawing through its whole life on both runtimes: refused drafts, a first version,
 * export, a change, a fork, a rewind and the deletion of the fork. A scripted provider plays the
 * model, and the test looks at the records through the page's calls and at the requests to see
 * what the agent was told. The steps depend on their order, because each change names the revision
 * that the one before has left. The first record, drawn, is kept to the end, since the rewind must
 * bring exactly it back.
 */
import { randomUUID } from "node:crypto";
import { readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { VisualizationRecord } from "@riziro/shared/messages";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { expect, onTestFinished, test } from "vitest";
import { knowsLinks } from "../../../tools/testing/wine";
import { MODEL, startAgentHost, until } from "./test-agent-host";

const isPrompt = (message: SDKMessage) => promptTextOf(message) !== undefined;
/**
 * A change names the drawing and the revision it starts from. After the rewind this is the first
 * revision again.
 */
const nextOf = ({ id, revision }: VisualizationRecord) => ({ visualizationId: id, baseRevision: revision });
const chart = { chartType: "pie", nameKey: "x", valueKey: "a", series: [{ dataKey: "a" }] };
/**
 * The first label contains a closing script tag, which the export must not let through as it
 * stands.
 */
const data = [
  { x: "人力 </script>", a: 3 },
  { x: "场地", a: 1 },
];

test.each<AgentRuntime>(["pi", "claude"])(
  "an agent on %s draws, is told what is wrong, and changes what it has drawn",
  async (runtime) => {
    const host = await startAgentHost(runtime);
    onTestFinished(host.end);
    const { page, provider, sessionId, cwd } = host;
    const call = (name: string, input: object) => ({ steps: [{ call: `${name}_visualization`, with: input }] });
    // The input is spread last, so a call can replace the title, as the later ones do.
    const present = (input: object) => call("present", { title: "预算", summary: "单位万元", ...input });
    const done = { steps: [{ say: "好了" }] };

    writeFileSync(join(cwd, "a.html"), "<main>甲</main>");
    // String.raw keeps the backslashes of the formula in the file.
    writeFileSync(join(cwd, "b.html"), String.raw`<div id="widget">\(x^2\)</div>`);
    const outside = join(host.layout.configDir, "c.html");
    writeFileSync(outside, "秘密");
    // Where links cannot be made, the script below names the outer file by its own path; the same
    // refusal is expected either way.
    if (knowsLinks) symlinkSync(outside, join(cwd, "c.html"));
    // Three drafts that must be refused and one that is right, all in one turn. The answer to each
    // call goes to the model with the next request, so the requests together hold all three
    // reasons.
    provider.play(
      present({ filePath: "a.html" }),
      present({ filePath: knowsLinks ? "c.html" : outside }),
      present({ chart: { ...chart, data }, objects: [] }),
      present({ chart: { ...chart, data } }),
      done,
    );
    await host.turn("画出预算");
    const answers = host.asked().join();
    expect(answers).toContain("可视化片段不能包含 <main> 标签");
    expect(answers).toContain("可视化文件未获授权，符号链接不可越界");
    expect(answers).toContain("原生图表的格式与对象由宿主生成");
    const [drawn, ...others] = await page.call("visualization:list", sessionId);
    // The refused drafts have left no record, and below, just one update was sent.
    expect(others).toEqual([]);
    expect(host.events("visualization_updated").map(({ record }) => record)).toEqual([drawn]);

    const { id, revision } = drawn!;
    const ref = { sessionId, id, revision };
    await page.call("visualization:save-view-state", { ...ref, state: { hiddenSeries: ["场地"] } });
    const file = join(cwd, "预算.html");
    // The answer to the dialog has to be ready before the export asks where to save.
    host.desktop.dialogs.answerNext("saveFile", file);
    expect(await page.call("visualization:export", ref)).toBe("预算.html");
    const exported = readFileSync(file, "utf8");
    expect(exported).toMatch(/<h2>预算<\/h2><p>单位万元<\/p><svg [^]*<td>人力 &lt;\/script&gt;<\/td><td>3<\/td>/);
    // The label would add a second closing tag if it stood in the page unescaped, and would end
    // the script early.
    expect(exported.match(/<\/script>/g)).toHaveLength(1);

    // What is approved later is not published now.
    await page.call("agent:update-session-permission-mode", sessionId, "plan");
    // Played twice unchanged. The refusal in plan mode leaves the record as it was, so the same
    // base revision still fits after the mode has changed.
    const change = present({ filePath: "b.html", visualizationId: id, baseRevision: revision });
    provider.play(change, done);
    await host.turn("换成公式");
    expect(host.asked().at(-1)).toContain("计划模式不能公布可视化；请先完成计划审批");
    await page.call("agent:update-session-permission-mode", sessionId, "auto");
    provider.play(change, call("inspect", { visualizationId: id }), done);
    await host.turn("换吧");
    const [changed] = await page.call("visualization:list", sessionId);
    // The id and the first toolCallId stay, while the version rises to 2 and the chart becomes a
    // fragment.
    expect(changed).toMatchObject({ id, recordVersion: 2, format: "fragment", toolCallId: drawn!.toolCallId });
    expect(host.asked().at(-1)).toContain(changed!.revision);

    const upToMessageUuid = (await host.log()).findLast(({ type }) => type === "assistant")!.uuid;
    const fork = await page.call("agent:fork-session", { sessionId, upToMessageUuid });
    expect(await page.call("visualization:list", fork.id)).toMatchObject([
      { id, sessionId: fork.id, recordVersion: 2 },
    ]);
    const isUpdated = async (sessionId: string, title: string) =>
      (await page.call("visualization:list", sessionId))[0]!.title === title;
    provider.play(present({ title: "分叉", filePath: "b.html", ...nextOf(changed!) }), done);
    // The fork works in a folder of its own beside the first one, so its b.html can differ. The
    // file must be there before the message is sent.
    writeFileSync(join(cwd, "../", fork.id, "b.html"), "<p>丙</p>");
    const asked = { userMessage: "再换", channelId: host.channelId, modelId: MODEL, uuid: randomUUID() };
    await page.call("agent:send-message", { sessionId: fork.id, ...asked });
    await until(() => isUpdated(fork.id, "分叉"));

    // With the turn that has changed it, the change is gone, and the agent goes on from what it knows.
    const target = { kind: "before-turn", turnId: (await host.log()).findLast(isPrompt)!.uuid! } as const;
    const { plan } = await page.call("agent:rewind-prepare", { sessionId, mode: "conversation", target });
    // Executing takes the id and the revision of the plan just prepared.
    await page.call("agent:rewind-execute", { sessionId, planId: plan.planId, expectedRevision: plan.revision });
    // The fork's change has not touched this session, and the whole first record is back, revision
    // included.
    expect(await page.call("visualization:list", sessionId)).toEqual([drawn]);
    provider.play(present({ title: "回退", chart: { ...chart, data }, ...nextOf(drawn!) }), done);
    await host.turn("换个标题");
    expect(await isUpdated(sessionId, "回退")).toBe(true);

    await page.call("agent:delete-session", fork.id);
    await expect(page.call("visualization:list", fork.id)).rejects.toThrow("Agent会话不存在");
    // The fork's folder may go a moment after the call has returned, so the test waits until one
    // is left.
    await until(() => readdirSync(host.layout.visualizationsDir).length === 1);
    await expect(page.call("visualization:read", { ...ref, sessionId: "别的" })).rejects.toThrow("Agent会话不存在");
  },
);
