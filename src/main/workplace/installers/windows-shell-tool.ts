/*
 * Gets a Git for Windows installer onto the machine when an agent asks for it. The lookup takes
 * the manifest entry for win32 and the machine's architecture, and the tool repeats it at each
 * run, not when it is created. The entry found is downloaded under a key made from the session,
 * then launched, and the outcome says that the person still has to finish the installation. An
 * abort reaches the download through that same key.
 */
import { defineAgentTool, jsonOutcome, type AgentTool } from "@riziro/agent-core/contract";
import * as z from "zod";
import { findInstallerEntry, type createInstallers } from ".";

type Installers = ReturnType<typeof createInstallers>;

interface WindowsShellToolContext {
  installers: Pick<Installers, "fetchInstallerManifest" | "download" | "launch" | "cancel">;
  sessionId: string;
  arch: string;
}

/**
 * Whatever is not "arm64" counts as x64, so "ia32" also gets the x64 entry.
 */
const archOf = (machine: string) => (machine === "arm64" ? "arm64" : "x64");

/** Whether there is one for this machine that we can check. Without it the tool could only fail. */
export async function findShellInstaller(installers: Pick<Installers, "fetchInstallerManifest">, machine: string) {
  const manifest = await installers.fetchInstallerManifest();
  return findInstallerEntry(manifest, "git-for-windows", archOf(machine), "win32");
}

/** For an agent that cannot run a single command. The person still clicks through the installer. */
export function createWindowsShellTool({ installers, sessionId, arch: machine }: WindowsShellToolContext): AgentTool {
  return defineAgentTool({
    server: "windows-shell",
    name: "InstallWindowsShell",
    knownAs: "InstallWindowsShell",
    description:
      "Install Git for Windows, which provides Git Bash. Use this only when the task cannot be done without running commands and this Windows device has neither Git Bash nor WSL; never to look at files or to answer a question. It downloads the official installer, verifies its checksum and opens it. The user has to approve and finish the installer before any Bash work is tried again.",
    input: () => z.object({}),
    async run(_, { signal }) {
      const entry = await findShellInstaller(installers, machine);
      if (!entry) {
        const way = "请让用户从 https://gitforwindows.org 下载并安装，装好后再试";
        throw new Error(`未找到当前设备（${archOf(machine)}）对应的 Git for Windows 安装包。${way}`);
      }
      // Download and cancel must use the same key; with the session in it, an abort here leaves
      // another session's download alone.
      const key = `agent-git-for-windows-${sessionId}`;
      const cancel = () => installers.cancel(key);
      signal.addEventListener("abort", cancel, { once: true });
      try {
        const { filePath } = await installers.download(entry, key, () => {});
        // If the download resolves although an abort came meanwhile, this keeps the installer from
        // opening.
        signal.throwIfAborted();
        await installers.launch(filePath);
        const told = jsonOutcome({
          installer: "git-for-windows",
          version: entry.version,
          filePath,
          message:
            "已下载并打开 Git for Windows 安装程序。请完成安装后重试原任务；Riziro 会在下次运行时自动检测 Git Bash。",
        });
        return { ...told, left: {} };
      } finally {
        // The signal can outlive this run, and a later abort must not cancel under this key.
        signal.removeEventListener("abort", cancel);
      }
    },
  });
}
