import { useCallback } from "react";
import { dateText } from "../../../lib/date-text";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";

const dateFormat = dateText({ dateStyle: "medium" });

/** What an earlier Riziro shipped of a built-in Skill. */
export function SkillHistory({ slug }: { slug: string }) {
  const load = useCallback(() => desktopAPI.skillMaster.listHistory(slug), [slug]);
  const { value: snapshots } = useHostData("Skill 的版本历史", load);
  if (!snapshots?.length) return null;
  return (
    <section aria-label="以往的版本" className="mt-2 px-2 text-caption text-muted-foreground">
      <h3 className="py-1.5">以往的版本</h3>
      <ul className="tabular-nums">
        {snapshots.map(({ snapshotId, version, createdAt }) => (
          <li key={snapshotId} className="flex justify-between gap-2 py-0.5">
            <span className="truncate">v{version}</span>
            {dateFormat(Date.parse(createdAt))}
          </li>
        ))}
      </ul>
    </section>
  );
}
