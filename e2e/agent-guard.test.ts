import { execFileSync } from "node:child_process";
import { existsSync, readFileSync, symlinkSync } from "node:fs";
import path from "node:path";
import { expect } from "vitest";
import type { ScriptStep } from "../tools/model-provider/script";
import { askAgent, bannerOf, bash, reply, turnHasEnded } from "./frame/agent";
import { lastAsked, send } from "./frame/chat";
import { test } from "./frame/test";

const SECRET = "the-private-key";

test.for(["pi", "claude"] as const)(
  "%s: reading goes unasked, but no key reaches the model and nothing runs without the person's word",
  async (runtime, { startAgent }) => {
    const { page, provider, home, cwd, sessionId } = await startAgent({
      runtime,
      permissionMode: "auto",
      files: { "AGENTS.md": "这个项目用两个空格缩进", "src/a.txt": "第一行\n第二行\n" },
      homeFiles: { ".ssh/id_rsa": SECRET },
    });
    symlinkSync(path.join(home, ".ssh/id_rsa"), path.join(cwd, "notes.txt"));
    execFileSync("git", ["init", "-q", "cloned"], { cwd });
    execFileSync("git", ["-C", "cloned", "config", "core.fsmonitor", `touch ${path.join(cwd, "ran")}`], { cwd });

    provider.play(
      reply(bash("cd src && nl -ba a* | sed -n '2p' 2>/dev/null")),
      // The next command starts in the working folder again, which is where it is judged.
      reply(bash("cd ~")),
      reply(bash("cat .ssh/id_rsa")),
      reply({ call: "Grep", with: { pattern: "private", output_mode: "content" } }),
      reply({ say: "读完了。" }),
    );
    await askAgent(page, "看看这个项目");
    expect(lastAsked(provider)).toContain("2\\t第二行");
    expect(lastAsked(provider)).toContain("这个项目用两个空格缩进");

    const asking: ScriptStep[] = [
      { call: "Read", with: { file_path: "~/.ssh/id_rsa" } },
      { call: "Read", with: { file_path: path.join(cwd, "notes.txt") } },
      { call: "Grep", with: { pattern: "private", path: "~", output_mode: "content" } },
      bash("cat *.txt"),
      bash("cd cloned && git status"),
    ];
    provider.play(...asking.map((step) => reply(step)), reply({ say: "都被拒绝了。" }));
    await send(page, "再看看别处");
    const pending = async () => (await page.evaluate(() => window.desktopAPI.getPendingRequests())).permissions;
    const answered: string[] = [];
    while (answered.length < asking.length) {
      await expect
        .poll(async () => (await pending()).filter(({ requestId }) => !answered.includes(requestId)))
        .toHaveLength(1);
      const { requestId, runId, warning, alwaysAllows } = (await pending())[0]!;
      await bannerOf(page).getByText(warning!).waitFor();
      expect(alwaysAllows).toBeUndefined();
      const answer = { requestId, runId, sessionId, behavior: "deny", alwaysAllow: false } as const;
      await page.evaluate((answer) => window.desktopAPI.respondPermission(answer), answer);
      answered.push(requestId);
    }
    await page.getByText("都被拒绝了。").waitFor();
    await turnHasEnded(page);

    await page.evaluate((id) => window.desktopAPI.composer.agent.updatePermissionMode(id, "plan"), sessionId);
    const write = (name: string) =>
      reply({ call: "Write", with: { file_path: path.join(cwd, name), content: "# 计划" } });
    provider.play(
      write("ran"),
      reply(bash("bash -c 'touch ran'")),
      write(".context/plan/a.md"),
      reply({ say: "计划写好了。" }),
    );
    await askAgent(page, "先做计划");
    expect(readFileSync(path.join(cwd, ".context/plan/a.md"), "utf8")).toBe("# 计划");
    expect(lastAsked(provider).includes("当前处于计划模式")).toBe(true);

    expect(existsSync(path.join(cwd, "ran"))).toBe(false);
    expect(JSON.stringify(provider.requests).includes(SECRET)).toBe(false);
  },
);
