/** A program that is started from the desktop lacks what a terminal would have, above all half of the PATH. */
import { posix } from "node:path";
import type { Machine } from "./machine";
import { joinPath, newEntries, pathEntriesOf, pathKeyOf, splitPath } from "./search-path";

const MARKER = "__RIZIRO_ENVIRONMENT__";
const LOGIN_SHELL_MS = 10_000;
/** These variables describe the shell that was asked, not the person's environment. */
const OF_THE_PROBE = new Set(["_", "PWD", "OLDPWD", "SHLVL", "TERM", "GIT_TERMINAL_PROMPT"]);

const REGISTRY_PATHS = [
  ["系统", "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment"],
  ["用户", "HKCU\\Environment"],
] as const;

/** Widens the host's own environment, and answers whether that went well. */
export async function loadShellEnvironment(machine: Machine, isPackaged: boolean): Promise<boolean> {
  if (isPackaged && machine.platform === "darwin") return takeOverLoginShell(machine);
  if (isPackaged && machine.platform === "win32") loadWindowsRegistryPath(machine);
  return true;
}

function loadWindowsRegistryPath(machine: Machine): void {
  console.info("[Windows 环境] 正在从注册表加载 PATH...");
  let total = 0;
  for (const [whose, key] of REGISTRY_PATHS) {
    const value = machine.registryText(key, "Path");
    if (!value) continue;
    const count = mergePathEntries(machine, splitPath(value, "win32"));
    console.info(`[Windows 环境] ${whose} PATH: 新增 ${count} 个路径`);
    total += count;
  }
  console.info(`[Windows 环境] PATH 加载完成，共新增 ${total} 个路径`);
}

async function takeOverLoginShell(machine: Machine): Promise<boolean> {
  const { env, home } = machine;
  const shell = env["SHELL"] || "/bin/zsh";
  console.info(`[Shell 环境] 正在从 ${shell} 加载环境变量...`);
  try {
    const { PATH: loginPath, ...others } = await loadLoginShellEnv(machine, shell);
    // What the host was started with was meant for it, and a profile does not move its data.
    const taken = Object.entries(others).filter(
      ([name]) => !(name in env || OF_THE_PROBE.has(name) || name.startsWith("RIZIRO_")),
    );
    Object.assign(env, Object.fromEntries(taken));
    env["PATH"] = joinPath([...splitPath(loginPath, "darwin"), ...pathEntriesOf(env, "darwin")], "darwin");
    console.info(`[Shell 环境] 成功加载 ${taken.length + 1} 个环境变量`);
    return true;
  } catch (error) {
    console.warn(`[Shell 环境] 加载失败: ${(error as Error).message}`);
    console.warn("[Shell 环境] 应用 fallback 路径...");
    const ownFolders = [".local/bin", ".bun/bin", ".volta/bin", ".cargo/bin"].map((name) => posix.join(home, name));
    mergePathEntries(machine, ["/opt/homebrew/bin", "/usr/local/bin", ...ownFolders]);
    return false;
  }
}

/** Puts the folders that exist and are new in front of the host's PATH, and counts them. */
function mergePathEntries({ env, platform, exists }: Machine, folders: readonly string[]): number {
  const current = pathEntriesOf(env, platform);
  const taken = newEntries(folders, current, platform).filter((folder) => exists(folder));
  if (taken.length > 0) env[pathKeyOf(env)] = joinPath([...taken, ...current], platform);
  return taken.length;
}

/**
 * Version managers write themselves into the file that these shells read, or read whole, only when they are interactive.
 * Some people's then start a program that needs a terminal, tmux or another shell, and only the plain way has an answer.
 */
export async function loadLoginShellEnv(machine: Machine, shellPath: string): Promise<Record<string, string>> {
  if (!/^(zsh|bash)$/.test(posix.basename(shellPath))) return askLoginShell(machine, shellPath, ["-l"]);
  return askLoginShell(machine, shellPath, ["-i", "-l"]).catch(() => askLoginShell(machine, shellPath, ["-l"]));
}

async function askLoginShell(machine: Machine, shellPath: string, manner: readonly string[]) {
  const env = {
    HOME: machine.env["HOME"],
    USER: machine.env["USER"],
    SHELL: shellPath,
    TERM: "xterm-256color",
    APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP: "1",
    GIT_TERMINAL_PROMPT: "0",
  };
  // At home: in a project, managers of versions would put programs of its own on the path.
  const { exitCode, stdout, stderr } = await machine
    .run(shellPath, [...manner, "-c", `echo ${MARKER}; /usr/bin/env -0 || /usr/bin/env`], {
      env,
      cwd: machine.home,
      timeoutMs: LOGIN_SHELL_MS,
    })
    .catch((cause: unknown) => Promise.reject(new Error("执行 login shell 失败", { cause })));
  if (exitCode !== 0) {
    throw new Error(
      `执行 login shell 失败${exitCode === null ? "" : ` (exit ${exitCode})`}${stderr.trim() && `: ${stderr.trim()}`}`,
    );
  }
  if (!stdout.includes(MARKER)) throw new Error("无法找到环境变量输出标记");
  const printed = stdout.slice(stdout.indexOf(MARKER) + MARKER.length).trimStart();
  // Before macOS 13 only line ends stand between them, and keys have some of their own.
  const variables = printed.split(printed.includes("\0") ? "\0" : "\n");
  return Object.fromEntries(
    variables.flatMap((variable) => {
      const [, name, value] = /^([A-Za-z_]\w*)=(.*)$/s.exec(variable) ?? [];
      return name ? [[name, value!]] : [];
    }),
  );
}
