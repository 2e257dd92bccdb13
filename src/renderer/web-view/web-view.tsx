import { modifierBits, viewPath, viewProtocol, type ViewAction, type ViewPointer } from "@riziro/shared/web-view";
import { useEffect, useRef, type MouseEvent, type PointerEvent } from "react";

interface WebViewProps {
  /** What the host gave for this page; another one is another view. */
  ticket: string;
  isShown: boolean;
  className?: string;
}

/** Shows a page of the web that a browser out of sight draws, and lets the person work in it. */
export function WebView({ ticket, isShown, className }: WebViewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const writing = useRef<HTMLTextAreaElement>(null);
  const send = useRef<(action: ViewAction) => void>(() => {});

  useEffect(() => {
    const socket = new WebSocket(`ws://${location.host}${viewPath}`, [viewProtocol, ticket]);
    socket.binaryType = "blob";
    const place = () => {
      const { clientWidth: width, clientHeight: height } = canvas.current!;
      send.current({ kind: "place", width, height, isShown: isShown && width > 0 });
    };
    const sizes = new ResizeObserver(place);
    socket.onopen = () => {
      send.current = (action) => socket.readyState === WebSocket.OPEN && socket.send(JSON.stringify(action));
      sizes.observe(canvas.current!);
    };
    socket.onmessage = async ({ data }) => {
      if (typeof data === "string") return;
      const picture = await createImageBitmap(data as Blob);
      const board = canvas.current;
      if (board) {
        [board.width, board.height] = [picture.width, picture.height];
        board.getContext("bitmaprenderer")!.transferFromImageBitmap(picture);
      }
      send.current({ kind: "drawn" });
    };
    return () => {
      sizes.disconnect();
      send.current = () => {};
      socket.close();
    };
  }, [ticket, isShown]);

  function tellPointer(event: ViewPointer["event"], happened: PointerEvent): void {
    const { button, buttons, detail } = happened;
    const clicks = event === "moved" ? 0 : Math.max(detail, 1);
    send.current({ kind: "pointer", event, ...placeOf(happened), button, buttons, clicks });
    if (event === "pressed") {
      happened.preventDefault();
      writing.current?.focus();
      canvas.current?.setPointerCapture(happened.pointerId);
    }
  }

  return (
    <div className={className} style={{ position: "relative" }}>
      <canvas
        ref={canvas}
        className="size-full"
        onPointerMove={(event) => tellPointer("moved", event)}
        onPointerDown={(event) => tellPointer("pressed", event)}
        onPointerUp={(event) => tellPointer("released", event)}
        onWheel={(event) =>
          send.current({ kind: "wheel", ...placeOf(event), deltaX: event.deltaX, deltaY: event.deltaY })
        }
      />
      <textarea
        ref={writing}
        aria-label="受管浏览器网页"
        className="pointer-events-none absolute left-0 top-0 size-px opacity-0"
        onKeyDown={(event) => {
          if (event.nativeEvent.isComposing) return;
          event.preventDefault();
          send.current({ kind: "key", event: "pressed", ...keyOf(event.nativeEvent) });
        }}
        onKeyUp={(event) => send.current({ kind: "key", event: "released", ...keyOf(event.nativeEvent) })}
        onCompositionEnd={(event) => {
          send.current({ kind: "write", text: event.data });
          event.currentTarget.value = "";
        }}
      />
    </div>
  );
}

const modifiersOf = (event: Pick<KeyboardEvent, "altKey" | "ctrlKey" | "metaKey" | "shiftKey">) =>
  (event.altKey ? modifierBits.alt : 0) |
  (event.ctrlKey ? modifierBits.control : 0) |
  (event.metaKey ? modifierBits.meta : 0) |
  (event.shiftKey ? modifierBits.shift : 0);

const placeOf = (event: MouseEvent) => ({
  ...{ x: event.nativeEvent.offsetX, y: event.nativeEvent.offsetY, modifiers: modifiersOf(event) },
});

const keyOf = (event: KeyboardEvent) => ({
  ...{ key: event.key, code: event.code, keyCode: event.keyCode, location: event.location },
  ...{ isRepeat: event.repeat, modifiers: modifiersOf(event) },
});
