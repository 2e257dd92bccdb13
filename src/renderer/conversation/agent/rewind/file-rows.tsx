/** A list of a rewind's files, of which only the first are shown until more are asked for. */
import type { RewindPlanItem } from "@riziro/shared/messages";
import { History } from "lucide-react";
import { createContext, use, useState, type ReactNode } from "react";
import { EarlierVersionItems } from "../../../attachments";
import { legiblePath } from "../../../lib/display-path";
import { legibleName } from "../../../lib/paths";
import { IconButton } from "../../../ui/icon-button";
import { Menu } from "../../../ui/menu";

const SHOWN_AT_FIRST = 4;
const SHOWN_MORE = 200;

interface FileRowsProps {
  /** Of its title. */
  titleId: string;
  items: readonly RewindPlanItem[];
  renderName(item: RewindPlanItem): ReactNode;
  remarkOf(item: RewindPlanItem): ReactNode;
}

/** Where the versions lie that a rewind leaves or replaces. */
export const KeptVersions = createContext<{ sessionId: string; turnIds: string[]; recoveryId?: string } | null>(null);

/** Also of a file that cannot go back, the earlier version can be had. */
function VersionMenu({ path, rootId, action }: RewindPlanItem) {
  const kept = use(KeptVersions);
  const isReplaced = kept?.recoveryId !== undefined && action !== "keep";
  // The agent has made it.
  const isNew = action === "delete";
  if (!kept || !rootId || (isNew && !isReplaced)) return null;
  const { sessionId, turnIds, recoveryId } = kept;
  return (
    <Menu
      align="end"
      trigger={<IconButton size="small" label={`${legibleName(path)} 的其他版本`} icon={<History />} />}
    >
      {!isNew && <EarlierVersionItems sessionId={sessionId} path={path} before={{ turnIds }} label="改动前的版本" />}
      {isReplaced && recoveryId && (
        <EarlierVersionItems sessionId={sessionId} path={path} before={{ recoveryId }} label="回退前的版本" />
      )}
    </Menu>
  );
}

export function FileRows({ titleId, items, renderName, remarkOf }: FileRowsProps) {
  const [limit, setLimit] = useState(SHOWN_AT_FIRST);
  // A button in the place of one last row would hide nothing.
  const shown = items.length === limit + 1 ? items : items.slice(0, limit);
  return (
    <>
      <ul aria-labelledby={titleId} className="mt-0.5 pl-6">
        {shown.map((item) => (
          <li key={item.path} className="flex flex-wrap items-center justify-between gap-x-4 py-0.5">
            {renderName(item)}
            <span className="flex min-w-0 items-center gap-1 text-caption wrap-anywhere text-muted-foreground">
              {remarkOf(item)}
              <VersionMenu {...item} />
            </span>
          </li>
        ))}
      </ul>
      {shown.length < items.length && (
        <button
          type="button"
          onClick={() => setLimit(limit + SHOWN_MORE)}
          className="ml-6 rounded-sm py-0.5 text-caption text-primary hover:underline"
        >
          还有 {items.length - shown.length} 个，显示更多
        </button>
      )}
    </>
  );
}

/** Where a session without a project works: its name says nothing to a person. */
const OWN_FOLDER = /^sessions\/[\da-f-]{36}\//;

export function FileName({
  item: { path, rootId, relativePath },
  namesRoot,
}: {
  item: RewindPlanItem;
  namesRoot: boolean;
}) {
  const shown = relativePath.replace(OWN_FOLDER, "");
  const depth = shown.split("/").length + (namesRoot && shown === relativePath ? 1 : 0);
  const segments = legiblePath(path)
    .split(/[/\\]/)
    .slice(rootId ? -depth : 0);
  const name = segments.pop();
  return (
    <span title={legiblePath(path)} className="min-w-0 wrap-anywhere select-text">
      {segments.length > 0 && <span className="text-muted-foreground">{segments.join("/")}/</span>}
      {name}
    </span>
  );
}
