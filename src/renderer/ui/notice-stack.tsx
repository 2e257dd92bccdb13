import { CircleAlert, CircleCheck, Info, TriangleAlert, X } from "lucide-react";
import { Toaster } from "sonner";
import { PRESSABLE } from "../lib/pressable";
import { sayAloud } from "../lib/say-aloud";
import { findFreePlace, type Place } from "./free-place";
import { leadKeys } from "./notice-keys";
import { Spinner } from "./spinner";

const offset = { top: "var(--notice-top)", right: "var(--notice-right)" };

/** What somebody is at: their own words, what an agent asks them, and the setting that they have just changed. */
const inUse = "[data-message-role=user], [data-request-banner], [data-setting]:focus-within";

const controls = `${PRESSABLE}, textarea, [contenteditable=true]`;

/**
 * Who listens hears a notice whole, and how to come to its button. Left to itself a reader would begin with that button.
 */
function tellNotices(stack: HTMLElement): () => void {
  stack.ariaLive = "off";
  const told = new WeakMap<Element, string>();
  function tell(): void {
    for (const notice of stack.querySelectorAll<HTMLElement>("[data-sonner-toast]:not([data-removed=true])")) {
      const [title, description, button] = ["title", "description", "button"].map(
        (part) => notice.querySelector(`[data-${part}]`)?.textContent,
      );
      const text = [title, description].filter(Boolean).join("：");
      if (told.get(notice) === text) continue;
      told.set(notice, text);
      sayAloud(button ? `${text}。按 Alt+T 后可以选择“${button}”` : text);
    }
  }
  const observer = new MutationObserver(tell);
  observer.observe(stack, { childList: true, subtree: true, characterData: true });
  return () => observer.disconnect();
}

/** Keeps the notices off the controls that can be used now: those of the dialog on top, otherwise those of the page. */
function keepOffControls(stack: HTMLElement | null) {
  if (!stack) return;
  let now: Place | undefined;
  function place(): void {
    const notice = stack!.querySelector<HTMLElement>("[data-sonner-toast]");
    if (!notice) return void (now = undefined);
    const dialog = [...document.querySelectorAll("[data-dialog-size][data-state=open]")].at(-1);
    // The controls of a dialog may come later, or change with a click.
    if (dialog) observer.observe(dialog, { childList: true, subtree: true });
    const boxes = [...(dialog ?? document.body).querySelectorAll(`${controls}, ${inUse}`)]
      // Each message has controls that only a hand on it brings out. Notices would wander through the text to avoid
      // them.
      .filter((control) => !stack!.contains(control) && control.checkVisibility({ opacityProperty: true }))
      .filter((control) => dialog || !control.closest("[data-dialog-size]"))
      .map((control) => control.getBoundingClientRect())
      .filter(({ width, height }) => width > 0 && height > 0);
    const size = { width: notice.offsetWidth, height: notice.offsetHeight };
    now = findFreePlace(size, { width: innerWidth, height: innerHeight }, boxes, now);
    stack!.style.setProperty("--notice-top", `${now.top}px`);
    stack!.style.setProperty("--notice-right", `${now.right}px`);
  }
  const observer = new MutationObserver(place);
  observer.observe(stack, { childList: true, subtree: true });
  observer.observe(document.body, { childList: true });
  window.addEventListener("resize", place);
  // While a dialog fades in, nothing in it counts as visible.
  document.addEventListener("animationend", place);
  const stopTelling = tellNotices(stack);
  const stopLeading = leadKeys(stack);
  return () => {
    stopTelling();
    stopLeading();
    observer.disconnect();
    window.removeEventListener("resize", place);
    document.removeEventListener("animationend", place);
  };
}

/** The place where short notices appear; `toast` of the same library shows one from anywhere in the page. */
export function NoticeStack() {
  return (
    <Toaster
      ref={keepOffControls}
      position="top-right"
      offset={offset}
      mobileOffset={offset}
      containerAriaLabel="通知"
      closeButton
      icons={{
        success: <CircleCheck />,
        info: <Info />,
        warning: <TriangleAlert />,
        error: <CircleAlert />,
        loading: <Spinner />,
        close: <X />,
      }}
      toastOptions={{
        unstyled: true,
        closeButtonAriaLabel: "关闭通知",
        classNames: {
          toast:
            "pointer-events-auto flex w-(--width) items-start gap-3 rounded-lg bg-popover p-4 font-sans text-control text-foreground shadow-floating duration-150!",
          // In line with the words, where the other icons are.
          loader: "static! transform-none!",
          icon: "flex h-5 shrink-0 items-center *:size-4",
          content: "min-w-0 flex-1",
          title: "font-medium",
          description: "text-muted-foreground",
          actionButton: "shrink-0 cursor-pointer font-medium text-primary hover:underline",
          closeButton:
            "order-last flex size-5 shrink-0 cursor-pointer items-center justify-center rounded-sm text-muted-foreground *:size-4 hover:bg-hover hover:text-foreground",
          success: "*:data-icon:text-success",
          warning: "*:data-icon:text-warning",
          error: "*:data-icon:text-danger",
          info: "*:data-icon:text-primary",
        },
      }}
    />
  );
}
