/** The programs of Feishu's makers, played by small ones: their logins, and the server that a workspace's agents get. */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { inJson, startAgentHost, until, type AgentHost } from "./test-agent-host";
import { provideHome } from "./test-home";

// Puts small `npx` and `lark-cli` programs into the home directory, starts a host over them before
// each test and drives it through `page`. The `npx` program answers MCP requests on standard
// input, so saved credentials can be followed from the call that stores them to the environment of
// a running server. The `lark-cli` program keeps its state in a file of the home, which is why a
// second login takes fewer steps than the first. Logins report by events after the starting call
// has returned, so the tests wait for a number of events.
provideHome();

const npx = `#!/usr/bin/env node
const [, , , , ...words] = process.argv;
if (words[0] === "--version") console.log("0.5.1");
else if (words[0] === "login") {
  console.log("secret=" + process.env.APP_SECRET + " Authorization URL: http://127.0.0.1:9/authorize?x=1");
  setTimeout(() => {}, 300);
} else {
  process.stdin.on("data", (chunk) => {
    for (const line of String(chunk).split("\\n").filter(Boolean)) {
      const { id, method, params } = JSON.parse(line);
      const results = {
        initialize: { protocolVersion: params?.protocolVersion, capabilities: { tools: {} }, serverInfo: { name: "lark-mcp-server", version: "1" } },
        "tools/list": { tools: [{ name: "who_am_i", inputSchema: { type: "object" } }] },
        "tools/call": { content: [{ type: "text", text: process.env.APP_ID + " in " + process.cwd() }] },
      };
      if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result: results[method] ?? {} }));
    }
  });
}
`;

/** This CLI knows no login before it has an app. */
const larkCli = `#!/usr/bin/env node
const { existsSync, writeFileSync } = require("fs");
const config = process.env.HOME + "/lark-config.json";
const said = process.argv.slice(2).join(" ");
if (said === "--version") console.log("lark-cli version 1.0.100");
else if (said === "config show") existsSync(config) ? console.log('{"appId":"cli_a1"}') : process.exit(1);
else if (said === "config init --new") {
  console.log("打开 http://127.0.0.1:9/app/new 完成配置");
  setTimeout(() => writeFileSync(config, "{}"), 300);
} else if (said === "auth login --recommend" && existsSync(config)) {
  console.log("http://127.0.0.1:9/authorize?x=1");
  setTimeout(() => {}, 300);
} else process.exit(1);
`;

let host: AgentHost;
// The programs, the PATH and the login profiles come before the host, so that whatever it looks up
// while starting already finds them.
beforeEach(async () => {
  const bin = join(process.env.HOME!, "bin");
  mkdirSync(bin, { recursive: true });
  for (const [name, program] of Object.entries({ npx, "lark-cli": larkCli })) {
    writeFileSync(join(bin, name), program, { mode: 0o755 });
    // As npm does it.
    if (process.platform === "win32")
      writeFileSync(join(bin, `${name}.cmd`), `@"${process.execPath}" "%~dp0${name}" %*\r\n`);
  }
  // Programs are looked for where the person's login shell would find them.
  vi.stubEnv("PATH", [bin, process.env.PATH].join(delimiter));
  // Login shells differ in which of these files they read, so all three put `bin` first. `${bin}`
  // is filled in here, while `$PATH` stays in the text for the shell to expand.
  for (const profile of [".profile", ".bash_profile", ".zprofile"]) {
    writeFileSync(join(process.env.HOME!, profile), `export PATH="${bin}:$PATH"\n`);
  }
  host = await startAgentHost("pi", { project: true });
});
afterEach(() => host.end());

