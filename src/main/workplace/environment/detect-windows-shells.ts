/*
 * Looks for Git Bash and WSL at the same time and recommends Git Bash when both are there. For Git
 * Bash, candidate files are run one after another until one tells its version; WSL counts as
 * available only when it lists at least one distribution. A result passed in as known is reused if
 * it was available, while one that was not is looked for again.
 */
import { windowsProgram } from "@riziro/desktop/processes";
import type { RuntimeToolStatus, WindowsShellStatus } from "@riziro/shared/messages";
import { filesIn, installFolderOf, unavailable, versionOf, windowsFolders } from "./detect-programs";
import { outputOf, type Machine } from "./machine";

type WslStatus = WindowsShellStatus["wsl"];

/** A shell that `known` has found is not looked for again. */
export async function detectWindowsShells(machine: Machine, known?: WindowsShellStatus): Promise<WindowsShellStatus> {
  const [gitBash, wsl] = await Promise.all([
    known?.gitBash.available ? known.gitBash : detectGitBash(machine),
    known?.wsl.available ? known.wsl : detectWsl(machine),
  ]);
  return { gitBash, wsl, recommended: gitBash.available ? "git-bash" : wsl.available ? "wsl" : null };
}

async function detectGitBash(machine: Machine): Promise<RuntimeToolStatus> {
  const { scoop, localScoop, programs } = windowsFolders(machine);
  const onPath = machine.find("bash");
  // Earlier entries win. The bash on the PATH comes last, after the places where Git for Windows
  // is expected.
  const candidates = [
    ...filesIn([scoop, localScoop], "apps/git/current/bin/bash.exe", "apps/git/current/usr/bin/bash.exe"),
    ...filesIn(programs, "Git/bin/bash.exe"),
    ...filesIn(programs, "Git/usr/bin/bash.exe"),
    ...filesIn([installFolderOf(machine, "GitForWindows")], "bin/bash.exe", "usr/bin/bash.exe"),
    // The bash.exe of Windows itself only starts WSL.
    ...(onPath && !/\\(?:System32|WindowsApps)\\/i.test(onPath) ? [onPath] : []),
  ];
  // A file that exists but tells no version is passed over for the next one. They run one by one,
  // so nothing is started after the first success.
  for (const path of candidates.filter((file) => machine.exists(file))) {
    const version = await versionOf(machine, path);
    if (version) return { available: true, version, path, error: null };
  }
  console.warn("[Git Bash 检测] 未找到可用的 Git Bash 环境");
  return unavailable("未找到 Git Bash 环境，请安装 Git for Windows");
}

async function detectWsl(machine: Machine): Promise<WslStatus> {
  const output = await outputOf(machine, windowsProgram("wsl.exe", machine.env), ["--list", "--verbose"], 10_000);
  const list = parseWslList(output ?? "");
  if (list.distros.length > 0) return { available: true, ...list, error: null };
  // No output at all means that WSL did not answer; output without a distribution means that it
  // did. Only this warning tells the two apart, as the returned error is the same.
  console.warn(`[WSL 检测] ${output === undefined ? "WSL 未就绪" : "WSL 已安装但未安装任何发行版"}`);
  return { available: false, ...list, error: "WSL 未就绪，请先安装 WSL 和一个 Linux 发行版" };
}

function parseWslList(text: string): Pick<WslStatus, "version" | "defaultDistro" | "distros"> {
  // Only a distribution's line ends in a number; the header and the system's advice come in the system's language.
  const rows = [...text.matchAll(/^[ \t]*(\*)?[ \t]*([^\s*]+)[ \t]+\S.*[ \t](\d+)\s*$/gm)];
  // The star marks the default: "* Ubuntu-24.04   Running   2" gives that name and "2". The
  // version is thus the default's alone, even if other distributions have another. Without a
  // starred row both end as null.
  const [, , defaultDistro = null, version] = rows.find(([, star]) => star) ?? [];
  return {
    version: version === "1" ? 1 : version === "2" ? 2 : null,
    defaultDistro,
    distros: rows.map((row) => row[2]!),
  };
}
