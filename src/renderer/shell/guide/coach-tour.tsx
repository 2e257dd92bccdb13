/*
 * Runs the guided tour in three layers. CoachTour opens on an atom and claims a lease, so that one
 * window shows the tour; Tour holds the current position and handles the keys; TourStage lights
 * the target, places the card and keeps the focus in it. Targets are looked up once to choose the
 * steps and again whenever the stage arranges itself. Finishing and skipping store the tour
 * version, while losing the lease just closes the tour.
 */
import { useAtom, useSetAtom } from "jotai";
import { CircleCheck } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type ReactNode } from "react";
import { coachTourOpenAtom } from "../../state/guide";
import { GlobalShortcutSwitch } from "../../settings/shortcuts/global-shortcut-switch";
import { useWhyNoSystemKeys } from "../../settings/shortcuts/use-why-no-system-keys";
import { focusHome, shortcutOf } from "../../state/keys";
import { updateAppSettingsAtom } from "../../state/settings/app-settings";
import { Button } from "../../ui/button";
import { KeyHint } from "../../ui/key-hint";
import { placeTourCard, TOUR_HALO } from "./place-tour-card";
import { claimTourOwnership } from "./tour-lease";
import { COACH_TOUR_VERSION, finishStep, tourSteps } from "./tour-steps";
import { findTourTarget } from "./tour-target";

const TOUR_TEXT_ID = "riziro-tour-text";

/** Leads through the window while somebody wants it, in one window at a time. */
export function CoachTour() {
  const [isOpen, setIsOpen] = useAtom(coachTourOpenAtom);
  const [isOwner, setIsOwner] = useState(false);

  useEffect(() => {
    if (!isOpen) return;
    const lease = claimTourOwnership(() => setIsOpen(false));
    // eslint-disable-next-line react-hooks/set-state-in-effect -- the other windows answer, not React
    setIsOwner(lease !== null);
    // Another window holds the tour. Setting the atom back to false makes the next request a
    // change again, and only a change runs this effect anew.
    if (!lease) setIsOpen(false);
    // Runs on closing as well as on unmount, so another window can claim the tour without waiting
    // for the lease to go stale.
    return () => lease?.release();
  }, [isOpen, setIsOpen]);

  function end() {
    setIsOpen(false);
    // The tour ends with "write down the first thing": the next key belongs to the message.
    requestAnimationFrame(focusHome);
  }
  return isOpen && isOwner && <Tour onEnd={end} />;
}