test("a workspace's agents get the official server, and no file its secret", async () => {
  const { page, workspace } = host;
  const secret = "lark-secret-0123456789";
  const save = (appId: string) => page.call("lark:save-mcp-credentials", { appId, appSecret: secret });
  // An ID of the wrong form is refused and leaves nothing usable behind: switching the server on
  // right after it still fails.
  expect(await save("app-1")).toEqual({ success: false, message: "App ID format invalid" });
  expect(await page.call("lark:enable-mcp-for-workspace", workspace.slug)).toMatchObject({ success: false });
  // The spaces around the ID are accepted here and must be gone by the time the server runs, whose
  // answer below begins with `cli_a1 in`.
  expect(await save(" cli_a1 ")).toMatchObject({ success: true });
  // The name in brackets is the one that the program gives in its `initialize` reply, so this
  // passes only after a real exchange with the process.
  expect(await page.call("lark:test-mcp-connection")).toEqual({
    success: true,
    message: "Official Lark MCP handshake succeeded (lark-mcp-server)",
  });
  expect(await page.call("lark:enable-mcp-for-workspace", workspace.slug)).toMatchObject({ success: true });

  // The first script makes the model call the tool, and the second ends the turn once the result
  // has come back.
  host.provider.play({ steps: [{ call: "mcp__lark-mcp__who_am_i", with: {} }] }, { steps: [{ say: "好" }] });
  await host.turn("我是谁");
  // The latest request carries the tool's result. It shows that the saved ID reached the server's
  // environment and that the process runs in the home directory. The path goes through `inJson`
  // because the request is JSON text, where a backslash is written twice.
  expect(host.asked().at(-1)).toContain(`cli_a1 in ${inJson(process.env.HOME!)}`);

  expect(await page.call("lark:start-mcp-login")).toMatchObject({ started: true });
  // The call above returns before the login is over. The program prints its URL and lives 300 ms
  // longer, so the second event has to be waited for.
  await until(() => page.received("lark:mcp-login-event").length === 2);
  expect(page.received("lark:mcp-login-event").map(([event]) => event)).toMatchObject([
    { type: "url", authorizationUrl: "http://127.0.0.1:9/authorize?x=1" },
    { type: "completed" },
  ]);
  // The file on disk and the two answers that a window can ask for are joined into one text, so a
  // single check covers all three.
  const stored = [
    readFileSync(host.layout.larkMcpConfigPath, "utf8"),
    JSON.stringify(await page.call("agent:get-mcp-config", workspace.slug)),
    JSON.stringify(await page.call("lark:get-mcp-status")),
  ].join();
  expect(stored).not.toContain(secret);
  expect(await page.call("lark:disable-mcp-for-workspace", workspace.slug)).toMatchObject({ success: true });
  // It was the workspace's sole server, so switching it off has to remove the entry and not merely
  // mark it as disabled.
  expect((await page.call("agent:get-mcp-config", workspace.slug)).servers).toEqual({});
});

// The entry is written straight into the workspace's configuration, without saved credentials and
// with arguments of its own. The status must still recognise it, and switching off must work on it
// too.
test("the server that an earlier version has set up is shown as it is, and can be switched off", async () => {
  const { page, workspace } = host;
  const tools = "preset.light,preset.doc.default,preset.base.default,preset.base.batch";
  const args = [
    "-y",
    "@larksuiteoapi/lark-mcp",
    "mcp",
    "--oauth",
    "--token-mode",
    "user_access_token",
    "--tools",
    tools,
  ];
  const servers = { "lark-mcp": { type: "stdio", command: "npx", args, enabled: true } } as const;
  await page.call("agent:save-mcp-config", workspace.slug, { servers });
  const usedIn = async () => (await page.call("lark:get-mcp-status")).enabledWorkspaceSlugs;
  expect(await usedIn()).toEqual([workspace.slug]);
  await page.call("lark:disable-mcp-for-workspace", workspace.slug);
  expect(await usedIn()).toEqual([]);
});

// `config show` fails until the config file exists, so the first start runs `config init --new`
// and then the login: two URLs and one `completed`, three events.
test("a new command-line tool first gets the app for which it speaks, and then its login", async () => {
  const { page } = host;
  const heard = () => page.received("lark:login-event").map(([{ type, authorizationUrl }]) => authorizationUrl ?? type);
  expect(await page.call("lark:start-login")).toMatchObject({ started: true });
  await until(() => heard().length === 3);
  expect(heard()).toEqual(["http://127.0.0.1:9/app/new", "http://127.0.0.1:9/authorize?x=1", "completed"]);
  // The config file is still there from the first start, so the app step is skipped. One URL and
  // one `completed` bring the count from three to five.
  await page.call("lark:start-login");
  await until(() => heard().length === 5);
  expect(heard().slice(3)).toEqual(["http://127.0.0.1:9/authorize?x=1", "completed"]);
});
