/*
 * Shows the last stored check of Node.js and Git and lets someone run it again. The result is no
 * local state: a run writes it to the app settings, and the component reads it back from there, so
 * it is still at hand when the page is opened again. Only the progress and the failure of a run
 * live here. Programs turns a result into one card for each program.
 */
import type { EnvironmentCheckResult } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { downloadPages } from "../../controls/environment/download-pages";
import { environmentNeedsAttentionAtom } from "../../state/environment";
import { EnvironmentCheckCard } from "../../controls/environment/environment-check-card";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { Badge } from "../../ui/badge";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { StatusNotice } from "../../ui/status-notice";

/** Node.js and Git, against the versions that agents need. */
export function EnvironmentCheckSection() {
  const result = useAppSetting("lastEnvironmentCheck");
  const update = useSetAtom(updateAppSettingsAtom);
  const needsAttention = useAtomValue(environmentNeedsAttentionAtom);
  const [isChecking, setIsChecking] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  // The former result stays on the page during a run and after a failed one, where it stands below
  // the failure message. The text for an empty page needs both to be missing.
  async function check() {
    setIsChecking(true);
    setFailure(null);
    try {
      // Both calls start together, and nothing is stored until both have succeeded. If either
      // rejects, the settings keep the former result.
      const [lastEnvironmentCheck] = await Promise.all([desktopAPI.checkEnvironment(), desktopAPI.reinitRuntime()]);
      // Awaited inside the try, so the button stays busy until the result is stored, and a failure
      // to store it is shown like a failed check.
      await update({ lastEnvironmentCheck });
    } catch (error) {
      console.error("[环境检测] 检测失败:", error);
      setFailure(failureText(error));
    } finally {
      setIsChecking(false);
    }
  }

  return (
    <section className="flex flex-col gap-3">
      <SettingGroup
        title="环境检测"
        description="Node.js 与 Git 的安装检查；实际使用的 Bun、Shell 与运行时可用性见上方摘要。"
        actions={
          <>
            {needsAttention && (
              <>
                <Badge tone="danger">!</Badge>
                <Button size="small" onClick={() => void update({ environmentCheckSkipped: true })}>
                  不再提醒
                </Button>
              </>
            )}
            <Button size="small" icon={<RefreshCw />} isBusy={isChecking} onClick={() => void check()}>
              {isChecking ? "检测中..." : "重新检查"}
            </Button>
          </>
        }
      >
        {failure && <StatusNotice message={`环境检测失败：${failure}。请点击“重新检查”。`} />}
        {result && <Programs result={result} />}
        {!result && !failure && (
          <p className="px-4 py-3 text-control text-muted-foreground">
            {isChecking ? "正在检测本地运行环境…" : "尚无检测结果，请点击“重新检查”。"}
          </p>
        )}
      </SettingGroup>
      {result?.platform === "win32" && (
        <Notice title="Windows 用户建议：">
          安装时请选择默认路径（C:\Program Files\...），并确保勾选"添加到 PATH"选项
        </Notice>
      )}
    </section>
  );
}

/**
 * Node.js can end in three states, Git in two. On macOS the Node.js card offers a download with
 * the page as its fallback; on other platforms it opens the page.
 */
function Programs({ result: { nodejs, git } }: { result: EnvironmentCheckResult }) {
  // Node.js 20, reported as meeting the minimum but not the recommendation, gives a warning. One
  // below the minimum is an error, just as a missing one is.
  const isOld = nodejs.installed && nodejs.meetsMinimum && !nodejs.meetsRecommended;
  const nodeUrl = nodejs.downloadUrl || downloadPages.node;
  return (
    <>
      <EnvironmentCheckCard
        name="Node.js"
        status={isOld ? "warning" : nodejs.installed && nodejs.meetsMinimum ? "success" : "error"}
        version={nodejs.version}
        requirement="推荐 22 LTS，最低 18 LTS"
        statusText={isOld ? `v${nodejs.version} (建议升级到 22 LTS 以获得最佳体验)` : undefined}
        action={
          desktopAPI.getPlatformInfo().platform === "darwin"
            ? { type: "download", installerId: "nodejs", fallbackUrl: nodeUrl }
            : { type: "open", url: nodeUrl }
        }
      />
      <EnvironmentCheckCard
        name="Git"
        status={git.installed && git.meetsRequirement ? "success" : "error"}
        version={git.version}
        requirement="版本 >= 2.0"
        action={{ type: "open", url: git.downloadUrl || downloadPages.git }}
      />
    </>
  );
}
