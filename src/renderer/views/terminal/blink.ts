import type { Terminal } from "@xterm/xterm";

const HALF_MS = 500;

/**
 * Lets the cursor blink where elements draw it. The library's own way is an animation, and for that the browser works
 * sixty times a second, which also keeps the echo of a key waiting for the next frame.
 */
export function blinkCursor({ textarea, onCursorMove }: Terminal, container: HTMLElement): () => void {
  let timer: number | undefined;
  function stop(): void {
    clearInterval(timer);
    container.removeAttribute("data-cursor-off");
  }
  function start(): void {
    stop();
    timer = window.setInterval(() => container.toggleAttribute("data-cursor-off"), HALF_MS);
  }
  const end = new AbortController();
  textarea!.addEventListener("focus", start, { signal: end.signal });
  textarea!.addEventListener("blur", stop, { signal: end.signal });
  const moving = onCursorMove(() => document.activeElement === textarea && start());
  return () => {
    stop();
    end.abort();
    moving.dispose();
  };
}
