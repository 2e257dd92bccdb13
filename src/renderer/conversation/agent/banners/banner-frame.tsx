import { shortened } from "@riziro/shared";
import { CircleStop } from "lucide-react";
import {
  createContext,
  use,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  type ComponentProps,
  type ReactNode,
} from "react";
import { isAnswerTo, noteCommand } from "../../../lib/hands";
import { goOnWriting } from "../../../lib/keys-without-place";
import { sayAloud } from "../../../lib/say-aloud";
import { focusHome, isEditable } from "../../../state/keys";
import { Button, type ButtonProps } from "../../../ui/button";

const findBanner = () => document.querySelector<HTMLElement>("[data-request-banner]");

/**
 * Who listens must hear what Enter would choose, so the focus goes to the answer on which the arrows stand. On the banner
 * itself a screen reader would also keep the keys: it takes them for its own wherever nothing can be chosen.
 */
const enter = (banner: HTMLElement | null) => (banner && (mainChoiceOf(banner) ?? banner))?.focus();

const mainChoiceOf = (banner: Element) =>
  banner.querySelector<HTMLElement>("[data-choice=current], [data-choice][tabindex='0']");

/** Answers whether there is one. */
export function focusBanner(): boolean {
  enter(findBanner());
  return findBanner() !== null;
}

/** For the controls of a banner that go away under the focus. */
export const focusOwnBanner = (control: Element) => enter(control.closest<HTMLElement>("[data-request-banner]"));

/** What a screen reader can take in before the person wants to read for themselves. */
const MOST_SAID = 400;
const BannerContext = createContext({ bodyId: "", title: "", hint: "" });

/** The second half of a double click would answer the next request, which nobody has read yet. */
export const onSingleClick = (action: () => void) => (event: { detail: number }) => {
  if (event.detail < 2) action();
};

interface BannerFrameProps {
  icon: ReactNode;
  title: string;
  /** How many more wait behind this one. */
  waiting: number;
  /** At the end of the heading. */
  note?: ReactNode;
  isWarning?: boolean;
  className?: string;
  /** Names the keys. */
  hint: string;
  buttons?: ReactNode;
  /** Answers whether it has used the key. */
  onKey(key: string): boolean;
  onRequestStop(): void;
  children: ReactNode;
}

/**
 * What a turn waits for. It never takes the focus when it appears: the next key may be part of a sentence, and would
 * answer what nobody has read.
 */
