import { isRecord } from "@riziro/shared";
import { useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { hearFrame } from "../../../lib/hear-frame";
import { StatusNotice } from "../../../ui/status-notice";
import { usePreviewFinder } from "../preview-view";
import { createPageFinder } from "./page-finder";

const askEveryMs = 2_000;
/** A page may compute for a while. */
const mostUnanswered = 4;

interface FollowedPageProps {
  url: string;
  version: string;
  name: string;
  /** For who searches a page that lets nobody do so. */
  showSource(): void;
}

/** Shows each version of a page in the same frame, so that whoever reads it keeps their place. */
export function FollowedPage({ showSource, ...page }: FollowedPageProps) {
  const [attempt, setAttempt] = useState(0);
  const [{ finder, hear, attach }] = useState(() => createPageFinder(showSource));
  usePreviewFinder(finder);
  return <PageFrame key={attempt} {...page} {...{ hear, attach }} onRetry={() => setAttempt(attempt + 1)} />;
}

type PageFrameProps = Omit<FollowedPageProps, "showSource"> &
  Pick<ReturnType<typeof createPageFinder>, "hear" | "attach"> & { onRetry(): void };

function PageFrame({ url, version, name, hear, attach, onRetry }: PageFrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const asked = useRef(version);
  const [isThere, setIsThere] = useState(false);
  const [isSilent, setIsSilent] = useState(false);
  const [isFlooding, setIsFlooding] = useState(false);
  useEffect(() => {
    if (!isThere || asked.current === version) return;
    asked.current = version;
    frame.current?.contentWindow?.postMessage("reload", "*");
  }, [isThere, version]);

  // Nobody tells when a script never ends, or when the browser has lost the page's process.
  useEffect(() => {
    attach(frame.current);
    let unanswered = 0;
    const timer = setInterval(() => {
      setIsSilent(unanswered >= mostUnanswered);
      unanswered++;
      frame.current?.contentWindow?.postMessage("ask", "*");
    }, askEveryMs);
    const stopHearing = hearFrame({
      frame: () => frame.current?.contentWindow,
      hear(data) {
        unanswered = 0;
        if (!isRecord(data)) return;
        if (Array.isArray(data.menuAt)) openMenu(frame.current!, data.menuAt);
        hear(data);
      },
      // At once: behind its messages React would never have its turn.
      flooded: () => flushSync(() => setIsFlooding(true)),
    });
    return () => {
      clearInterval(timer);
      stopHearing();
    };
  }, [hear, attach]);

  if (isFlooding) {
    return <StatusNotice message="这个网页不停地发送消息，已被停止" onRetry={onRetry} retryLabel="重新加载" />;
  }
  return (
    <div className="relative min-h-0 flex-1">
      <iframe
        ref={frame}
        src={`${url}?followed`}
        title={name}
        onLoad={() => setIsThere(true)}
        sandbox="allow-scripts allow-same-origin allow-forms allow-downloads"
        referrerPolicy="no-referrer"
        // A page without a colour of its own is white.
        className="light-sample block size-full border-0 bg-field"
      />
      {isSilent && (
        <div className="absolute inset-0 bg-background">
          <StatusNotice message="这个网页没有响应" onRetry={onRetry} retryLabel="重新加载" />
        </div>
      )}
    </div>
  );
}

/** A right click in the page is one on its frame, which has the menu of the file. */
function openMenu(frame: HTMLElement, [x, y]: unknown[]): void {
  const { left, top } = frame.getBoundingClientRect();
  const place = { clientX: left + Number(x), clientY: top + Number(y) };
  frame.dispatchEvent(new MouseEvent("contextmenu", { bubbles: true, cancelable: true, ...place }));
}
