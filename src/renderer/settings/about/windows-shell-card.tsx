/*
 * Shows on Windows which shells were found and which one agents use. One runtime status feeds the
 * whole card: it is read when the card appears and replaced by the answer of a recheck. Missing
 * shells, the choice between two and the shell in use are all derived from it at each render,
 * together with the stored preference. On other platforms nothing is drawn.
 */
import type { RuntimeStatus } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { useHostData } from "../../lib/use-host-data";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { downloadPages } from "../../controls/environment/download-pages";
import { EnvironmentCheckCard } from "../../controls/environment/environment-check-card";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { StatusNotice } from "../../ui/status-notice";

/** Only Windows has no shell of its own in which agents could run commands. */
export function WindowsShellCard() {
  // The platform is tested outside ShellCard so that its hooks, and with them the request for the
  // status, do not run elsewhere.
  return desktopAPI.getPlatformInfo().platform === "win32" ? <ShellCard /> : null;
}

/**
 * The const assertion keeps the values as literal types, where a plain array would widen them to
 * string.
 */
const preferences = [
  { value: "auto", label: "自动" },
  { value: "git-bash", label: "Git Bash" },
  { value: "wsl", label: "WSL" },
] as const;

function ShellCard() {
  const preference = useAppSetting("agentShellPreference") ?? "auto";
  const update = useSetAtom(updateAppSettingsAtom);
  const { value: status, failure: readingFailure, show } = useHostData("Shell 环境", desktopAPI.getRuntimeStatus);
  const [isChecking, setIsChecking] = useState(false);
  // Kept apart from the failure of the first reading: when a recheck fails, the shells found
  // earlier stay visible below the message.
  const [checkFailure, setCheckFailure] = useState<string | null>(null);
  const shell = status?.shell;
  // Without a status this is not true but undefined, so shells that are merely unknown are not
  // reported as missing.
  const isMissing = shell && !shell.gitBash.available && !shell.wsl.available;
  const hasBoth = shell?.gitBash.available && shell.wsl.available;
  // The preference counts only where there is a choice. With "wsl" stored but only Git Bash found,
  // hasBoth is false and the recommended shell is named; with both found, "wsl" wins, while "auto"
  // again leaves it to the recommendation.
  const used = hasBoth && preference !== "auto" ? preference : shell?.recommended;

  async function check() {
    setIsChecking(true);
    setCheckFailure(null);
    try {
      // The answer is a runtime status itself, so it goes straight to the card without a second
      // reading.
      show(await desktopAPI.reinitRuntime());
    } catch (error) {
      console.error("[Shell 环境检测] 检测失败:", error);
      setCheckFailure(failureText(error));
    } finally {
      // Runs after success and failure alike; otherwise a failed check would leave the button
      // busy.
      setIsChecking(false);
    }
  }

  // Nothing is drawn until the first reading has ended, which avoids a flash of wrong warnings.
  // After a failed reading the card does appear, since its button is the way to try again.
  if (!shell && !readingFailure) return null;
  return (
    <section className="flex flex-col gap-3">
      <SettingGroup
        title="Shell 环境（Windows）"
        description="Agent 模式需要 Git Bash 或 WSL 支持"
        actions={
          <>
            {isMissing && <Badge tone="danger">!</Badge>}
            <Button size="small" icon={<RefreshCw />} isBusy={isChecking} onClick={() => void check()}>
              {isChecking ? "检测中..." : shell ? "重新检查" : "重新检查 Shell"}
            </Button>
          </>
        }
      >
        {checkFailure && <StatusNotice message={`Shell 环境检测失败：${checkFailure}。请点击“重新检查”。`} />}
        {shell ? <Shells {...shell} /> : <StatusNotice message={`Shell 状态读取失败：${readingFailure}`} />}
        {hasBoth && (
          <SettingRow label="Agent 使用的 Shell" description="从下一轮对话起，Agent 在这里运行命令。">
            <SegmentedChoice
              options={preferences}
              value={preference}
              onChange={(agentShellPreference) => void update({ agentShellPreference }, "保存失败，请重试")}
            />
          </SettingRow>
        )}
      </SettingGroup>
      {used && <Notice title="当前使用：">{used === "git-bash" ? "Git Bash（推荐）" : "WSL"}</Notice>}
      {isMissing && (
        <Notice tone="danger" title="未检测到可用的 Shell 环境！">
          Agent 模式需要 Git Bash 或 WSL 才能运行。请安装其中之一后重启应用。
        </Notice>
      )}
    </section>
  );
}

function Shells({ gitBash, wsl }: NonNullable<RuntimeStatus["shell"]>) {
  // The distributions are shown only when WSL is available: a default of Ubuntu beside Debian
  // reads "默认发行版: Ubuntu (Ubuntu, Debian)". Otherwise the error takes that place, or "未安装" if
  // there is none. A version of null is passed on as null, because the template would turn it into
  // the text "WSL null".
  const { defaultDistro, distros } = wsl;
  return (
    <>
      <EnvironmentCheckCard
        name="Git Bash"
        status={gitBash.available ? "success" : "error"}
        version={gitBash.version}
        requirement="Git for Windows 自带"
        statusText={(gitBash.available ? gitBash.path : gitBash.error) ?? "未安装"}
        action={{ type: "download", installerId: "git-for-windows", fallbackUrl: downloadPages.gitForWindows }}
      />
      <EnvironmentCheckCard
        name="WSL"
        status={wsl.available ? "success" : "error"}
        version={wsl.version === null ? null : `WSL ${wsl.version}`}
        requirement="WSL 1 或 WSL 2"
        statusText={
          wsl.available ? `默认发行版: ${defaultDistro ?? "未设置"} (${distros.join(", ")})` : (wsl.error ?? "未安装")
        }
        action={{ type: "open", url: downloadPages.wsl }}
      />
    </>
  );
}