function Tour({ onEnd }: { onEnd(): void }) {
  const update = useSetAtom(updateAppSettingsAtom);
  const whyNoSystemKeys = useWhyNoSystemKeys();
  // Chosen once, when the tour mounts. A target that disappears later does not take its step away
  // or shift the count.
  const [seen] = useState(() => tourSteps.filter(({ target }) => findTourTarget(target)));
  // Worked out on every render, because the reason against system keys can change. Any such reason
  // drops the step that has a switch for them.
  const steps = seen.filter(({ systemKeys }) => !systemKeys || !whyNoSystemKeys);
  const [place, setPlace] = useState(0);
  // Undefined once place equals steps.length, which stands for the finish card. With five steps,
  // places 0 to 4 show steps and place 5 the end; with no step at all, place 0 is already the end.
  const step = steps[place];

  // Skipping, Escape and the last button all come here, so a skipped tour counts as seen too. The
  // write is not awaited and the tour closes at once.
  function finish() {
    void update({ coachTourVersion: COACH_TOUR_VERSION });
    onEnd();
  }
  function onKeyDown(event: KeyboardEvent) {
    const moves: Partial<Record<string, () => void>> = {
      Escape: finish,
      // May go one past the last index, onto the finish card, and no further.
      ArrowRight: () => setPlace(Math.min(place + 1, steps.length)),
      ArrowLeft: () => setPlace(Math.max(place - 1, 0)),
    };
    const move = moves[event.key];
    // Other keys keep their default action, so Enter and Space still press the focused button.
    if (move) event.preventDefault();
    // Nothing behind the tour hears a key.
    event.stopPropagation();
    move?.();
  }

  // The key mounts a new stage for each place: its layout effects measure the new target, and
  // autoFocus lands on the new primary button.
  return (
    <TourStage
      key={place}
      target={step?.target}
      placement={step?.placement}
      label={(step ?? finishStep).title}
      onKeyDown={onKeyDown}
    >
      {step ? (
        <>
          <p className="text-caption text-muted-foreground tabular-nums">
            {place + 1} / {steps.length}
          </p>
          <h2 className="mt-1 text-body font-semibold">{step.title}</h2>
          <p id={TOUR_TEXT_ID} className="mt-1 text-muted-foreground">
            {step.body}
          </p>
          {step.systemKeys && (
            <div className="mt-3 flex items-center justify-between rounded-md border border-border px-3 py-2">
              <KeyHint keys={shortcutOf(step.systemKeys).keys ?? ""} />
              <GlobalShortcutSwitch id={step.systemKeys} aria-label="在任何程序里都能唤回主窗口" />
            </div>
          )}
          <div className="mt-4 flex gap-2">
            <Button kind="quiet" size="small" onClick={finish}>
              跳过
            </Button>
            <span className="flex-1" />
            {place > 0 && (
              <Button size="small" onClick={() => setPlace(place - 1)}>
                上一步
              </Button>
            )}
            <Button kind="primary" size="small" autoFocus onClick={() => setPlace(place + 1)}>
              下一步
            </Button>
          </div>
        </>
      ) : (
        <TourFinishCard step={finishStep} onFinish={finish} />
      )}
    </TourStage>
  );
}

/**
 * Gives its text the same id as a step does, so the dialog's aria-describedby finds it here too.
 * The two are not mounted together, so the id stays unique.
 */
function TourFinishCard({ step, onFinish }: { step: typeof finishStep; onFinish(): void }) {
  return (
    <div className="flex flex-col items-center text-center">
      <CircleCheck className="size-8 text-success" />
      <h2 className="mt-2 text-body font-semibold">{step.title}</h2>
      <p id={TOUR_TEXT_ID} className="mt-1 text-muted-foreground">
        {step.body}
      </p>
      <div className="mt-4 flex w-full flex-col">
        <Button kind="primary" autoFocus onClick={onFinish}>
          开始使用
        </Button>
      </div>
      <p className="mt-3 text-caption text-muted-foreground">随时可在 设置 → 通用 → 重新播放界面引导</p>
    </div>
  );
}

interface TourStageProps {
  /**
   * Undefined on the finish card: then nothing is lit and the card goes to the middle.
   */
  target: string | undefined;
  /**
   * Taken from the signature of placeTourCard, so the two cannot drift apart.
   */
  placement: Parameters<typeof placeTourCard>[2] | undefined;
  label: string;
  onKeyDown(event: KeyboardEvent): void;
  children: ReactNode;
}

/**
 * In pixels, and the same width as the outline-2 class on the light. With a target 4 from the left
 * edge, the halo would begin at 4 - 6 = -2; the light begins at 2 instead.
 */
const OUTLINE = 2;

/** The outline of the light can be seen all around, also where the target lies at the window's edge. */
const lightAround = ({ left, top, right, bottom }: DOMRect) => ({
  left: Math.max(left - TOUR_HALO, OUTLINE),
  top: Math.max(top - TOUR_HALO, OUTLINE),
  right: Math.min(right + TOUR_HALO, innerWidth - OUTLINE),
  bottom: Math.min(bottom + TOUR_HALO, innerHeight - OUTLINE),
});

