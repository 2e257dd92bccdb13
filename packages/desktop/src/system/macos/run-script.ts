import { runProcess } from "../../processes";

/**
 * Runs one of our scripts in the system's script runner. The script is fixed text with a function `run`; what it works
 * on reaches it as its one argument, and its answer comes back the same way.
 */
export async function runScript<Answer>(
  script: string,
  request: unknown,
  options: { input?: Uint8Array; maxOutputBytes?: number } = {},
): Promise<Answer> {
  const args = ["-l", "JavaScript", "-e", script, JSON.stringify(request)];
  const { exitCode, stdout, stderr } = await runProcess("osascript", args, options);
  if (exitCode !== 0) throw new Error(`系统脚本失败：${stderr.trim().split("\n")[0]}`);
  return JSON.parse(stdout) as Answer;
}
