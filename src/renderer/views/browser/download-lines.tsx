/*
 * Shows the downloads of one session as lines with an icon, words and buttons. The atom's list can
 * span sessions, so it is filtered for display, while closing a line takes its entry out of the
 * shared list. wordsOfDownload turns a status into a tone and texts, and the tone decides the
 * rest: a loading line stays and has no close button, any other closes by itself or by hand.
 */
import type { BrowserDownloadStatus } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import { useEffect, useEffectEvent } from "react";
import { actOnDownload, shownDownloadsAtom, wordsOfDownload } from "../../state";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { PathText } from "../../ui/path-text";
import { Spinner } from "../../ui/spinner";

const icons = {
  loading: <Spinner />,
  success: <CircleCheck className="text-success" />,
  warning: <TriangleAlert className="text-warning" />,
  error: <CircleAlert className="text-danger" />,
  message: <Info />,
};

/** What comes from the pages of a session, a line for each file. */
export function DownloadLines({ sessionId }: { sessionId: string }) {
  const [downloads, setDownloads] = useAtom(shownDownloadsAtom);
  return downloads
    .filter((each) => each.sessionId === sessionId)
    .map((download) => (
      <DownloadLine
        key={download.id}
        download={download}
        onClose={() => setDownloads((current) => current.filter((each) => each !== download))}
      />
    ));
}

const READABLE_MS = 12_000;

function DownloadLine({ download, onClose }: { download: BrowserDownloadStatus; onClose(): void }) {
  const { tone, title, detail, path, uses = [] } = wordsOfDownload(download);
  const isOver = tone !== "loading";
  // The status object may be replaced while the timer runs. onClose compares by identity, so the
  // newest one has to be called, or the filter would remove nothing.
  const close = useEffectEvent(onClose);
  // Depends on isOver alone, so a rerender does not start the 12 seconds again. Going back to
  // loading, or unmounting, cancels them.
  useEffect(() => {
    if (!isOver) return;
    const end = setTimeout(() => close(), READABLE_MS);
    return () => clearTimeout(end);
  }, [isOver]);
  return (
    <div
      role="status"
      className="flex min-h-8 shrink-0 items-center gap-1.5 border-t border-border py-1 pr-1 pl-2.5 text-caption"
    >
      <span className="flex shrink-0 text-muted-foreground *:size-4">{icons[tone]}</span>
      <span className="shrink-0 font-medium">{title}</span>
      <span aria-live={isOver ? undefined : "off"} className="flex min-w-0 flex-1 text-muted-foreground select-text">
        {detail && <span className={path ? "shrink-0" : ""}>{detail}</span>}
        {path && <PathText title={path}>{path}</PathText>}
      </span>
      {uses.map(({ label, action }) => (
        <Button key={action} size="small" kind="quiet" onClick={() => actOnDownload({ id: download.id, action })}>
          {label}
        </Button>
      ))}
      {isOver && <IconButton size="small" label="关闭下载提示" icon={<X />} onClick={onClose} />}
    </div>
  );
}
