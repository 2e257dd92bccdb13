/** A person's servers of agent tools, on both real runtimes and the whole host. */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import { isProcessAlive } from "@riziro/storage/root";
import { expect, test } from "vitest";
import type { Script } from "../../../tools/model-provider";
import { runsClaude } from "../../../tools/testing/wine";
import { MODEL, startAgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Runs a real MCP server program for one workspace and has two sessions use its tools, one on pi
// and the other on Claude where that can run. The tool names are first read from a request to the
// model, and the scripted calls then use them. The program leaves its process number in a file,
// which at the end shows how many were started and whether they outlive the host.
provideHome();

const PROGRAM = join(import.meta.dirname, "../agents/mcp-servers/testing/server-program.mjs");
const call = (name: string, input: object = {}): Script => ({ steps: [{ call: name, with: input }] });

/**
 * Gives the content of tool results as JSON strings, in the order of the log. Messages that are
 * not from `user`, or whose content is plain text, add nothing, and neither does a block without
 * `content`.
 */
const resultsIn = (messages: readonly SDKMessage[]) =>
  messages.flatMap(({ type, ...rest }) => {
    const { message } = rest as { message?: { content: unknown } };
    const blocks =
      type === "user" && Array.isArray(message?.content) ? (message.content as { content?: unknown }[]) : [];
    return blocks.flatMap((block) => (block.content ? [JSON.stringify(block.content)] : []));
  });

test("one process serves the agents of a workspace on both runtimes, and none is left after the quit", async () => {
  const host = await startAgentHost("pi");
  const { page, workspace, provider, channelId } = host;
  const pids = join(host.layout.configDir, "pids");
  // Behind a shell, as `npx` starts them too.
  const isWindows = process.platform === "win32";
  const script = join(host.layout.configDir, isWindows ? "start.cmd" : "start.sh");
  // The arguments become `node server-program.mjs stays pids`. The `echo` after it leaves the
  // shell something to do, so it remains the parent and the server is a grandchild of the host.
  // Ending the shell alone would then not be enough to pass the last check.
  writeFileSync(script, isWindows ? "@%1 %2 stays %3\r\n@echo done\r\n" : '"$1" "$2" stays "$3"\necho done\n');
  const args = [process.execPath, PROGRAM, pids];
  const program = isWindows ? { command: script, args } : { command: "sh", args: [script, ...args] };
  const server = { type: "stdio" as const, enabled: true, ...program, env: { SECRET: "秘密" }, timeout: 120 };
  await page.call("agent:save-mcp-config", workspace.slug, { servers: { 小工具: server } });

  // The server's name is Chinese, while the name offered to the model has to fit `[\w-]+`. The
  // test therefore takes the names from the request: `/echo/` finds `"name":"mcp__…__echo"` and
  // captures the part between the quotes.
  const name = (tool: RegExp) => new RegExp(`"name":"(mcp__[\\w-]+__${tool.source})"`);
  // Without this mode a tool call could wait for a permission that nobody here gives.
  async function useTools(sessionId: string): Promise<void> {
    await page.call("agent:update-session-permission-mode", sessionId, "bypassPermissions");
  }
  await useTools(host.sessionId);
  // This turn uses no tool. It is there to make a request whose tool list can be read, and a tool
  // missing from it makes the `exec` below fail.
  provider.play({ steps: [{ say: "好" }] });
  await host.turn("准备工具，写一份说明");
  const asked = host.asked().at(-1)!;
  const [echo, draw, save] = [name(/echo/), name(/unnamed_\w+/), name(/save/)].map(
    (pattern) => pattern.exec(asked)![1]!,
  );

  provider.play(call(echo!, { text: "回声" }), call(draw!), { steps: [{ say: "好" }] });
  const onPi = resultsIn((await host.turn("用工具")).messages);
  // The second word comes from the server's `SECRET` variable, so the configured environment has
  // reached the process through the shell.
  expect(onPi[0]).toContain("回声 秘密");
  expect(onPi[1]).toMatch(/red dot.*"type":"image"/);

  const table = join(host.cwd, "报表 一.xlsx");
  writeFileSync(table, "旧");
  // The test picks the turn's ID itself, because the rewind below has to name the turn before
  // which it goes back.
  const turnId = crypto.randomUUID();
  provider.play(call(save!, { path: table, text: "新" }), { steps: [{ say: "好" }] });
  await (await host.send("改报表", turnId)).end();
  const target = { kind: "before-turn" as const, turnId };
  const { plan } = await page.call("agent:rewind-prepare", { sessionId: host.sessionId, mode: "both", target });
  // The file was changed by a tool of the person's server and existed before the turn, so the plan
  // has to restore it, not delete it.
  expect(plan.files).toMatchObject([{ path: table, action: "restore" }]);

  const other = await page.call("agent:create-session", "第二个", channelId, workspace.id);
  await page.call("agent:update-session-agent-runtime", other.id, runsClaude ? "claude" : "pi");
  await useTools(other.id);
  provider.play(call(echo!, { text: "再来" }), call(draw!), { steps: [{ say: "好" }] });
  await page.call("agent:send-message", {
    sessionId: other.id,
    userMessage: "用工具",
    channelId,
    modelId: MODEL,
    uuid: crypto.randomUUID(),
  });
  // The message was sent without waiting for the end of its run, so the log is read again until it
  // holds both results. `toEqual` also rules out a third.
  await expect
    .poll(async () => resultsIn((await page.call("agent:get-sdk-messages", other.id, { tail: 50 })).messages))
    .toEqual([expect.stringContaining("再来 秘密"), expect.stringMatching(/red dot.*"type":"image"/)]);

  const started = readFileSync(pids, "utf8").trim().split("\n").map(Number);
  // One line for two sessions means that the second was served by the process of the first.
  expect(started).toHaveLength(1);
  // Checked before the quit as well, since a process that had died earlier would let the last
  // check pass for nothing.
  expect(isProcessAlive(started[0]!)).toBe(true);
  await host.end();
  expect(isProcessAlive(started[0]!)).toBe(false);
});
