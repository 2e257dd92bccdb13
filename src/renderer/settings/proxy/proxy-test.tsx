import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { SettingRow } from "../../ui/setting-row";

/** Tries what is in force now. */
export function ProxyTest() {
  const [result, setResult] = useState<{ success: boolean; message: string } | null>(null);
  const test = useAction("代理没能测试", async () => setResult(await desktopAPI.testProxy()));
  const text = test.isBusy ? "正在测试…" : (result?.message ?? "经过当前的代理连接网络");
  const tone = test.isBusy || !result ? "" : result.success ? "text-success" : "text-danger";
  return (
    <SettingRow
      label="连接测试"
      description={
        <span role="status" className={tone}>
          {text}
        </span>
      }
    >
      <Button isBusy={test.isBusy} onClick={test.run}>
        测试代理
      </Button>
    </SettingRow>
  );
}
