/** Lets a plain mouse wheel glide: each notch moves a goal, and the page follows it on a spring. */
import { isMotionReduced } from "../reduced-motion";
import { createGestureReader, stepOf, type GestureKind } from "./gesture";
import { describe, findScroller, rangeOf } from "./scroller";

export interface WheelSample {
  at: number;
  deltaY: number;
  deltaMode: number;
  /** Infinite before the first event. */
  gapMs: number;
  gesture: GestureKind;
  /** This scrolled, and not the browser. */
  handled: boolean;
  /** A gesture that is smooth by itself was taken over all the same. */
  forced: boolean;
  scroller: string | null;
  /** Of the animation that ended last. */
  frameMs: number | null;
  /**
   * Frames of that same animation that took longer than `SLOW_FRAME_MS`.
   */
  slowFrames: number;
}

export interface SmoothWheelOptions {
  enabled?(): boolean;
  force?(): boolean;
  onSample?(sample: WheelSample): void;
  reducedMotion?(): boolean;
  /**
   * Must run on the same clock as the times handed to the `requestFrame` callback, because the
   * first frame subtracts one from the other.
   */
  now?(): number;
  requestFrame?(callback: (time: number) => void): number;
  cancelFrame?(frame: number): void;
}

interface Animation {
  element: Element;
  /**
   * Kept apart from `scrollTop`, which may round, so that fractions of a pixel are not lost
   * between frames.
   */
  position: number;
  velocity: number;
  target: number;
  max: number;
  stiffness: number;
}

const STIFFNESS = { tick: 260, pixel: 900 };
const SUBSTEPS = 4;
const LONGEST_FRAME_MS = 48;
const SLOW_FRAME_MS = 24;
const SETTLED = { distance: 0.5, speed: 8 };
const scrollKeys = new Set(["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End", " "]);

