import { findReadingLine, scrollTopOfLine, type ReadingLine } from "./reading-line";
import { captureScrollPosition, resolveScrollTop, type ConversationScrollPosition } from "./scroll-position";

/** So near the end, the reader is at the end. */
const endTolerance = 16;
/** The share of the way that a movement covers in each frame of 1/60 s. */
const stride = 0.34;
/** What somebody opens beside the conversation has come by then. */
const pressLimitMs = 2_000;

interface ControllerPorts {
  viewport: HTMLElement;
  prefersReducedMotion(): boolean;
  /** False while later messages are still to be loaded: to reach the end is then no wish to follow. */
  endsWithNewest(): boolean;
  /** Called whenever `following` changes. */
  changed(): void;
}

export interface ConversationScrollController {
  readonly following: boolean;
  follow(smooth?: boolean): void;
  pause(): void;
  navigate(top: number, smooth?: boolean): void;
  beginLayout(element?: Element): () => void;
  /** The reader has pressed this, and may open something that leaves the conversation less room. */
  pressed(element: Element): void;
  beginPrepend(): void;
  endPrepend(): void;
  restore(position: ConversationScrollPosition): void;
  snapshot(): ConversationScrollPosition;
  scrolled(): void;
  userInput(): void;
  resized(smooth: boolean): void;
  dispose(): void;
}

/**
 * Keeps a conversation at its end while the reader follows it. Once they read elsewhere, it keeps what they read where
 * it is, whatever grows or shrinks above it.
 */
