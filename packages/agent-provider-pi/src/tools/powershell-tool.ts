/** On Windows, beside the shell that all systems share: for services, the registry and whatever else only it can say. */
import { existsSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import path from "node:path";
import type { HostCommands } from "@riziro/agent-core/contract";
import { createOutputTail, type Shell } from "@riziro/agent-core/shell";
import { inTemporaryFolder } from "@riziro/desktop/files";
import { powershellProgram } from "@riziro/desktop/processes";
import * as z from "zod";
import { defineTool, textResult, type PiTool } from "./definition";

interface PowerShellPlace {
  cwd: string;
  commands: Pick<HostCommands, "watch">;
  shell: Shell;
}

const USUAL_SECONDS = 30;
const MOST_SECONDS = 600;
const MOST_READ_CHARACTERS = 50_000;
const MOST_IN_LINE = 20_000;

function findPowerShell(): string | undefined {
  const program = powershellProgram();
  return process.platform === "win32" && existsSync(program) ? program : undefined;
}

/**
 * The command travels as Base64, since no quoting survives a Windows command line. `-EncodedCommand` would do that too,
 * but answers errors in XML. Left alone, PowerShell writes in the system's code page and forgets a program's exit code.
 */
function argumentsFor(text: string): string[] {
  const steps = [
    "[Console]::OutputEncoding = $OutputEncoding = [Text.UTF8Encoding]::new($false)",
    "$ProgressPreference = 'SilentlyContinue'",
    `& ([scriptblock]::Create(${text}))`,
  ];
  return ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", steps.join("; ")];
}

const asText = (text: string) =>
  `[Text.Encoding]::UTF8.GetString([Convert]::FromBase64String('${Buffer.from(text).toString("base64")}'))`;

/** A line of Windows has room for 32,767 characters. What is longer waits in a file until `use` is done. */
async function withArguments<Result>(command: string, use: (args: string[]) => Promise<Result>): Promise<Result> {
  const script = `${command}\nif (-not $?) { if ($LASTEXITCODE) { exit $LASTEXITCODE }; exit 1 }`;
  if (Buffer.byteLength(script) < MOST_IN_LINE) return use(argumentsFor(asText(script)));
  return inTemporaryFolder("powershell", async (folder) => {
    const file = path.join(folder, "command");
    await writeFile(file, script);
    return use(argumentsFor(`[IO.File]::ReadAllText(${asText(file)})`));
  });
}

const commandInput = z.object({
  command: z.string().min(1).describe("要执行的 PowerShell 命令。"),
  timeout: z
    .int()
    .min(1)
    .max(MOST_SECONDS)
    .optional()
    .describe(`超时秒数，默认 ${USUAL_SECONDS}，最大 ${MOST_SECONDS}。`),
});

export function createPowerShellTools({ cwd, shell, commands }: PowerShellPlace, program = findPowerShell()): PiTool[] {
  if (!program) return [];
  const tool = defineTool({
    name: "PowerShell",
    description:
      "在 Windows 原生 PowerShell 中执行命令。适用于 Windows 系统管理、进程、服务、注册表和 PowerShell 语法；跨平台命令继续使用 Bash。",
    input: commandInput,
    async run({ command, timeout = USUAL_SECONDS }, { toolUseId, signal }) {
      const tail = createOutputTail();
      const { exitCode, timedOut, aborted } = await withArguments(command, (args) =>
        shell.runProgram(program, args, {
          cwd,
          signal,
          timeoutMs: timeout * 1000,
          onStdout: (piece) => tail.append(piece, "stdout"),
          onStderr: (piece) => tail.append(piece, "stderr"),
          watch: (started) => commands.watch({ ...started, command }, toolUseId),
        }),
      );
      const { output, isTruncated } = tail.read(MOST_READ_CHARACTERS);
      const body = (isTruncated ? "（前面的输出已省略）\n" : "") + (output.trimEnd() || "(命令未产生输出)");
      if (timedOut) throw new Error(`${body}\nPowerShell 命令在超时后已终止。`);
      if (aborted) throw new Error(`${body}\nPowerShell 命令已中止。`);
      if (exitCode !== 0) throw new Error(`${body}\nPowerShell 以退出码 ${exitCode ?? "unknown"} 结束。`);
      return textResult(body);
    },
  });
  return [tool];
}
