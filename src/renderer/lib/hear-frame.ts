/** More than a page sends that follows a pointer, also when the window was busy for a while. */
const mostPerSecond = 2_000;
/** Half of the time may pass with what one frame has to say. One long answer on a busy machine is no flood. */
const workPeriodMs = 4000;
const mostWorkMs = workPeriodMs / 2;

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
  let [countedSince, measuredSince] = [0, 0];
  let count = 0;
  let workMs = 0;

  function take(event: MessageEvent<unknown>): void {
    const wanted = frame();
    if (!wanted || !isWithin(event.source, wanted)) return;
    const now = performance.now();
    if (now - countedSince > 1000) [countedSince, count] = [now, 0];
    if (now - measuredSince > workPeriodMs) [measuredSince, workMs] = [now, 0];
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