export function createScrollController(ports: ControllerPorts): ConversationScrollController {
  const { viewport } = ports;
  let following = true;
  let lastSeen: ConversationScrollPosition | undefined;
  /** What stands still while nobody follows. */
  let held: ConversationScrollPosition | null = null;
  /** What stands still when another width or size wraps all text anew. */
  let line: ReadingLine = [];
  /** Where this controller has put the view; any other place is the reader's doing. */
  let placedTop = viewport.scrollTop;
  let lastTop = viewport.scrollTop;
  let movement = 0;
  /** The end as it was last drawn: a reader cannot scroll to what has been added since. */
  let drawnEnd = Infinity;
  let drawnHeight = 0;
  let drawnWidth = 0;
  /** On the way to the end because somebody asked for it. What is left of an earlier scroll does not turn it back. */
  let isReturning = false;
  let pressedAt = -Infinity;
  let keepPressed = () => {};

  const endTop = () => viewport.scrollHeight - viewport.clientHeight;
  const isWrappedAnew = () => drawnWidth > 0 && drawnWidth !== viewport.clientWidth;
  const isAtEnd = () => endTop() - viewport.scrollTop <= endTolerance;

  function setFollowing(next: boolean) {
    if (next) held = null;
    if (next === following) return;
    following = next;
    ports.changed();
  }
  function place(top: number) {
    viewport.scrollTop = top;
    placedTop = lastTop = viewport.scrollTop;
  }
  function stop() {
    cancelAnimationFrame(movement);
    movement = 0;
    isReturning = false;
  }
  /** The goal may move on the way: a reply grows while the view runs after it. */
  function moveTo(goal: () => number, arrived?: () => void) {
    stop();
    let last = performance.now();
    const step = (now: number) => {
      const rest = goal() - viewport.scrollTop;
      const share = 1 - (1 - stride) ** (Math.max(0, now - last) / (1000 / 60));
      last = now;
      if (Math.abs(rest) <= 1.5) {
        stop();
        place(goal());
        arrived?.();
        return;
      }
      place(viewport.scrollTop + Math.sign(rest) * Math.max(1, Math.abs(rest) * share));
      movement = requestAnimationFrame(step);
    };
    movement = requestAnimationFrame(step);
  }
  function toEnd(smooth: boolean) {
    if (smooth && !ports.prefersReducedMotion()) {
      if (!movement) moveTo(endTop);
    } else {
      stop();
      place(endTop());
    }
  }
  function hold() {
    held = captureScrollPosition(viewport);
    line = findReadingLine(viewport);
  }
  function keepLine() {
    const top = scrollTopOfLine(viewport, line);
    if (top === undefined) return keepHeld();
    place(top);
    held = captureScrollPosition(viewport);
  }
  /** Makes up for what has grown or shrunk above. The reader may have scrolled in the same frame, and that counts too. */
  function keepHeld() {
    const drift = held ? resolveScrollTop(viewport, held) - held.top : 0;
    if (held && Math.abs(drift) >= 0.5) {
      const wasPushedByEnd = drift < 0 && isAtEnd();
      place((wasPushedByEnd ? held.top : viewport.scrollTop) + drift);
    }
    hold();
  }
  function pause() {
    stop();
    setFollowing(false);
    keepHeld();
  }
  function keepElement(element: Element) {
    const before = element.getBoundingClientRect().top;
    return () => {
      if (!element.isConnected) return;
      stop();
      place(viewport.scrollTop + element.getBoundingClientRect().top - before);
      // What the reader has just opened is what they read now.
      if (!isAtEnd()) setFollowing(false);
      if (!following) hold();
    };
  }

  return {
    get following() {
      return following;
    },
    follow(smooth = true) {
      stop();
      setFollowing(true);
      toEnd(smooth);
      isReturning = movement !== 0;
    },
    pause,
    navigate(top, smooth = true) {
      stop();
      // Where everything is seen, there is no way to go, and none back.
      if (drawnEnd <= 0 && endTop() <= 0 && ports.endsWithNewest()) return setFollowing(true);
      setFollowing(false);
      held = null;
      if (smooth && !ports.prefersReducedMotion()) {
        moveTo(() => Math.min(Math.max(0, top), endTop()), hold);
      } else {
        place(top);
        hold();
      }
    },
    beginLayout(element) {
      if (!element) {
        const before = captureScrollPosition(viewport);
        return () => {
          place(resolveScrollTop(viewport, before));
          if (!following) hold();
        };
      }
      return keepElement(element);
    },
    pressed(element) {
      pressedAt = performance.now();
      keepPressed = keepElement(element);
    },
    beginPrepend: pause,
    endPrepend() {
      if (!following) keepHeld();
    },
    restore(position) {
      stop();
      place(resolveScrollTop(viewport, position));
      setFollowing(isAtEnd());
      if (!following) hold();
    },
    snapshot() {
      // A view that was just put away has lost its place, and only knows where it was.
      if (viewport.clientHeight > 0 || !lastSeen) lastSeen = captureScrollPosition(viewport);
      return lastSeen;
    },
    scrolled() {
      const top = viewport.scrollTop;
      const movedUp = top < lastTop;
      // What was there has become so much shorter that the browser had to move the view, and more may have come since.
      const hasLostPlace = lastTop - endTop() > 1;
      lastTop = top;
      // Another width moves the view a little by itself, and `resized` is about to make up for all of it.
      if (isWrappedAnew()) return;
      if (isReturning || Math.abs(top - placedTop) < 1) return;
      placedTop = Number.NaN;
      const hasReachedEnd = !movedUp && Math.min(drawnEnd, endTop()) - top <= endTolerance;
      if (hasReachedEnd && ports.endsWithNewest()) return setFollowing(true);
      // A view that shrinks is moved by the browser, and then still stands at its end.
      if (following && (!movedUp || hasLostPlace || isAtEnd())) return;
      pause();
    },
    userInput() {
      isReturning = false;
      // A hand on the wheel ends a movement to an older place; following goes on until the reader turns back.
      if (!following) stop();
      if (!following && !held) hold();
    },
    resized(smooth) {
      // Where all has come to fit, there is no other place to return from.
      if (drawnEnd > 0 && endTop() <= 0) setFollowing(true);
      const isSameView = drawnHeight === viewport.clientHeight;
      const isWrapped = isWrappedAnew();
      const keep = isWrapped ? keepLine : keepHeld;
      drawnEnd = endTop();
      drawnHeight = viewport.clientHeight;
      drawnWidth = viewport.clientWidth;
      // The browser tells of the move that a shrinking causes a frame later. If more has come by then, it would look
      // as if the reader had turned back.
      if (following && drawnEnd - viewport.scrollTop < 1) placedTop = lastTop = viewport.scrollTop;
      if (isWrapped && performance.now() - pressedAt < pressLimitMs) keepPressed();
      if (following) toEnd(smooth && isSameView);
      else if (!movement) keep();
    },
    dispose: stop,
  };
}
