import { spawn } from "node:child_process";
import { projectFolder } from "./project.mjs";

/** What the person must know or do; the message is shown as it stands, without a stack. */
export class SetupError extends Error {}

/** Runs a program quietly; its output is shown only when it fails. */
export function run(command, args, { environment = {}, failure }) {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {
      cwd: projectFolder,
      env: { ...process.env, ...environment },
      stdio: ["ignore", "pipe", "pipe"],
      shell: process.platform === "win32" && command === "npm",
    });
    const output = [];
    child.stdout.on("data", (data) => output.push(data));
    child.stderr.on("data", (data) => output.push(data));
    child.once("error", (error) => reject(new SetupError(`${failure}\n${error.message}`)));
    child.once("close", (code) => {
      if (code === 0) resolve();
      else reject(new SetupError(`${Buffer.concat(output).toString().trim()}\n\n${failure}`));
    });
  });
}
