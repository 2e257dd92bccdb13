/** More than a page sends that follows a pointer, also when the window was busy for a while. */
const mostPerSecond = 2_000;
/** So much of a second may pass with what one frame has to say. */
const mostWorkMs = 500;

interface FrameListener {
  /** Undefined while there is no frame. */
  frame(): Window | null | undefined;
  hear(data: unknown): void;
  /** The frame says more than anybody can listen to. Whoever shows it takes it away at once. */
  flooded(): void;
}

/**
 * Listens to a frame with foreign code, until the returned function is called. To read a message costs as much as its
 * sender likes: that happens only to those of the frame itself, and is measured.
 */
export function hearFrame({ frame, hear, flooded }: FrameListener): () => void {
  let since = 0;
  let count = 0;
  let workMs = 0;

  function take(event: MessageEvent<unknown>): void {
    const wanted = frame();
    if (!wanted || !isWithin(event.source, wanted)) return;
    const now = performance.now();
    if (now - since > 1000) [since, count, workMs] = [now, 0, 0];
    count++;
    if (event.source === wanted && count <= mostPerSecond && workMs <= mostWorkMs) {
      hear(event.data);
      workMs += performance.now() - now;
    }
    if (count <= mostPerSecond && workMs <= mostWorkMs) return;
    end();
    flooded();
  }
  const end = () => window.removeEventListener("message", take);
  window.addEventListener("message", take);
  return end;
}

/** A page can speak through frames of its own too. */
function isWithin(source: MessageEventSource | null, frame: Window): boolean {
  let each = source as Window | null;
  while (each && each !== frame && each !== each.parent) each = each.parent;
  return each === frame;
}
