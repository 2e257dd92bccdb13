/*
 * Shows the disk use of the current target and offers what can be cleaned there. Usage and
 * compaction are shown for each target, the cleanup rows only for this computer, and the
 * collection only for a Core that names the capability for it. One overview feeds the usage and
 * the cleanup rows. Its reload goes to those rows and to the compaction, so that the sizes are
 * counted anew after either.
 */
import { UNUSED_HISTORY_DAYS } from "@riziro/shared/limits";
import type { StorageOverview } from "@riziro/shared/messages";
import { useAtomValue, useSetAtom } from "jotai";
import { RefreshCw } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { coreTargetStateAtom } from "../../../state";
import { currentTarget, isOwnedByCore } from "../../../state/core-target/core-rules";
import { updateAppSettingsAtom, useAppSetting } from "../../../state/settings/app-settings";
import { Button } from "../../../ui/button";
import { SettingGroup } from "../../../ui/setting-group";
import { SettingRow } from "../../../ui/setting-row";
import { StatusNotice } from "../../../ui/status-notice";
import { Switch } from "../../../ui/switch";
import { ArchivedSetting } from "./archived-setting";
import { CleanupRow } from "./cleanup-row";
import { CompactionRow } from "./compaction-row";
import { CoreCollection } from "./core-collection";
import { Usage } from "./usage";

/**
 * Goes out with orphansOnly set, so that the request is for the orphans in these categories and
 * not for all they hold.
 */
const leftoverCategories = ["agent-sessions", "sdk-config", "agent-checkpoints", "workspaces", "session-blobs"];

/** What Riziro uses on the disk, and what of it can go. A Core answers for its own machine, and cleans up itself. */
export function DiskSection() {
  const core = useAtomValue(coreTargetStateAtom);
  const isOnCore = isOwnedByCore(core);
  // Without a current target or a list of capabilities this is undefined, and no collection is
  // drawn.
  const collects = isOnCore && currentTarget(core)?.capabilities?.includes("domain.storageGcPreview.v1");
  // Part of both keys, so that another target, or a new generation of the same one, mounts the
  // parts afresh. A preview and its revision from before would otherwise stay on the screen for a
  // Core they do not belong to. Going from generation 3 to 4 is enough.
  const served = `${core.currentId} ${core.generation}`;
  return (
    <>
      <DiskUse key={`use ${served}`} isOnCore={isOnCore} />
      {collects && <CoreCollection key={`collection ${served}`} />}
    </>
  );
}

function DiskUse({ isOnCore }: { isOnCore: boolean }) {
  const { value: overview, failure, isLoading, reload } = useHostData("存储用量", desktopAPI.getStorageStats);
  // An overview comes before a failure: as long as there is one it is shown, and the failure or
  // the waiting text appears only when there is none.
  return (
    <SettingGroup
      title="磁盘与清理"
      description={
        isOnCore
          ? "当前 Core 所在机器上的用量。要清理这台电脑，请先切换回本机。"
          : "Riziro 在这台电脑上用了多少空间，其中哪些已经用不着。"
      }
      actions={
        <Button size="small" icon={<RefreshCw />} isBusy={isLoading} onClick={reload}>
          重新统计
        </Button>
      }
    >
      {overview ? (
        <>
          <Usage {...overview} />
          {!isOnCore && <Cleanups overview={overview} reload={reload} />}
          <CompactionRow onCompacted={reload} />
        </>
      ) : failure ? (
        <StatusNotice message={`用量没能统计：${failure}`} onRetry={reload} />
      ) : (
        <StatusNotice isLoading message="正在统计用量…" />
      )}
    </SettingGroup>
  );
}

/**
 * Each row reads the same categories in its own way: the first three take the orphaned, archived
 * or unused share of each, the last two take one category whole. A count of 0 becomes an empty
 * amount, by which the row drops a part that has no bytes either. A category with 3 orphans of
 * 2048 bytes gives "3 项", while one with none adds nothing to the leftovers, however much it uses
 * in all.
 */
function Cleanups({ overview, reload }: { overview: StorageOverview; reload(): void }) {
  // An overview without archived sessions hands an empty list to the setting at the end.
  const { categories, archived = [], blocked } = overview;
  // A setting that was never made counts as on; only an explicit false turns the switch off.
  const cleansAtStart = useAppSetting("autoCleanupTempOnStart") !== false;
  const update = useSetAtom(updateAppSettingsAtom);
  // Takes the full size and file count of the category with this key: 4 files give "4 个文件". A key
  // that is not among the categories gives no parts, and the row then says that there is nothing.
  const partsOf = (wanted: string) =>
    categories
      .filter(({ key }) => key === wanted)
      .map(({ label, bytes, count }) => ({ label, bytes, amount: count > 0 ? `${count} 个文件` : "" }));
  // Shares that may be absent, such as archivedBytes and unusedCount, fall back to 0 and so drop
  // out in the row. Each request must name the same kind of data as the parts above it, since
  // those are what the person agrees to delete.
  return (
    <>
      {blocked && <StatusNotice message={`暂时不能清理残留数据：${blocked}`} />}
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
        label="归档会话的文件检查点"
        about="早期版本留下的，现在退回到某一轮时已经用不到；对话和文件本身不受影响。"
        nothing="归档会话没有文件检查点。"
        parts={categories.map(({ label, archivedBytes = 0, archivedSessions = 0 }) => ({
          label,
          bytes: archivedBytes,
          amount: archivedSessions > 0 ? `${archivedSessions} 个会话` : "",
        }))}
        clean={() =>
          desktopAPI.cleanupStorage({
            categories: ["agent-checkpoints"],
            orphansOnly: false,
            includeArchivedSessions: true,
            archivedBeforeDays: 0,
          })
        }
        onCleaned={reload}
      />
      <CleanupRow
        label="久未使用的文件改动历史"
        about={`有些项目里，Agent 已经 ${UNUSED_HISTORY_DAYS} 天没有工作过。清理后，那里以前的轮次不能再退回文件。`}
        nothing="没有久未使用的文件改动历史。"
        parts={categories.map(({ label, unusedBytes = 0, unusedCount = 0 }) => ({
          label,
          bytes: unusedBytes,
          amount: unusedCount > 0 ? `${unusedCount} 个项目` : "",
        }))}
        clean={() =>
          desktopAPI.cleanupStorage({
            categories: ["shadow-git"],
            orphansOnly: false,
            archivedBeforeDays: UNUSED_HISTORY_DAYS,
          })
        }
        onCleaned={reload}
      />
      <CleanupRow
        label="导入前的版本"
        about="导入备份或分享包时被替换的内容，保存下来是为了可以找回。"
        nothing="没有导入前的版本。"
        parts={partsOf("replaced")}
        clean={() => desktopAPI.cleanupStorage({ categories: ["replaced"], orphansOnly: false, archivedBeforeDays: 0 })}
        onCleaned={reload}
      />
      <CleanupRow
        label="临时文件"
        about="打开预览和安装工具时留下的文件，需要时会重新生成或下载。"
        nothing="没有临时文件。"
        parts={partsOf("temp-files")}
        clean={desktopAPI.cleanupTempStorage}
        onCleaned={reload}
      />
      <SettingRow label="启动时清理临时文件">
        <Switch checked={cleansAtStart} onChange={(on) => void update({ autoCleanupTempOnStart: on })} />
      </SettingRow>
      <ArchivedSetting archived={archived} />
    </>
  );
}
