import { RefreshCw } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { Button } from "../../ui/button";
import { SettingRow } from "../../ui/setting-row";

/** What the operating system says now; the host asks it anew for every connection. */
export function DetectedProxy() {
  const { value, failure, isLoading, reload } = useHostData("系统代理", desktopAPI.detectSystemProxy);
  const text = failure ?? value?.proxyUrl ?? value?.message;
  return (
    <SettingRow label="检测到的代理" description={<span role="status">{text ?? "正在检测…"}</span>}>
      <Button icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
        重新检测
      </Button>
    </SettingRow>
  );
}
