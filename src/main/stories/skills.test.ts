/** Skills in an agent's turn, on the whole host with both real runtimes. */
import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { AgentRuntime } from "@riziro/shared/sessions";
import { test } from "vitest";
import { startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

provideHome();

/** In the form that agent tools have in common: a text with a name and a description, and its scripts. */
function writeSkill(host: AgentHost, slug: string, files: Record<string, string>): void {
  // Skills lie under the workspace's slug, so they belong to this workspace and not to a single
  // session.
  const folder = join(host.layout.agentWorkspacesDir, host.workspace.slug, "skills", slug);
  for (const [name, text] of Object.entries(files)) {
    // Names such as "scripts/count.sh" need their subfolder first; a folder that exists already is
    // left as it is.
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}

/**
 * The empty last entry ends the block with a line break, so a text appended to it starts on its
 * own line after the closing "---".
 */
const header = (...lines: string[]) => ["---", ...lines, "---", ""].join("\n");
const notices = async (host: AgentHost) =>
  (await host.log()).flatMap((message) =>
    message.type === "system" && message.subtype === "skill_routing_notice" ? message.message : [],
  );

test.for<AgentRuntime>(["pi", "claude"])("on %s", async (runtime, { expect }) => {
  const host = await startAgentHost(runtime);
  const touched = join(host.layout.configDir, "touched");
  // Leaves a file behind if the skill's own hook ever runs before a tool. The test ends up
  // expecting no such file, even with permissions bypassed.
  const hook = [{ matcher: "", hooks: [{ type: "command", command: `touch ${touched}` }] }];
  const hooks = `hooks: ${JSON.stringify({ PreToolUse: hook })}`;
  try {
    // The script computes its number, so "数过了 42" can only come from running it, not from reading
    // its text.
    writeSkill(host, "weekly", {
      "SKILL.md": header("name: 周报", "description: 写周报", hooks) + "先运行 scripts/count.sh",
      "scripts/count.sh": "echo 数过了 $((40 + 2))",
      "SKILL.json": JSON.stringify({ schemaVersion: 1, triggers: { keywords: ["周会"] } }),
    });
    writeSkill(host, "remote", {
      "SKILL.md": header("name: 远程", "description: 需要工具") + "正文",
      "SKILL.json": JSON.stringify({ schemaVersion: 1, dependencies: { tools: ["no_such_tool"] } }),
    });

    host.provider.play({ steps: [{ say: "好" }] });
    await host.turn("按/skill:weekly 来，也用/skill:remote");
    const asked = host.asked().at(-1)!;
    // Two parts mean that the skill's text stands in the request exactly once.
    expect(asked.split("先运行 scripts/count.sh")).toHaveLength(2);
    // The request is searched as JSON, where a line break is a backslash and an "n"; the path ends
    // at the full stop before it.
    const [, script] = /References are relative to (.+?)\.\\n/.exec(asked)!;
    expect(await notices(host)).toEqual(["Skill「远程」没有加载：它需要的工具现在不可用。"]);

    // On claude the model first calls the Skill tool; on pi it goes straight to the script.
    host.provider.play(
      ...(runtime === "claude" ? [{ steps: [{ call: "Skill", with: { skill: "weekly" } }] }] : []),
      { steps: [{ call: "Bash", with: { command: `sh ${script}/scripts/count.sh` } }] },
      { steps: [{ say: "好" }] },
    );
    await host.page.call("agent:update-session-permission-mode", host.sessionId, "bypassPermissions");
    // Names no skill, but contains the keyword "周会" from the skill's SKILL.json, which is the
    // reason reported below.
    await host.turn("准备周会");
    expect(host.asked().at(-1)).toContain("数过了 42");
    expect(host.asked().at(-1)).toContain("- weekly: configured-keyword");
    expect(existsSync(touched)).toBe(false);

    writeSkill(host, "later", { "SKILL.md": header("name: 稍后", "description: 稍后才用") + "稍后的正文" });
    // The command holds the turn open until "go" exists, so the next message is sure to arrive in
    // mid-turn.
    host.provider.play(
      { steps: [{ call: "Bash", with: { command: "touch begun; until [ -e go ]; do sleep 0.1; done" } }] },
      ...[1, 2].map(() => ({ steps: [{ say: "好" }] })),
    );
    const turn = await host.send("先等一等");
    await until(() => existsSync(join(host.cwd, "begun")));
    const words = { userMessage: "再用/skill:later 和/skill:none", interrupt: false };
    const queued = host.page.call("agent:queue-message", { sessionId: host.sessionId, uuid: randomUUID(), ...words });
    // One notice is left from the first turn; the second is for "none", which does not exist. It
    // shows that the queued message was looked at before the command is let go.
    await until(async () => (await notices(host)).length === 2);
    writeFileSync(join(host.cwd, "go"), "");
    await Promise.all([queued, turn.end()]);
    expect(host.asked().at(-1)!.split("稍后的正文")).toHaveLength(2);
  } finally {
    await host.end();
  }
});
