/*
 * Lets the person set after how many days archived conversations are deleted, or switch that off
 * with 0. A choice goes to `choose`, which either saves at once or first opens a dialog about the
 * conversations that the new limit would reach. Confirming there leads to the same `save`, and the
 * selection keeps showing the stored value until then.
 */
import { sizeText } from "@riziro/shared";
import type { ArchivedRoom } from "@riziro/shared/messages";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { useAction } from "../../../lib/use-action";
import { updateAppSettingsAtom, useAppSetting } from "../../../state/settings/app-settings";
import { Confirmation } from "../../../ui/confirmation";
import { Select } from "../../../ui/select";
import { SettingRow } from "../../../ui/setting-row";

const DAY_MS = 86_400_000;
const choices = [0, 30, 60, 90, 180, 365];

/** Conversations that have been in the archive for long can go at each start. The person sees first which would. */
export function ArchivedSetting({ archived }: { archived: readonly ArchivedRoom[] }) {
  const days = useAppSetting("autoCleanupArchivedDays") ?? 0;
  const archivedAfter = useAppSetting("archiveAfterDays") ?? 7;
  const update = useSetAtom(updateAppSettingsAtom);
  // Holds the affected rooms as they were at the choice, so the numbers in the dialog do not shift
  // while it is open.
  const [asked, setAsked] = useState<{ days: number; affected: readonly ArchivedRoom[] } | null>(null);
  const { run: save, isBusy } = useAction("归档清理设置保存失败，保留原设置", async (chosen: number) => {
    await update({ autoCleanupArchivedDays: chosen }, "归档清理设置保存失败，保留原设置");
    // Reached only if the update did not throw, so the dialog stays open after a failed save.
    setAsked(null);
  });

  function choose(chosen: number) {
    const affected = archived.filter(({ archivedAt }) => archivedAt <= Date.now() - chosen * DAY_MS);
    // Sessions come into the archive by themselves, so there is something to lose also while it is empty.
    const isSooner = chosen > 0 && (days === 0 || (chosen < days && affected.length > 0));
    // From 90 to 30 days with a room archived 40 days ago asks first; from 90 to 180, or to 0,
    // saves at once. From 0 to 30 asks even with no room affected.
    if (isSooner) setAsked({ days: chosen, affected });
    else save(chosen);
  }
  const bytes = asked?.affected.reduce((sum, room) => sum + room.bytes, 0) ?? 0;
  // A stored value outside the list, such as 45, is sorted in, and the `Set` drops a duplicate.
  // The comparator is needed because the default sort compares as text and would put 180 before
  // 30.
  const options = [...new Set([...choices, days])].sort((a, b) => a - b);
  return (
    <SettingRow
      label="自动删除归档会话的对话"
      description="归档满这么久以后，启动时删除对话内容。会话仍留在归档里，工作区里的文件不受影响。"
    >
      <Select
        options={options.map((count) => ({ value: String(count), label: count === 0 ? "从不" : `归档 ${count} 天后` }))}
        value={String(days)}
        isBusy={isBusy}
        onChange={(value) => choose(Number(value))}
      />
      <Confirmation
        isOpen={asked !== null}
        title={`自动删除归档满 ${asked?.days} 天的对话？`}
        description={
          <>
            <p>
              {asked && asked.affected.length > 0
                ? `现在已有 ${asked.affected.length} 个归档会话满足条件，共 ${sizeText(bytes)}。下次启动时会删除它们的对话内容，不能恢复。`
                : "删除的对话内容不能恢复。"}
            </p>
            {archivedAfter > 0 && <p>{archivedAfter} 天没有活动的会话会自动归档，到期后也会这样删除。</p>}
          </>
        }
        confirmLabel="以后自动删除"
        tone="danger"
        isBusy={isBusy}
        onConfirm={() => asked && save(asked.days)}
        onCancel={() => setAsked(null)}
      />
    </SettingRow>
  );
}
