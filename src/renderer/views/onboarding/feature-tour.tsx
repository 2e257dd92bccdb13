/*
 * Leads through the tour pages one at a time, by buttons, by the progress bars or by keys. A
 * single index says which page is shown, and the texts, the demo and the label of the main button
 * all follow from it. Keys are caught at the window before anything else in the page sees them,
 * then sorted by where they came from and what they would do there. Going on from the last page
 * calls onNext; skipping calls onSkip from any page.
 */
import { Check } from "lucide-react";
import { useEffect, useEffectEvent, useId, useRef, useState } from "react";
import { Button } from "../../ui/button";
import { tourPages } from "./tour-pages";

interface FeatureTourProps {
  onNext(): void;
  onSkip(): void;
  /** Of the button on the last page. */
  finishLabel: string;
}

/**
 * Elements that answer Enter or Space themselves, or take them as text.
 */
const controls = "button, a, input, textarea, select";

export function FeatureTour({ onNext, onSkip, finishLabel }: FeatureTourProps) {
  const [index, setIndex] = useState(0);
  const textId = useId();
  // next and back keep the index within the pages, and the progress bars only set places that
  // exist, so there is a page for it.
  const page = tourPages[index]!;
  const isLast = index === tourPages.length - 1;
  // With four pages, next at index 2 moves to 3, and at 3 it leaves the tour through onNext.
  const next = () => (isLast ? onNext() : setIndex(index + 1));
  // On the first page this stays at 0, so the left arrow does nothing there.
  const back = () => setIndex(Math.max(0, index - 1));

  const tour = useRef<HTMLElement>(null);
  // Reads the index and the callbacks of the latest render, although the listener below is added
  // only once.
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    // An event sent to the window or the document has no element as its target. It then counts as
    // coming from the body, which contains the tour.
    const target = event.target instanceof Element ? event.target : document.body;
    // A file that was opened meanwhile asks in a dialog over the tour.
    if (!target.contains(tour.current) && !tour.current?.contains(target)) return;
    // closest also finds a control around the target, such as the button around an icon.
    const isOnControl = target.closest(controls) !== null;
    const move = { ArrowRight: next, ArrowLeft: back, Escape: onSkip }[event.key];
    // On a control, Enter and Space are left to that control: on the back button, Enter goes back
    // and not forward. The arrows and Escape work wherever the focus is within the tour.
    const action = move ?? ((event.key === "Enter" || event.key === " ") && !isOnControl ? next : undefined);
    if (!action) return;
    // Comes before the check for repeats, so that a held arrow key does not scroll the page
    // either.
    event.preventDefault();
    // A key that is held a moment too long would run through to the end.
    if (event.repeat) return;
    // The listener runs in the capture phase at the window, so this keeps the key from handlers
    // further down.
    event.stopPropagation();
    action();
  });
  useEffect(() => {
    // One function for both calls, since removeEventListener needs the very one that was added,
    // with the same capture setting.
    const listen = (event: KeyboardEvent) => onKeyDown(event);
    window.addEventListener("keydown", listen, { capture: true });
    return () => window.removeEventListener("keydown", listen, { capture: true });
  }, []);

  // The page's key makes React build the middle part anew for each page, which starts its
  // animation again and puts its scroll position back to the top. Of the progress bars only the
  // current one can be reached by Tab; the others answer clicks. Narrow windows leave out the
  // demo.
  return (
    <section ref={tour} aria-label="Riziro 功能导览" className="relative flex h-full flex-col px-6 py-5 lg:px-10">
      <header className="flex items-center gap-3 text-control">
        <span className="font-word text-title italic">Riziro</span>
        <span className="text-muted-foreground">产品导览</span>
        <span className="flex-1" />
        <Button kind="quiet" onClick={onSkip}>
          跳过
        </Button>
      </header>
      {/* No tabs: readers would tell of a new one in the middle of its page. */}
      <div role="group" aria-label="导览进度" className="mt-2 flex gap-2">
        {tourPages.map(({ key, kicker }, place) => (
          <button
            key={key}
            type="button"
            aria-current={place === index ? "step" : undefined}
            tabIndex={place === index ? 0 : -1}
            aria-label={`第 ${place + 1} 页：${kicker}`}
            onClick={() => setIndex(place)}
            className="group flex-1 py-2"
          >
            <span
              className={`block h-1 rounded-full transition-colors ${place <= index ? "bg-primary" : "bg-foreground/12 group-hover:bg-foreground/25"}`}
            />
          </button>
        ))}
      </div>

      <div
        key={page.key}
        className="mx-auto flex min-h-0 w-full max-w-280 flex-1 animate-appear items-center gap-10 overflow-y-auto py-6 max-lg:flex-col max-lg:justify-center max-lg:gap-6"
      >
        <div id={textId} className="min-w-0 flex-1 max-lg:w-full max-lg:flex-none">
          <p className="text-control text-muted-foreground">
            {page.kicker} · {index + 1}/{tourPages.length}
          </p>
          <h1 className="mt-2 text-greeting font-semibold">{page.title}</h1>
          <p className="mt-2 text-reading text-muted-foreground">{page.summary}</p>
          <ul className="mt-4 flex flex-col gap-2 text-body">
            {page.bullets.map((bullet) => (
              <li key={bullet} className="flex items-center gap-2">
                <Check aria-hidden className="size-4 shrink-0 text-success" />
                {bullet}
              </li>
            ))}
          </ul>
          <div className="mt-5 rounded-md border border-border bg-card px-4 py-3">
            <p className="text-caption text-muted-foreground">示例</p>
            <p className="mt-0.5 text-body">{page.example}</p>
          </div>
        </div>
        <div className="grid min-w-0 flex-1 place-items-center self-stretch rounded-lg bg-[radial-gradient(hsl(var(--foreground)/0.12)_1px,transparent_1px)] bg-size-[16px_16px] p-6 max-lg:hidden">
          {page.demo}
        </div>
      </div>

      <footer className="flex items-center gap-2 text-control">
        <span className="flex-1 text-muted-foreground">{isLast ? "看完就可以开始了" : "← → 切换，Esc 跳过"}</span>
        {index > 0 && <Button onClick={back}>上一页</Button>}
        {/* Another button for each page: with the focus it tells what the page says. */}
        <Button key={page.key} kind="primary" autoFocus aria-describedby={textId} onClick={next}>
          {isLast ? finishLabel : "继续"}
        </Button>
      </footer>
    </section>
  );
}
