import { useEffect, useRef, useState } from "react";
import { showDocument } from "../long-tail/show-document";

/** What the host can still read out of a document that cannot be drawn. Nothing where that is nothing. */
export function PlainContent({ source }: { source: string }) {
  const place = useRef<HTMLDivElement>(null);
  const [isRead, setIsRead] = useState(false);
  useEffect(() => {
    const ending = new AbortController();
    showDocument(place.current!, source, ending.signal).then(
      () => setIsRead(true),
      () => undefined,
    );
    return () => ending.abort();
  }, [source]);
  return (
    <div
      hidden={!isRead}
      className="min-h-0 flex-1 overflow-auto bg-muted select-text"
      tabIndex={0}
      role="group"
      aria-label="正文"
    >
      <p className="px-4 pt-3 text-caption text-muted-foreground">以下是从文件中读出的内容，没有原来的排版。</p>
      <div ref={place} className="light-sample bg-transparent" />
    </div>
  );
}
