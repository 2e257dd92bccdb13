import { runProcess } from "../../processes";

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

/**
 * Runs one of our fixed scripts, which reads $request and sets $answer. What it works on never becomes part of its text.
 * Many machines forbid it, so it is for what a person can do without.
 */
export async function runPowershell<Answer>(body: string, request: object, timeoutMs?: number): Promise<Answer> {
  const script = Buffer.from(frame(body), "utf16le").toString("base64");
  const args = ["-NoLogo", "-NoProfile", "-NonInteractive", "-STA", "-ExecutionPolicy", "Bypass"];
  const env = { ...process.env, [requestName]: JSON.stringify(request) };
  const result = await runProcess("powershell", [...args, "-EncodedCommand", script], { env, timeoutMs });
  if (result.exitCode !== 0) throw new Error(`系统脚本失败：${result.stderr.trim().split("\n")[0]}`);
  return (JSON.parse(Buffer.from(result.stdout, "base64").toString("utf8")) as { answer: Answer }).answer;
}
