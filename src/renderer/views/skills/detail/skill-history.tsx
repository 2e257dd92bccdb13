/*
 * Lists the earlier versions of a built-in Skill and, where the caller allows it, offers to go
 * back to one. The load function is remade when the slug or the edition changes, which is what has
 * the list read again. This component does not refresh itself after a rollback; it relies on the
 * caller to raise the edition in onRolledBack.
 */
import type { MasterSkillSnapshot } from "@riziro/shared/messages";
import { Undo2 } from "lucide-react";
import { useCallback } from "react";
import { dateText } from "../../../lib/date-text";
import { desktopAPI } from "../../../lib/desktop-api";
import { toast } from "../../../lib/toast";
import { useAction } from "../../../lib/use-action";
import { useHostData } from "../../../lib/use-host-data";
import { IconButton } from "../../../ui/icon-button";

const dateFormat = dateText({ dateStyle: "medium" });

interface SkillHistoryProps {
  slug: string;
  /** Another one after each change. */
  edition: number;
  /** Absent where the Skill cannot be changed. */
  onRolledBack?: (() => void) | undefined;
}

/** What a built-in Skill was before. */
export function SkillHistory({ slug, edition, onRolledBack }: SkillHistoryProps) {
  // eslint-disable-next-line react-hooks/exhaustive-deps -- it is read again after each change
  const load = useCallback(() => desktopAPI.skillMaster.listHistory(slug), [slug, edition]);
  const { value: snapshots } = useHostData("Skill 的版本历史", load);
  // The rollback is awaited first, so a failure skips both the success message and the callback.
  const rollBack = useAction("回退失败", async ({ snapshotId, version }: MasterSkillSnapshot) => {
    await desktopAPI.skillMaster.rollback(slug, snapshotId);
    toast.success(`已回退到 v${version}`);
    onRolledBack?.();
  });
  // Covers a list that has not arrived as well as an empty one, so the heading never stands alone.
  if (!snapshots?.length) return null;
  return (
    <section aria-label="以往的版本" className="mt-2 px-2 text-caption text-muted-foreground">
      <h3 className="py-1.5">以往的版本</h3>
      <ul className="tabular-nums">
        {snapshots.map((snapshot) => (
          <li key={snapshot.snapshotId} className="flex items-center justify-between gap-2 py-0.5">
            <span className="flex-1 truncate">v{snapshot.version}</span>
            {dateFormat(Date.parse(snapshot.createdAt))}
            {onRolledBack && (
              <IconButton
                size="small"
                label={`回退到 v${snapshot.version}`}
                icon={<Undo2 />}
                disabled={rollBack.isBusy}
                onClick={() => rollBack.run(snapshot)}
              />
            )}
          </li>
        ))}
      </ul>
    </section>
  );
}
