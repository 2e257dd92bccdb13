/*
 * Lets the person leave developer mode once a question is confirmed. The answer of the host
 * decides, not the fact that the call came back: only settings that show the mode as off count as
 * success. Then the question closes and the dialog goes to the general tab. After a failure the
 * question stays open with the reason, so that it can be confirmed again.
 */
import { useSetAtom } from "jotai";
import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { settingsActiveTabAtom } from "../../state/settings/settings-dialog";
import { Button } from "../../ui/button";
import { Confirmation } from "../../ui/confirmation";
import { Notice } from "../../ui/notice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

export function DeveloperTab() {
  const showTab = useSetAtom(settingsActiveTabAtom);
  const [isAsking, setIsAsking] = useState(false);
  const [isBusy, setIsBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);

  async function leave(): Promise<void> {
    // A second confirmation while the first still runs is dropped.
    if (isBusy) return;
    setFailure(null);
    setIsBusy(true);
    try {
      const { developerModeEnabled } = await desktopAPI.updateSettings({ developerModeEnabled: false });
      // Thrown into the catch below, so that a refusal without an error is told like any other
      // failure.
      if (developerModeEnabled) throw new Error("应用未确认关闭开发者模式");
      setIsAsking(false);
      // The entry to this tab is to be hidden along with the mode, so the dialog moves on to
      // another one.
      showTab("general");
      toast.success("开发者模式已关闭");
    } catch (error) {
      setFailure(`关闭开发者模式失败：${failureText(error)}`);
      toast.error("关闭开发者模式失败", { description: failureText(error) });
    } finally {
      // Needed after a failure as well, or the buttons would stay locked.
      setIsBusy(false);
    }
  }

  return (
    <div className="flex flex-col gap-6">
      {failure && <Notice tone="danger">{failure}</Notice>}
      <SettingGroup
        title="开发者模式"
        description="管理开发者与插件能力。开发者模式不会绕过权限、安全规则或模型服务端约束。"
      >
        <p className="px-4 py-3 text-control">
          开发者模式只控制开发者与插件入口的可见性；Agent 的基础表达规则、权限和运行时能力由主进程策略统一管理。
        </p>
      </SettingGroup>
      <SettingGroup>
        <SettingRow label="退出开发者模式" description="关闭后会隐藏开发者与插件入口；已安装插件及其数据不会被删除。">
          <Button disabled={isBusy} onClick={() => setIsAsking(true)}>
            退出开发者模式
          </Button>
        </SettingRow>
      </SettingGroup>
      <Confirmation
        isOpen={isAsking}
        title="退出开发者模式？"
        description="开发者和插件入口会隐藏；已安装插件及私有数据保留。"
        failure={failure}
        confirmLabel={isBusy ? "关闭中…" : "确认退出"}
        isBusy={isBusy}
        onConfirm={() => void leave()}
        onCancel={() => setIsAsking(false)}
      />
    </div>
  );
}