export function createSmoothWheelScroller({
  enabled = () => true,
  force = () => false,
  onSample,
  reducedMotion = isMotionReduced,
  now = () => performance.now(),
  requestFrame = (callback) => requestAnimationFrame(callback),
  cancelFrame = (frame) => cancelAnimationFrame(frame),
}: SmoothWheelOptions = {}): () => void {
  const gestures = createGestureReader();
  const end = new AbortController();
  let animation: Animation | undefined;
  let frame: number | undefined;
  let frameAt = 0;
  // What `scrollTop` read after the last write; the scroll listener tells foreign movement by it.
  let written = 0;
  // Makes the first gap infinite, so the first event begins a new gesture and gets no haste.
  let wheelAt = -Infinity;
  let counted = { frames: 0, ms: 0, slow: 0 };
  let past: Pick<WheelSample, "frameMs" | "slowFrames"> = { frameMs: null, slowFrames: 0 };

  function write({ element, position }: Animation): void {
    element.scrollTop = position;
    // Read back because the browser may round or limit what was set.
    written = element.scrollTop;
  }

  // Leaves the page where it stands. The counts go into `past` before they are cleared, and a
  // glide that drew no frame keeps the older figures.
  function stop(): void {
    if (frame !== undefined) cancelFrame(frame);
    frame = animation = undefined;
    if (counted.frames > 0) past = { frameMs: counted.ms / counted.frames, slowFrames: counted.slow };
    counted = { frames: 0, ms: 0, slow: 0 };
  }

  function advance(time: number): void {
    // This frame has run; clearing it first keeps `stop` from cancelling it and lets the end of
    // the function ask for the next.
    frame = undefined;
    if (!animation?.element.isConnected) return stop();
    const elapsed = time - frameAt;
    frameAt = time;
    counted.frames++;
    counted.ms += elapsed;
    if (elapsed > SLOW_FRAME_MS) counted.slow++;

    const { max, stiffness } = animation;
    const target = Math.max(0, Math.min(max, animation.target));
    // A stall of 200 ms moves the spring by only 48 ms, and a time stamp at or before the start
    // still counts as 1 ms.
    const seconds = Math.max(1, Math.min(LONGEST_FRAME_MS, elapsed)) / SUBSTEPS / 1000;
    // Small steps keep the spring steady. From rest, with a goal 100 away, stiffness 260 and a 16
    // ms frame, the first 4 ms bring the speed to 104 pixels a second and the position to 0.416.
    for (let substep = 0; substep < SUBSTEPS; substep++) {
      // As much friction as just keeps it from swinging past the goal.
      const pull = stiffness * (target - animation.position) - 2 * Math.sqrt(stiffness) * animation.velocity;
      animation.velocity += pull * seconds;
      animation.position += animation.velocity * seconds;
    }
    if (animation.position < 0 || animation.position > max) {
      animation.position = Math.max(0, Math.min(max, animation.position));
      animation.velocity = 0;
    }
    // Both must hold: near the goal but still fast, or slow but still far away, is not the end.
    const isSettled =
      Math.abs(target - animation.position) < SETTLED.distance && Math.abs(animation.velocity) < SETTLED.speed;
    if (isSettled) animation.position = target;
    write(animation);
    if (isSettled) stop();
    else frame = requestFrame(advance);
  }

  /** Answers what was scrolled; undefined leaves the event to the page. */
  function take(event: WheelEvent, sample: WheelSample): Element | undefined {
    const { deltaX, deltaY, target } = event;
    const isModified = event.ctrlKey || event.metaKey || event.altKey || event.shiftKey;
    // These checks come before `gestures.read` and `wheelAt`, so events refused here affect
    // neither the kind of the gesture nor the next gap.
    if (!enabled() || reducedMotion() || event.defaultPrevented || isModified) return undefined;
    if (deltaY === 0 || Math.abs(deltaX) > Math.abs(deltaY)) return undefined;

    const { kind, hasTurned } = gestures.read(event, sample.gapMs);
    // Also set for events that are then left to the browser, so gaps within a smooth gesture stay
    // true.
    wheelAt = sample.at;
    sample.gesture = kind;
    // Earlier notches of this gesture were taken for ticks. Jumping to their goal keeps the
    // distance already promised, and stopping keeps the spring from competing with what the
    // browser scrolls next.
    if (hasTurned && animation) {
      write({ ...animation, position: animation.target });
      stop();
    }
    if (kind === "pixel" && !force()) return undefined;
    const step = stepOf(event, kind, sample.gapMs, innerHeight);
    const element = Number.isFinite(step) && step !== 0 ? findScroller(target, Math.sign(step), sample.at) : undefined;
    if (!element) return undefined;

    const max = rangeOf(element, sample.at);
    const position = element.scrollTop;
    const isMovedByOthers = animation && frame === undefined && Math.abs(position - animation.position) > 1;
    // A different element ends the glide on the former one where it stands. The new record starts
    // at rest, and its stiffness is filled in just below.
    if (animation?.element !== element || isMovedByOthers) {
      if (animation) stop();
      animation = { element, position, velocity: 0, target: position, max, stiffness: 0 };
    }
    // The step is added to the goal and not to the position, and the velocity stays, so quick
    // notches add up without a jerk. Two notches of 100 pixels 75 ms apart make 100 + 130, a goal
    // of 230 if the range allows it.
    Object.assign(animation!, {
      max,
      stiffness: STIFFNESS[kind],
      target: Math.max(0, Math.min(max, animation!.target + step)),
    });
    // A glide under way keeps its pending frame and its clock; a second request would run the
    // spring twice.
    if (frame === undefined) {
      frameAt = sample.at;
      written = position;
      frame = requestFrame(advance);
    }
    return element;
  }

  // The gap is taken before `take` moves `wheelAt`. Refused events are reported too, with
  // `gesture` still "pixel" if they were never read.
  function onWheel(event: WheelEvent): void {
    const at = now();
    const { deltaY, deltaMode } = event;
    const sample: WheelSample = {
      at,
      deltaY,
      deltaMode,
      gapMs: at - wheelAt,
      gesture: "pixel",
      handled: false,
      forced: false,
      scroller: null,
      ...past,
    };
    const element = take(event, sample);
    if (element) {
      event.preventDefault();
      sample.handled = true;
      sample.forced = sample.gesture === "pixel";
      sample.scroller = describe(element);
    }
    onSample?.(sample);
  }

  const { signal } = end;
  const passively = { capture: true, passive: true, signal };
  // Must not be passive, or `preventDefault` would have no effect and the browser would scroll as
  // well.
  window.addEventListener("wheel", onWheel, { capture: true, passive: false, signal });
  window.addEventListener("pointerdown", stop, passively);
  window.addEventListener("touchstart", stop, passively);
  window.addEventListener("blur", stop, { signal });
  window.addEventListener("keydown", ({ key }) => scrollKeys.has(key) && stop(), { capture: true, signal });
  // Scroll events of elements do not bubble, so only capturing sees them here. The glide's own
  // writes arrive too; more than one pixel away from `written` means that something else moved the
  // element.
  window.addEventListener(
    "scroll",
    ({ target }) => {
      const isOthers = animation?.element === target && Math.abs(animation!.element.scrollTop - written) > 1;
      if (isOthers && frame !== undefined) stop();
    },
    passively,
  );
  return () => {
    end.abort();
    stop();
  };
}
