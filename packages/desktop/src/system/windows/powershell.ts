import { runProcess, type ProcessResult } from "../../processes";
import type { KeychainCall } from "../keychain";

const requestName = "RIZIRO_REQUEST";

// Both ways avoid the console's own character set: in through the environment, out as Base64.
const frame = (body: string) => `
$ErrorActionPreference = 'Stop'
$ProgressPreference = 'SilentlyContinue'
$request = $env:${requestName} | ConvertFrom-Json
$answer = $null
${body}
$json = ConvertTo-Json -Compress -InputObject @{ answer = $answer }
[Console]::Out.Write([Convert]::ToBase64String([Text.Encoding]::UTF8.GetBytes($json)))
`;

/** One of our fixed scripts, which reads $request and sets $answer. What it works on never becomes part of its text. */
export function powershellCall(body: string, request: object): KeychainCall {
  const script = Buffer.from(frame(body), "utf16le").toString("base64");
  return {
    command: "powershell",
    args: ["-NoLogo", "-NoProfile", "-NonInteractive", "-STA", "-ExecutionPolicy", "Bypass", "-EncodedCommand", script],
    env: { [requestName]: JSON.stringify(request) },
  };
}

export function powershellAnswer<Answer>({ exitCode, stdout, stderr }: ProcessResult): Answer {
  if (exitCode !== 0) throw new Error(`系统脚本失败：${stderr.trim().split("\n")[0]}`);
  return (JSON.parse(Buffer.from(stdout, "base64").toString("utf8")) as { answer: Answer }).answer;
}

export async function runPowershell<Answer>(body: string, request: object, timeoutMs?: number): Promise<Answer> {
  const { command, args, env } = powershellCall(body, request);
  return powershellAnswer<Answer>(await runProcess(command, args, { env: { ...process.env, ...env }, timeoutMs }));
}
