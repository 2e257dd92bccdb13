import { ArrowDown } from "lucide-react";
import {
  createContext,
  use,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ComponentProps,
  type ReactNode,
  type RefObject,
} from "react";
import { isWindows } from "../../lib/platform";
import { isMotionReduced } from "../../lib/reduced-motion";
import { attachScrollbarReveal } from "../../lib/scrollbar-reveal";
import { IconButton } from "../../ui/icon-button";
import { createScrollController, type ConversationScrollController } from "./scroll-controller";
import { listenToMessageKeys } from "./message-keys";
import { listenToReader } from "./reader-input";
import type { ConversationScrollPosition } from "./scroll-position";

interface ConversationScrollContext {
  /** The element that scrolls. */
  scrollRef: RefObject<HTMLDivElement | null>;
  /** What is in it, and grows with the messages. */
  contentRef: RefObject<HTMLDivElement | null>;
  /** The view stays at the newest message. */
  following: boolean;
  follow(smooth?: boolean): void;
  pause(): void;
  /** Says that more follows after what is shown, until what it returns is called. */
  openEnd(): () => void;
  navigate(top: number, smooth?: boolean): void;
  /** Call what it returns once the layout has changed: the element is back where it stood. */
  beginLayout(element?: Element): () => void;
  /** For a text that has moved up where nothing can be scrolled: it goes back down, and all above it. */
  moveDown(pixels: number): void;
  beginPrepend(): void;
  endPrepend(): void;
  restore(position: ConversationScrollPosition): void;
  snapshot(): ConversationScrollPosition | null;
}

const ScrollContext = createContext<ConversationScrollContext | null>(null);

export function useConversationScroll(): ConversationScrollContext {
  const context = use(ScrollContext);
  if (!context) throw new Error("Conversation scroll actions require a Conversation");
  return context;
}

/** For what may also be shown outside a conversation. */
export function useOptionalConversationScroll(): ConversationScrollContext | null {
  return use(ScrollContext);
}

interface ConversationProps extends ComponentProps<"div"> {
  /** How the view follows what grows. */
  resize?: "smooth" | "instant";
}

export function Conversation({ resize = "smooth", className = "", children, ...element }: ConversationProps) {
  return (
    // No "log": replies grow letter by letter, and older messages come in above. None of it is to be read aloud as it appears.
    <div role="feed" {...element} className={`relative min-h-0 flex-1 overflow-hidden ${className}`}>
      <ConversationScroller smoothResize={resize === "smooth"}>{children}</ConversationScroller>
    </div>
  );
}

interface SavedState {
  following: boolean;
  position: ConversationScrollPosition;
}

function ConversationScroller({ smoothResize, children }: { smoothResize: boolean; children: ReactNode }) {
  const scrollRef = useRef<HTMLDivElement>(null);
  const contentRef = useRef<HTMLDivElement>(null);
  const controller = useRef<ConversationScrollController>(null);
  const saved = useRef<SavedState>(null);
  const isEndOpen = useRef(false);
  const [following, setFollowing] = useState(true);
  const resized = useEffectEvent(() => {
    moveDown(0);
    controller.current?.resized(smoothResize);
  });

  /** As far as there is room. What comes below takes the room again. */
  function moveDown(pixels: number): void {
    const [region, content] = [scrollRef.current, contentRef.current];
    const last = content?.lastElementChild;
    // The border has nothing else to do, and leaves the distances inside as they are.
    const now = content?.clientTop ?? 0;
    if (!region || !content || !last || now + pixels <= 0) return;
    const below = content.getBoundingClientRect().bottom - last.getBoundingClientRect().bottom;
    const lacking = content.offsetHeight - region.clientHeight;
    const room = lacking > 0 ? -lacking : below - parseFloat(getComputedStyle(content).paddingBottom);
    content.style.borderTop = `${Math.max(0, Math.round(now + Math.min(pixels, room)))}px solid transparent`;
  }

  // Before the first paint, or the reader would see another place for a moment.
  useLayoutEffect(() => {
    const region = scrollRef.current;
    const content = contentRef.current;
    if (!region || !content) return;
    const scroll = createScrollController({
      viewport: region,
      prefersReducedMotion: isMotionReduced,
      endsWithNewest: () => !isEndOpen.current,
      changed: () => setFollowing(scroll.following),
    });
    controller.current = scroll;
    const scrollbar = attachScrollbarReveal(region);
    const stopListening = [listenToReader(region, scroll, scrollbar), listenToMessageKeys(region, scroll)];
    const sizes = new ResizeObserver(() => resized());
    sizes.observe(region);
    sizes.observe(content);
    if (saved.current?.following === false) scroll.restore(saved.current.position);
    else scroll.follow(false);

    return () => {
      saved.current = { following: scroll.following, position: scroll.snapshot() };
      controller.current = null;
      scroll.dispose();
      scrollbar.dispose();
      sizes.disconnect();
      for (const stop of stopListening) stop();
    };
  }, []);

  const actions = useMemo(
    () => ({
      scrollRef,
      contentRef,
      follow: (smooth = true) => controller.current?.follow(smooth),
      pause: () => controller.current?.pause(),
      openEnd() {
        isEndOpen.current = true;
        return () => void (isEndOpen.current = false);
      },
      navigate: (top: number, smooth = true) => controller.current?.navigate(top, smooth),
      beginLayout: (element?: Element) => controller.current?.beginLayout(element) ?? (() => {}),
      moveDown,
      beginPrepend: () => controller.current?.beginPrepend(),
      endPrepend: () => controller.current?.endPrepend(),
      restore(position: ConversationScrollPosition) {
        // The parts inside are set up before the scroller is, and may ask for a place already.
        if (controller.current) controller.current.restore(position);
        else saved.current = { following: false, position };
      },
      snapshot: () => controller.current?.snapshot() ?? saved.current?.position ?? null,
    }),
    [],
  );
  const context = useMemo(() => ({ ...actions, following }), [actions, following]);
  return <ScrollContext value={context}>{children}</ScrollContext>;
}

const gutter = isWindows() ? "stable" : "stable both-edges";

interface RegionProps extends ComponentProps<"div"> {
  scrollClassName?: string;
}

export function ConversationScrollRegion({ className = "", scrollClassName = "", ...content }: RegionProps) {
  const { scrollRef, contentRef } = useConversationScroll();
  return (
    <div
      ref={scrollRef}
      tabIndex={0}
      role="group"
      aria-label="对话内容"
      // What sticks inside stays below what floats over the messages.
      className={`riziro-scroll-region isolate h-full overflow-x-hidden overflow-y-auto -outline-offset-2 ${scrollClassName}`}
      style={{ scrollbarGutter: gutter, overflowAnchor: "none", scrollBehavior: "auto" }}
    >
      <div {...content} ref={contentRef} className={`flex flex-col ${className}`} />
    </div>
  );
}

export function ScrollToLatestButton() {
  const { following, follow, scrollRef } = useConversationScroll();
  if (following) return null;
  function returnToLatest() {
    // The button goes away, and the keys are to go on working.
    if (document.activeElement?.matches(":focus-visible")) scrollRef.current?.focus();
    follow();
  }
  return (
    <span
      data-scroll-to-bottom
      className="absolute bottom-3 left-1/2 flex -translate-x-1/2 animate-appear rounded-full bg-popover shadow-floating *:rounded-full"
    >
      <IconButton label="回到最新消息" icon={<ArrowDown />} onClick={returnToLatest} />
    </span>
  );
}
