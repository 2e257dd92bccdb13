import type { StorageOverview } from "@riziro/shared/messages";
import { RefreshCw } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { StatusNotice } from "../../../ui/status-notice";
import { CleanupRow } from "./cleanup-row";
import { Usage } from "./usage";

const leftoverCategories = ["agent-sessions", "sdk-config", "agent-checkpoints", "workspaces", "session-blobs"];

/** What Riziro uses on the disk, and what of it can go. */
export function DiskSection() {
  const { value: overview, failure, isLoading, reload } = useHostData("存储用量", desktopAPI.getStorageStats);
  return (
    <SettingGroup
      title="磁盘与清理"
      description="Riziro 在这台电脑上用了多少空间，其中哪些已经用不着。"
      actions={
        <Button size="small" icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
          重新统计
        </Button>
      }
    >
      {overview ? (
        <>
          <Usage {...overview} />
          <Cleanups overview={overview} reload={reload} />
        </>
      ) : failure ? (
        <StatusNotice message={`用量没能统计：${failure}`} onRetry={reload} />
      ) : (
        <StatusNotice isLoading message="正在统计用量…" />
      )}
    </SettingGroup>
  );
}

function Cleanups({ overview, reload }: { overview: StorageOverview; reload(): void }) {
  const { categories, blocked } = overview;
  const temporary = categories.filter(({ key }) => key === "temp-files");
  return (
    <>
      {blocked && <StatusNotice message={`现在看不出哪些数据还有用，所以暂时不能清理残留数据。${blocked}`} />}
      <CleanupRow
        label="残留数据"
        about="这些数据属于已经删除的会话。"
        nothing="没有残留数据。"
        parts={categories.map(({ label, orphanBytes, orphanCount }) => ({
          label,
          bytes: orphanBytes,
          amount: orphanCount > 0 ? `${orphanCount} 项` : "",
        }))}
        clean={() =>
          desktopAPI.cleanupStorage({ categories: leftoverCategories, orphansOnly: true, archivedBeforeDays: 0 })
        }
        onCleaned={reload}
      />
      <CleanupRow
        label="临时文件"
        about="打开预览和安装工具时留下的文件，需要时会重新生成或下载。"
        nothing="没有临时文件。"
        parts={temporary.map(({ label, bytes, count }) => ({
          label,
          bytes,
          amount: count > 0 ? `${count} 个文件` : "",
        }))}
        clean={desktopAPI.cleanupTempStorage}
        onCleaned={reload}
      />
    </>
  );
}
