/*
 * Reloads the runtime status and the installer manifest on mounting and whenever the person asks
 * for another check, then shows one row for the shell and one for Node.js. The manifest is stored
 * in its atom here, while the status is only read from one. Two pure functions turn that status
 * into the props of a card, and the notices below the rows wait until a status is known.
 */
import type { RuntimeStatus } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { RefreshCw } from "lucide-react";
import { useEffect, useState, type ComponentProps } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import {
  installerManifestAtom,
  nodeAvailableAtom,
  runtimeStatusAtom,
  windowsShellReadyAtom,
} from "../../state/environment";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { downloadPages } from "./download-pages";
import { EnvironmentCheckCard } from "./environment-check-card";

/** Looks for what agents need on this machine, and helps to get it. */
export function EnvironmentCheckPanel() {
  const status = useAtomValue(runtimeStatusAtom);
  const setManifest = useSetAtom(installerManifestAtom);
  const isShellReady = useAtomValue(windowsShellReadyAtom);
  const hasNode = useAtomValue(nodeAvailableAtom);
  // `wanted` counts the checks asked for and `done` holds the number of the last one that settled.
  // Starting at 1 and 0 makes the button busy from the first render, before the effect has run; a
  // press then moves `wanted` to 2, which starts the effect again.
  const [wanted, setWanted] = useState(1);
  const [done, setDone] = useState(0);
  const { platform } = desktopAPI.getPlatformInfo();
  const isWindows = platform === "win32";

  useEffect(() => {
    // Either call failing skips `setManifest`, so the atom keeps its former value. `finally` runs
    // in both cases and frees the button after a failure too.
    Promise.all([desktopAPI.reinitRuntime(), desktopAPI.fetchInstallerManifest()])
      .then(([, manifest]) => setManifest(manifest))
      .catch((error: unknown) => console.error("[EnvironmentCheckPanel] 检测失败:", error))
      .finally(() => setDone(wanted));
  }, [wanted, setManifest]);

  return (
    <div className="flex flex-col gap-3">
      <SettingGroup
        title={isWindows ? "Windows 环境检测" : "本地环境检测"}
        description={
          isWindows
            ? "Riziro 在 Windows 上需要 Git Bash 或 WSL 才能运行 Agent"
            : "检查 Riziro 运行 Agent 所需的本地工具"
        }
        actions={
          <Button size="small" icon={<RefreshCw />} isBusy={done < wanted} onClick={() => setWanted(wanted + 1)}>
            重新检测
          </Button>
        }
      >
        <EnvironmentCheckCard {...shellRow(status, isWindows)} />
        <EnvironmentCheckCard {...nodeRow(status, platform)} />
      </SettingGroup>
      {status && isWindows && !isShellReady && (
        <Notice tone="danger">
          Shell 环境未就绪：现在发送 Agent 消息会失败。请先安装 Git for Windows （会附带 Git
          Bash），安装完成后点「重新检测」。
        </Notice>
      )}
      {status && isShellReady && !hasNode && (
        <Notice tone="warning">未检测到 Node.js。如果不使用基于 npx 的 MCP 服务器，可以忽略此项。</Notice>
      )}
    </div>
  );
}

type Row = ComponentProps<typeof EnvironmentCheckCard>;

/**
 * The order of the cases decides what is shown: no status yet means checking, any system but
 * Windows passes without a look at `shell`, and Git Bash is named before WSL when both are there.
 */
function shellRow(status: RuntimeStatus | null, isWindows: boolean): Row {
  const name = "Shell 环境";
  const requirement = isWindows ? "必需 · Git Bash 或 WSL 任一可用即可" : "必需 · 使用系统 Shell";
  if (!status) return { name, requirement, status: "checking", statusText: "正在检测..." };
  if (!isWindows) return { name, requirement, status: "success", statusText: "系统 Shell 已可用" };
  // Without `shell` both names are undefined, so the row ends in the error case with its download.
  const { gitBash, wsl } = status.shell ?? {};
  if (gitBash?.available) {
    return { name, requirement, status: "success", statusText: `Git Bash v${gitBash.version ?? ""} 已可用` };
  }
  if (wsl?.available) {
    return { name, requirement, status: "success", statusText: `WSL ${wsl.defaultDistro ?? ""} 已可用` };
  }
  return {
    name,
    requirement,
    status: "error",
    statusText: "未检测到 Git Bash 或 WSL",
    action: { type: "download", installerId: "git-for-windows", fallbackUrl: downloadPages.gitForWindows },
  };
}

/**
 * A missing Node.js is a warning and not an error, since only MCP servers started through npx need
 * it. The card shows the action for both.
 */
function nodeRow(status: RuntimeStatus | null, platform: string): Row {
  const name = "Node.js";
  const requirement = "推荐 · 仅在使用 MCP 服务器（npx xxx）时需要";
  if (!status) return { name, requirement, status: "checking", statusText: "正在检测..." };
  const { available, version } = status.node;
  if (available) {
    return { name, requirement, status: "success", version, statusText: version ? `v${version} 已安装` : "已安装" };
  }
  const url = downloadPages.node;
  // "win32" and "darwin" get the installer button; "linux", for example, gets a link to the
  // download page.
  const action: Row["action"] = ["win32", "darwin"].includes(platform)
    ? { type: "download", installerId: "nodejs", fallbackUrl: url }
    : { type: "open", url };
  return { name, requirement, status: "warning", statusText: "未安装（可选）", action };
}
