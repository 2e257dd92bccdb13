import type { ViewPointing } from "@riziro/shared/web-view";
import { useEffect, useRef } from "react";
import { connectView } from "./connection";
import { followKeyboard } from "./keyboard";
import { followPointer } from "./pointer";

interface WebViewProps {
  /** What the host gave for this page; another one is another view. */
  ticket: string;
  isShown: boolean;
  className?: string;
  /** What is under the pointer: the address of its link, for example. */
  onPointing?(pointing: ViewPointing): void;
}

/** Shows a page of the web that a browser out of sight draws, and lets the person work in it. */
export function WebView({ ticket, isShown, className, onPointing }: WebViewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const writing = useRef<HTMLTextAreaElement>(null);
  const events = useRef({ onPointing });
  useEffect(() => {
    events.current = { onPointing };
  });

  useEffect(() => {
    const [board, field] = [canvas.current!, writing.current!];
    const connection = connectView(ticket, board, isShown, (news) => {
      board.style.cursor = news.cursor;
      board.title = news.hint;
      events.current.onPointing?.(news);
    });
    const end = new AbortController();
    followPointer(board, { ...end, focus: () => field.focus({ preventScroll: true }), send: connection.send });
    followKeyboard(field, { ...end, send: connection.send });
    return () => {
      end.abort();
      connection.end();
    };
  }, [ticket, isShown]);

  return (
    <div className={className} style={{ position: "relative" }}>
      <canvas ref={canvas} className="size-full" />
      <textarea
        ref={writing}
        aria-label="受管浏览器网页"
        className="pointer-events-none absolute left-0 top-0 size-px opacity-0"
      />
    </div>
  );
}
