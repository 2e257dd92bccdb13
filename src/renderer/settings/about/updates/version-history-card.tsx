/*
 * Shows the changelog as a card that starts folded. OpenHistory is mounted only while the card is
 * open, so the changelog is not asked for before that, and it offers a reload beside the heading.
 * Its answer ends as a loading notice, a failure, a list or an empty text. Each listed release
 * keeps its own open state and renders its notes as Markdown only while open.
 */
import type { ChangelogEntry } from "@riziro/shared/messages";
import { ChevronDown, History, RefreshCw, Sparkles } from "lucide-react";
import { useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useHostData } from "../../../lib/use-host-data";
import { Markdown } from "../../../timeline/markdown/lazy-markdown";
import { Badge } from "../../../ui/badge";
import { IconButton } from "../../../ui/icon-button";
import { SettingGroup } from "../../../ui/setting-group";
import { Spinner } from "../../../ui/spinner";
import { StatusNotice } from "../../../ui/status-notice";
import { formatReleaseAge } from "./release-age";

/**
 * Shared by the card's heading and the button of each release; the latter adds its own width and
 * smaller padding.
 */
const toggle =
  "flex min-w-0 flex-1 items-center gap-2.5 rounded-md px-4 py-3 text-start transition-colors hover:bg-hover";
const chevron = (isOpen: boolean) => (
  <ChevronDown
    aria-hidden
    className={`size-4 shrink-0 text-muted-foreground transition-transform ${isOpen ? "rotate-180" : ""}`}
  />
);

/** What each version has brought. It comes with the program, so it can be read offline. */
export function VersionHistoryCard() {
  // The state lives above the heading because opening swaps one heading button for another in a
  // different place, and state inside it would be lost.
  const [isOpen, setIsOpen] = useState(false);
  return (
    <SettingGroup title="版本记录" description="查看当前应用随包提供的更新历史。">
      {isOpen ? (
        <OpenHistory close={() => setIsOpen(false)} />
      ) : (
        <div className="flex">
          <Heading isOpen={false} onClick={() => setIsOpen(true)} />
        </div>
      )}
    </SettingGroup>
  );
}

function Heading({ isOpen, onClick }: { isOpen: boolean; onClick(): void }) {
  // The button that was clicked to open the card is unmounted, which would drop the keyboard
  // focus. The open heading takes it over; the closed one does not, or it would grab the focus as
  // soon as the page appears.
  return (
    <button type="button" aria-expanded={isOpen} autoFocus={isOpen} className={toggle} onClick={onClick}>
      <History aria-hidden className="size-4 shrink-0 text-muted-foreground" />
      <span className="min-w-0 flex-1">
        <span className="block text-control">更新历史</span>
        <span className="block text-caption text-muted-foreground">查看每个版本的更新内容，离线可读</span>
      </span>
      {chevron(isOpen)}
    </button>
  );
}

function OpenHistory({ close }: { close(): void }) {
  // A failure is told by null, not by being empty: an empty failure text still counts and is shown
  // as "加载失败".
  const { value: releases, failure, isLoading, reload } = useHostData("版本历史", desktopAPI.updater.getChangelog);
  // The order of the cases matters. The loading notice appears only while there is nothing to
  // list, so a reload keeps the releases on screen and just the button spins. A failure comes
  // before the list and takes its place.
  return (
    <>
      <div className="flex items-center gap-1 pr-3">
        <Heading isOpen onClick={close} />
        <IconButton
          label="刷新更新历史"
          icon={isLoading ? <Spinner /> : <RefreshCw />}
          disabled={isLoading}
          onClick={reload}
        />
      </div>
      {isLoading && !releases?.length ? (
        <StatusNotice isLoading message="正在加载更新历史…" />
      ) : failure !== null ? (
        <p role="alert" className="px-4 py-3 text-control wrap-anywhere text-danger">
          {failure || "加载失败"}
        </p>
      ) : releases?.length ? (
        <ol className="flex flex-col gap-2 p-3">
          {releases.map((release, index) => (
            <ReleaseEntry key={release.version} release={release} isNewest={index === 0} />
          ))}
        </ol>
      ) : (
        <p className="px-4 py-3 text-control text-muted-foreground">暂无更新历史</p>
      )}
    </>
  );
}

function ReleaseEntry({ release, isNewest }: { release: ChangelogEntry; isNewest: boolean }) {
  // Being newest sets only the first value. If a reload puts 1.4.0 above 1.3.0, the new entry
  // mounts open, while 1.3.0 loses its badge but stays as the reader left it, because entries are
  // keyed by version. Newest means first in the list, so the order of the answer counts.
  const [isOpen, setIsOpen] = useState(isNewest);
  return (
    <li className="rounded-md border border-border">
      <button
        type="button"
        aria-expanded={isOpen}
        className={`${toggle} w-full py-2`}
        onClick={() => setIsOpen(!isOpen)}
      >
        {isNewest && <Sparkles aria-hidden className="size-4 shrink-0 text-primary" />}
        <span className="shrink-0 font-mono text-control">v{release.version}</span>
        {isNewest && <Badge>最新</Badge>}
        <span className="min-w-0 flex-1 truncate text-caption text-muted-foreground">
          {formatReleaseAge(release.date)}
        </span>
        {chevron(isOpen)}
      </button>
      {isOpen && release.notes && (
        <div className="border-t border-border px-4 py-3">
          <Markdown>{release.notes}</Markdown>
        </div>
      )}
    </li>
  );
}
