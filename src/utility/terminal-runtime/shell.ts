import { accessSync, constants } from "node:fs";
import path from "node:path";
import { powershellProgram } from "@riziro/desktop/processes";

interface Shell {
  program: string;
  args: string[];
  title: string;
}

interface Place {
  platform: NodeJS.Platform;
  env: NodeJS.ProcessEnv;
  isExecutable(file: string): boolean;
}

const here: Place = { platform: process.platform, env: process.env, isExecutable };

/** The shell that the person has chosen for this machine. No page names a program. */
export function resolveDefaultShell({ platform, env, isExecutable } = here): Shell {
  if (platform === "win32") {
    const powershell = powershellProgram(env);
    if (isExecutable(powershell)) return { program: powershell, args: ["-NoLogo"], title: "PowerShell" };
    return { program: env["ComSpec"] || "cmd.exe", args: [], title: "Command Prompt" };
  }
  const chosen = env["SHELL"];
  const usual = platform === "darwin" ? "/bin/zsh" : "/bin/bash";
  const program = chosen && isExecutable(chosen) ? chosen : usual;
  return { program, args: ["-l"], title: path.posix.basename(program) || "Terminal" };
}

/** The environment of this process is the person's own: the host has taken out what is only its. */
export function buildTerminalEnv(env: NodeJS.ProcessEnv = process.env): Record<string, string> {
  const own = Object.entries(env).filter((entry): entry is [string, string] => typeof entry[1] === "string");
  return { ...Object.fromEntries(own), TERM: "xterm-256color", COLORTERM: "truecolor" };
}

function isExecutable(file: string): boolean {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
