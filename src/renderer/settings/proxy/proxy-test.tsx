import { useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { Button } from "../../ui/button";
import { SettingRow } from "../../ui/setting-row";

interface ProxyTestProps {
  /** Counts the user's changes; a result says nothing about a later one. */
  revision: number;
  /** The click on the button is often what ends the typing of an address. */
  whenSaved(): Promise<void>;
}

/** Tries what is in force now. */
export function ProxyTest({ revision, whenSaved }: ProxyTestProps) {
  const [last, setLast] = useState<{ revision: number; success: boolean; message: string } | null>(null);
  const test = useAction("代理没能测试", async () => {
    await whenSaved();
    setLast({ revision, ...(await desktopAPI.testProxy()) });
  });
  const result = last?.revision === revision ? last : null;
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
