/** `npx` and all programs that npm installs are batch files on Windows. Only its command interpreter runs those. */
import { findProgram, type Environment } from "@riziro/desktop/processes";

export interface Launch {
  command: string;
  args: readonly string[];
  /** The arguments are one line that is written for the interpreter. */
  isVerbatim?: boolean;
}

/** As given where the command is a program, or is found nowhere. */
export function launchOf(command: string, args: readonly string[], env: Environment): Launch {
  if (process.platform !== "win32") return { command, args };
  const isBatchFile = /\.(cmd|bat)$/i.test(command);
  if (!isBatchFile && (/[\\/]/.test(command) || findProgram(command, env))) return { command, args };
  const file = isBatchFile ? command : [".cmd", ".bat"].map((end) => findProgram(command + end, env)).find(Boolean);
  return file
    ? { command: env["ComSpec"] ?? "cmd.exe", args: batchArguments(file, args), isVerbatim: true }
    : { command, args };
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
