/** PowerShell takes about a second to start, and the end of every turn asks it something. So one stays. */
import { spawn, type ChildProcess } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Socket } from "node:net";

const ARGUMENTS = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", "-"];
const ANSWER_MS = 10_000;

interface Question {
  /** Written after the script's own output. */
  token: string;
  answer(output: string): void;
}

/**
 * What it returns runs a script of one line and answers with its output: empty when the shell has died or took too
 * long, and then the next script gets a new one. The shell keeps no program alive, and ends when its input closes.
 */
export function createPersistentPowerShell(program: string): (script: string) => Promise<string> {
  let shell: ChildProcess | undefined;
  let output = "";
  const questions: Question[] = [];

  function reset(): void {
    shell?.kill();
    [shell, output] = [undefined, ""];
    for (const { answer } of questions.splice(0)) answer("");
  }

  function hear(text: string): void {
    output += text;
    while (questions[0] && output.includes(questions[0].token)) {
      const { token, answer } = questions.shift()!;
      const [said, rest] = output.split(token) as [string, string];
      output = rest;
      answer(said.trim());
    }
  }

  function start(): ChildProcess {
    const child = spawn(program, ARGUMENTS, { stdio: ["pipe", "pipe", "ignore"], windowsHide: true });
    const onLost = () => shell === child && reset();
    child.on("error", onLost).on("exit", onLost).unref();
    (child.stdin as Socket).on("error", onLost).unref();
    (child.stdout as Socket)
      .setEncoding("utf8")
      .on("data", (text: string) => shell === child && hear(text))
      .unref();
    return child;
  }

  return (script) =>
    new Promise((resolve) => {
      shell ??= start();
      const token = `__RIZIRO_PS_END_${randomUUID()}__`;
      const timer = setTimeout(reset, ANSWER_MS);
      const answer = (said: string) => {
        clearTimeout(timer);
        resolve(said);
      };
      questions.push({ token, answer });
      shell.stdin!.write(`${script}\nWrite-Output "${token}"\n`);
    });
}
