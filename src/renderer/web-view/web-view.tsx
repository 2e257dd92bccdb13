/*
 * Joins a canvas, an unseen text field and a connection into one view of a remote page. Input on
 * the surface goes out through the connection's `send`, which the followers of pointer, keyboard,
 * clipboard, drops and focus share. News comes back through one switch, which steers those
 * followers, the component's state or the caller's listeners. One effect sets all this up for a
 * ticket and takes it down again.
 */
import type { ViewCommand, ViewMenu, ViewPointing } from "@riziro/shared/web-view";
import { FileWarning } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { holdKeysUntilNoticed } from "../lib/keys-without-place";
import { Button } from "../ui/button";
import { EmptyState } from "../ui/empty-state";
import { openChoice } from "./choice";
import { followClipboard, keepCopied, pasteByCommand } from "./clipboard";
import { connectView } from "./connection";
import { followDroppedFiles } from "./dropped-files";
import { followFocus } from "./focus";
import { followKeyboard } from "./keyboard";
import { leaveKeys } from "./leave-keys";
import { followPointer } from "./pointer";
import { createWritingPlace } from "./writing-place";

interface WebViewProps {
  /** What the host gave for this page; another one is another view. */
  ticket: string;
  isShown: boolean;
  className?: string;
  /** What is under the pointer: the address of its link, for example. */
  onPointing?(pointing: ViewPointing): void;
  /** The person makes the page larger or smaller with the wheel, or with two fingers. */
  onZoom?(step: 1 | -1): void;
  /** The person asks for a menu at this place of the window, and the page has none. `act` does what it offers for texts. */
  onMenu?(menu: ViewMenu, act: (command: ViewCommand) => void): void;
}

/** Shows a page of the web that a browser out of sight draws, and lets the person work in it. */
export function WebView({ ticket, isShown, className, ...listeners }: WebViewProps) {
  const root = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const field = useRef<HTMLTextAreaElement>(null);
  /** The ticket of the page that has crashed. */
  const [crashed, setCrashed] = useState<string>();
  const reload = useRef(() => {});
  // Holds the listeners of the latest render, so that new functions from the caller do not make
  // the effect below connect again.
  const listening = useRef(listeners);
  useEffect(() => {
    listening.current = listeners;
  });

  // A layout effect, because its cleanup runs while the surface is still in the document and may
  // have the focus; the cleanup of a plain effect can come after the removal. It depends on the
  // ticket alone, so hiding the view does not take the keys away.
  useLayoutEffect(() => {
    const surface = root.current!;
    return () => leaveKeys(surface);
  }, [ticket]);

  useEffect(() => {
    const [surface, board] = [root.current!, canvas.current!];
    const end = new AbortController();
    const place = createWritingPlace(surface, field.current!, end.signal);
    // The callback uses `send`, `pointer` and `keyboard`, which are declared further down. That
    // works because news arrives only after this effect has run to its end.
    const connection = connectView(ticket, board, isShown, (news) => {
      switch (news.kind) {
        case "pointing":
          board.style.cursor = news.cursor;
          board.title = news.hint;
          // A page that handles the wheel itself gets each turn whole, and what is left of a glide
          // is sent at once.
          pointer.glides(!news.takesWheel);
          return listening.current.onPointing?.(news);
        case "caret":
          return place.follow(news.area);
        case "passed":
          return keyboard.letGo();
        case "replaced":
          if (news.isByAgent) leaveKeys(surface);
          else if (surface.contains(document.activeElement)) holdKeysUntilNoticed();
          // Answered only after the keys are held, so that what is being typed does not run on
          // into the new page.
          return send({ kind: "replaced" });
        case "crashed":
          // Keeping the ticket instead of a flag means that a crash does not cover the page of the
          // next ticket.
          return setCrashed(news.isCrashed ? ticket : undefined);
        case "copied":
          return void keepCopied(news.content);
        case "choice":
          return openChoice(surface, news.choice, { send, onClosed: place.focus });
        case "menu": {
          const { left, top } = board.getBoundingClientRect();
          // The page counts from the corner of the canvas, the listener from that of the window:
          // with the canvas at 200, 80, a menu at 30, 40 opens at 230, 120.
          const menu = { ...news.menu, x: left + news.menu.x, y: top + news.menu.y };
          return listening.current.onMenu?.(menu, (command) => {
            place.focus();
            // A paste must first send what the clipboard holds, and its command after that.
            if (command.startsWith("paste")) void pasteByCommand(command, send);
            else send({ kind: "command", name: command });
          });
        }
      }
    });
    const { send } = connection;
    const ports = { send, signal: end.signal };
    const pointer = followPointer(board, {
      ...ports,
      focus: place.focus,
      zoom: (step) => listening.current.onZoom?.(step),
    });
    const keyboard = followKeyboard(surface, field.current!, ports);
    followClipboard(surface, ports);
    followDroppedFiles(board, ports);
    followFocus(surface, ports);
    // The button for a crashed page is rendered outside of this effect and reaches the current
    // connection through this ref.
    reload.current = () => send({ kind: "reload" });
    return () => {
      // The signal ends the listeners and a running glide; the socket and the observers of size do
      // not know it and are ended by the connection.
      end.abort();
      connection.end();
    };
  }, [ticket, isShown]);

  return (
    <div
      ref={root}
      data-web-view
      tabIndex={0}
      role="application"
      aria-label="受管浏览器网页"
      aria-description="这里显示的是网页的画面，屏幕阅读器可能读不全。要读整个网页，请在浏览器菜单里选择“在系统浏览器中打开”。"
      className={className}
      style={viewStyle}
    >
      <canvas ref={canvas} className="block object-cover object-left-top" />
      <textarea
        ref={field}
        tabIndex={-1}
        aria-hidden
        className="pointer-events-none absolute resize-none overflow-hidden border-0 p-0 opacity-0"
      />
      {crashed === ticket && (
        <div className="absolute inset-0 bg-background">
          <EmptyState
            icon={<FileWarning />}
            title="这个网页崩溃了"
            description="网页用完了内存，或出了别的错误。"
            action={<Button onClick={() => reload.current()}>重新加载</Button>}
          />
        </div>
      )}
    </div>
  );
}

/**
 * The field, an open choice and the crash notice are placed absolutely within this box. The canvas
 * is rounded up to whole screen points, and what stands over is cut off.
 */
const viewStyle = { position: "relative", overflow: "hidden", outline: "none" } as const;
