/*
 * Shows one row that starts or stops the Core on this computer. The component holds no running
 * state of its own: both calls go to desktopAPI, and the row changes when the parent passes a new
 * isRunning. Stopping interrupts work in progress and cuts off other devices, so it is asked about
 * first, while starting runs at once.
 */
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { AskingFirst } from "../../../ui/asking-first";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";

/** The Core on this computer works with the same sessions and files, and goes on when Riziro is closed. */
export function CoreHere({ isRunning }: { isRunning: boolean }) {
  // The success message waits for the call, so a start that fails does not announce itself as
  // done.
  const start = useAction("内核没能启动", async () => {
    await desktopAPI.startLocalCore();
    toast.success("内核已启动，这台电脑上的会话由它继续。");
  });
  return (
    <SettingGroup title="这台电脑的内核">
      <SettingRow
        label="在后台运行内核"
        description={
          isRunning
            ? "正在运行。关闭 Riziro 后，会话和自动化任务会继续"
            : "关闭 Riziro 后，会话和自动化任务会继续；其他设备也可以连接到这里"
        }
      >
        {isRunning ? (
          <AskingFirst
            title="停止这台电脑的内核？"
            description="正在进行的任务会中断，其他设备会断开。会话和文件都会保留，由 Riziro 自己继续。"
            confirmLabel="停止内核"
            failure="内核没能停止"
            action={async () => {
              // If this rejects, the message after it is skipped and AskingFirst is left to deal
              // with the failure.
              await desktopAPI.endLocalCore();
              toast.success("内核已停止，会话由 Riziro 自己继续。");
            }}
          >
            {(ask) => <Button onClick={ask}>停止</Button>}
          </AskingFirst>
        ) : (
          <Button isBusy={start.isBusy} onClick={start.run}>
            启动
          </Button>
        )}
      </SettingRow>
    </SettingGroup>
  );
}
