/*
 * Runs the PowerShell tool on Linux against a small shell script, so that the arguments it builds
 * are unpacked and carried out from end to end. `answerTo` makes the tool with that script as its
 * program and turns both outcomes into text, which the tests compare word for word. The process
 * scope and the folder are shared by all tests and cleared once after the last.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createProcessGuard } from "@riziro/agent-core/processes";
import { createShell } from "@riziro/agent-core/shell";
import { afterAll, describe, expect, test } from "vitest";
import { createPowerShellTools } from "./powershell-tool";

describe.runIf(process.platform === "linux")("with a stand-in for PowerShell", () => {
  const cwd = mkdtempSync(join(tmpdir(), "riziro-powershell-"));
  const scope = createProcessGuard().openScope();
  const place = {
    cwd,
    commands: { watch: () => undefined },
    shell: createShell({ scope, executionEnv: { env: {} }, secret: "" }),
  };
  // The script counts on the order in which the tool builds its arguments: the steps are the
  // sixth, and split at single quotes their fourth piece is the Base64, since 'SilentlyContinue'
  // is the second.
  const program = join(cwd, "powershell");
  // The program unpacks the command, or the name of its file, as the real one would, and lets sh run that.
  const unpacking = `text=$(echo "$6" | cut -d"'" -f4 | base64 -d)
case "$6" in *ReadAllText*) text=$(cat "$text") ;; esac
eval "$(echo "$text" | head -1)"`;
  writeFileSync(program, `#!/bin/sh\n${unpacking}`, { mode: 0o755 });
  afterAll(async () => {
    // Processes end first, as their working folder is the one removed next.
    await scope.end();
    rmSync(cwd, { recursive: true });
  });

  test("there is no such tool on this system", () => expect(createPowerShellTools(place)).toEqual([]));

  // The second row has 100,000 characters of three bytes each, far over the 20,000 bytes that go
  // in line, so its command travels through a file.
  test.each([
    [{ command: `echo "你好 'a'"` }, "你好 'a'"],
    [{ command: `: ${"长".repeat(100_000)}; echo 完` }, "完"],
    [{ command: "true" }, "(命令未产生输出)"],
    [{ command: "echo 拒绝访问 >&2; exit 1" }, "failed 拒绝访问\nPowerShell 以退出码 1 结束。"],
    [{ command: "sleep 600", timeout: 1 }, "failed (命令未产生输出)\nPowerShell 命令在超时后已终止。"],
  ])("%j", async (input, expected) => expect(await answerTo(input)).toBe(expected));

  test("a command may be longer than Windows lets arguments be", async () => {
    expect(await answerTo({ command: `: ${"长".repeat(100_000)}; echo 完` })).toBe("完");
  });

  async function answerTo(input: object): Promise<string> {
    const [tool] = createPowerShellTools(place, program);
    return tool!.execute("call", input, undefined, undefined, undefined as never).then(
      ({ content }) => (content[0] as { text: string }).text,
      (error: Error) => `failed ${error.message}`,
    );
  }
});
