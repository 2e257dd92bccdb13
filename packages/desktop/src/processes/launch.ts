import path from "node:path";
import { findProgram, programAt, windowsProgram, type Environment } from "./find-program";

interface Launch {
  command: string;
  args: readonly string[];
  /** The arguments are one line that is written for Windows' command interpreter. */
  isVerbatim: boolean;
}

/**
 * How a program is started, by its name or its path. `npm`, `npx` and all programs that they install are batch files on
 * Windows, which only the interpreter runs. Throws an error with the code "ENOENT" when there is no such program.
 */
export function launchOf(command: string, args: readonly string[], env?: Environment): Launch {
  const program = locate(command, env);
  return process.platform === "win32" && /\.(cmd|bat)$/i.test(program)
    ? { command: windowsProgram("cmd.exe"), args: batchArguments(program, args), isVerbatim: true }
    : { command: program, args, isVerbatim: false };
}

function locate(command: string, env?: Environment): string {
  // A missing one fails under its own name.
  if (path.isAbsolute(command)) return programAt(command) ?? command;
  const program = path.basename(command) === command ? findProgram(command, env) : undefined;
  if (!program) throw Object.assign(new Error(`找不到程序“${command}”`), { code: "ENOENT" });
  return program;
}

/**
 * The interpreter reads the line, and then the batch file's copy of it: within quotes nothing has a meaning for either
 * but a variable's sign, which an empty piece of a variable keeps from naming one.
 */
export function batchArguments(file: string, args: readonly string[]): string[] {
  const words = [file, ...args].map((word) => {
    if (/[\r\n]/.test(word)) throw new Error("在 Windows 上，命令和参数不能包含换行");
    const quoted = word.replaceAll('"', '""').replace(/\\+$/, "$&$&");
    return `"${quoted}"`.replaceAll("%", "%%cd:~,%");
  });
  return ["/d", "/e:on", "/v:off", "/s", "/c", `"${words.join(" ")}"`];
}