/** Dims the window around the target, and puts the card beside it. */
function TourStage({ target, placement = "auto", label, onKeyDown, children }: TourStageProps) {
  const card = useRef<HTMLDivElement>(null);
  const light = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    function arrange() {
      const lit = target ? findTourTarget(target) : undefined;
      // In a low window it may lie further down.
      lit?.scrollIntoView({ block: "nearest" });
      // Measured after the scrolling, which moves the target.
      const box = lit?.getBoundingClientRect() ?? null;
      // The card has to be in the page to have a size, so the place is found in a layout effect
      // and written straight to the style, before the paint and without another render.
      const { offsetWidth: width, offsetHeight: height } = card.current!;
      const viewport = { width: innerWidth, height: innerHeight };
      const place = placeTourCard(box, { width, height }, placement, viewport);
      Object.assign(card.current!.style, { left: `${place.left}px`, top: `${place.top}px` });
      // Without a target this is an empty rectangle in the centre of the window. Its width and
      // height are 0, but its huge shadow still dims everything.
      const { left, top, right, bottom } = box ? lightAround(box) : new DOMRect(innerWidth / 2, innerHeight / 2);
      Object.assign(light.current!.style, {
        left: `${left}px`,
        top: `${top}px`,
        width: `${right - left}px`,
        height: `${bottom - top}px`,
      });
    }
    arrange();
    // The window's parts find their new places first.
    const follow = () => void requestAnimationFrame(() => card.current && arrange());
    // A frame requested just before unmount may still come; follow then finds no card and does
    // nothing.
    window.addEventListener("resize", follow);
    return () => window.removeEventListener("resize", follow);
  }, [target, placement]);

  // Ends before the next step's button takes the focus.
  useLayoutEffect(() => {
    // The settings from which it was asked for give the focus back when they have faded.
    const keepFocus = ({ target }: FocusEvent) => {
      // Focus that lands outside the card is brought back to a button inside it.
      if (!card.current!.contains(target as Node))
        card.current!.querySelector<HTMLElement>("button:last-of-type")?.focus();
    };
    document.addEventListener("focusin", keepFocus);
    return () => document.removeEventListener("focusin", keepFocus);
  }, []);

  return (
    <div
      className="fixed inset-0 z-60"
      // The keys that lead through the tour are heard where the focus is.
      onMouseDown={(event) => !card.current!.contains(event.target as Node) && event.preventDefault()}
      onKeyDown={(event) => {
        // Tab is dealt with here and does not reach the handler from Tour; all other keys go
        // there.
        if (event.key === "Tab") trapFocus(event, card.current!);
        else onKeyDown(event);
      }}
    >
      <div ref={light} className="absolute rounded-md shadow-[0_0_0_200vmax_var(--scrim)] outline-2 outline-ring" />
      <div
        ref={card}
        role="dialog"
        aria-modal
        aria-label={label}
        aria-describedby={TOUR_TEXT_ID}
        className="absolute w-80 max-w-[calc(100%-32px)] rounded-lg bg-popover p-4 text-control shadow-floating"
      >
        {children}
      </div>
    </div>
  );
}

/** Tab goes round inside the card. */
function trapFocus(event: KeyboardEvent, container: HTMLElement): void {
  // Collected anew at every Tab, since the buttons differ between steps: the one for going back
  // appears from the second step on. Elements that are not displayed or not in the tab order are
  // left out.
  const stops = [
    ...container.querySelectorAll<HTMLElement>("button:enabled, a[href], input:enabled, [tabindex]"),
  ].filter((element) => element.tabIndex >= 0 && element.checkVisibility());
  const focused = document.activeElement;
  const [first, last] = [stops[0], stops.at(-1)];
  const isInside = container.contains(focused);
  const edge = event.shiftKey ? first : last;
  // Between the edges the browser moves the focus itself. With three buttons, Tab on the third
  // goes to the first and Shift+Tab on the first to the third. Focus from outside enters at the
  // same ends.
  if (isInside && focused !== edge) return;
  event.preventDefault();
  (event.shiftKey ? last : first)?.focus();
}