export function BannerFrame({ icon, title, waiting, note, isWarning, hint, buttons, ...props }: BannerFrameProps) {
  const frame = useRef<HTMLElement>(null);
  const shownAt = useRef(Infinity);
  const titleId = useId();
  const bodyId = useId();

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event;
    if (event.defaultPrevented || event.isComposing || event.ctrlKey || event.metaKey || event.altKey) return;
    if (!(target instanceof Element)) return;
    const isNowhere = target.matches("body, [role=tabpanel], [data-riziro-navigation-region=conversation]");
    // The conversation keeps its arrows for scrolling.
    const isForFirst = isNowhere && frame.current === findBanner() && !key.startsWith("Arrow");
    const isOwn = target === frame.current || (target.matches("[data-choice]") && frame.current!.contains(target));
    if (!isOwn && !isForFirst) return;
    if (document.querySelector("[role=dialog], [role=alertdialog], [role=menu]")) return;
    // What was begun before anybody could read this answers something else.
    const isRead = isAnswerTo(shownAt.current) || key.startsWith("Arrow");
    const beginsText = !isOwn && /^\d$/.test(key);
    const isAnswer = isRead && !beginsText && !event.shiftKey && !event.repeat && props.onKey(key);
    if (isAnswer) noteCommand();
    if (isAnswer || key === "Enter" || (key === " " && !isRead)) return event.preventDefault();
    // Whoever writes on means the composer, which gets this very key: "1. 先备份" chooses nothing.
    if ((isOwn || beginsText) && !event.repeat && (key === "Escape" || /^\S$/u.test(key))) focusHome();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKeyDown(event);
    document.addEventListener("keydown", listen);
    return () => document.removeEventListener("keydown", listen);
  }, []);

  useLayoutEffect(() => {
    shownAt.current = performance.now();
    const element = frame.current!;
    const stack = element.parentElement!.parentElement!;
    return () => {
      const focused = document.activeElement;
      if (!element.contains(focused)) return;
      queueMicrotask(() => {
        if (!isEditable(focused)) return void (focusBanner() || focusHome());
        // What is written next must not answer another request.
        const composer = stack.isConnected && stack.querySelector<HTMLElement>("[data-riziro-navigation-home]");
        if (!composer) return void focusHome();
        const { value, readOnly } = focused as HTMLInputElement;
        if (readOnly) return composer.focus();
        // Somebody else was quicker: the sentence goes on here.
        goOnWriting(composer);
        if (value) document.execCommand("insertText", false, value);
      });
    };
  }, []);

  return (
    <section
      ref={frame}
      tabIndex={0}
      onFocus={({ target, currentTarget, relatedTarget }) => {
        // Shift and Tab lead out of it again.
        if (target === currentTarget && !currentTarget.contains(relatedTarget)) enter(currentTarget);
      }}
      data-request-banner
      aria-labelledby={titleId}
      aria-describedby={bodyId}
      className={`group/banner flex min-h-0 animate-rise flex-col overflow-y-auto rounded-lg border solid-card text-control shadow-raised outline-none ${isWarning ? "border-warning/60 focus:border-warning" : "border-line focus:border-ring"} ${props.className ?? ""}`}
    >
      <BannerContext value={{ bodyId, title, hint }}>
        <header
          className={`flex shrink-0 items-center gap-2 pr-2.5 pl-4 ${isWarning ? "mb-2.5 border-b border-warning/30 bg-warning-soft py-2 text-warning" : "pt-2.5 pb-1.5"}`}
        >
          <span className="flex shrink-0 *:size-4">{icon}</span>
          <h2 id={titleId} className="shrink-0 text-body font-semibold">
            {title}
          </h2>
          {waiting > 0 && <span className="shrink-0 text-muted-foreground tabular-nums">(+{waiting})</span>}
          <span className="one-line min-w-0 flex-1 text-end text-caption text-muted-foreground">{note}</span>
          <Button
            kind="quiet"
            size="small"
            icon={<CircleStop />}
            aria-label="关闭并终止 Agent"
            title="关闭并终止 Agent"
            onClick={props.onRequestStop}
          >
            终止
          </Button>
        </header>
        {props.children}
        <footer className="flex shrink-0 flex-wrap items-center justify-end gap-2 px-4 pt-2.5 pb-3">
          <p className="min-w-0 flex-1 text-caption whitespace-nowrap text-muted-foreground">
            <span className="block truncate group-has-[[role=textbox]:focus]/stack:hidden">{hint}</span>
            <span className="hidden group-has-[[role=textbox]:focus]/stack:block">按 Esc 后可用键盘回答</span>
          </p>
          {buttons}
        </footer>
      </BannerContext>
    </section>
  );
}

/** The answer that Enter gives. Who listens comes to it, and hears with it what is asked. */
export function MainAnswer(button: ButtonProps) {
  const { bodyId } = use(BannerContext);
  return <Button kind="primary" data-choice="current" aria-describedby={bodyId} {...button} />;
}

/**
 * What is asked. It gives way and scrolls where the window is low. Who listens hears it when it appears, and how to
 * answer.
 */
export function BannerBody({ className = "", ...props }: ComponentProps<"div">) {
  const { bodyId, title, hint } = use(BannerContext);
  const tell = useEffectEvent(() => {
    const body = document.getElementById(bodyId)!;
    // Who answers one question after another hears each with its answers.
    const banner = body.closest("[data-request-banner]")!;
    const hasKeys = banner.contains(document.activeElement);
    if (hasKeys || !body.checkVisibility()) return;
    const text = body.innerText.replace(/\s+/g, " ").trim();
    const said = shortened(text, MOST_SAID, `……（共 ${text.length} 字）`);
    const isLast = [...banner.querySelectorAll("button")].at(-1) === mainChoiceOf(banner);
    const others = `${isLast ? "Shift+Tab" : "Tab"} 到其他按钮`;
    sayAloud(`${title}：${said.replace(/。$/, "")}。按 Esc 后回答：${hint} · ${others}`, "assertive");
  });
  useEffect(() => tell(), []);
  return (
    <div
      {...props}
      id={bodyId}
      className={`flex min-h-10 flex-col gap-2 overflow-y-auto px-4 py-0.5 *:shrink-0 ${className}`}
    />
  );
}
