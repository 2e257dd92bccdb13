/*
 * Offers the tutorial and the tour in a card at the lower right. The settings are read on mount,
 * and unless the card was dismissed before, it appears after a short delay. Both offers and both
 * ways of closing it end in dismiss, which hides the card and stores that it is done with. With
 * skip that is stored right away and no timer starts.
 */
import { useAtom, useSetAtom, useStore } from "jotai";
import { BookOpen, ChevronRight, Compass, X } from "lucide-react";
import { useEffect, useState, type ReactNode } from "react";
import { notePlace } from "../../lib/hands";
import { openHere } from "../../state";
import { coachTourOpenAtom } from "../../state/guide";
import { updateAppSettingsAtom } from "../../state/settings/app-settings";
import { desktopAPI } from "../../lib/desktop-api";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";

const DELAY_MS = 1_500;

/** Offers the tutorial once, to who has not just come through the welcome. */
export function TutorialCard({ skip = false }: { skip?: boolean }) {
  const store = useStore();
  const update = useSetAtom(updateAppSettingsAtom);
  // The same atom that CoachTour reads: setting it here opens the tour there.
  const [isTourOpen, startTour] = useAtom(coachTourOpenAtom);
  const [isShown, setIsShown] = useState(false);

  useEffect(() => {
    let timer: number | undefined;
    if (skip) {
      // Whoever skips is marked as having dismissed the card, so a later start without skip does
      // not bring it up either.
      void update({ tutorialBannerDismissed: true });
    } else {
      // If the settings cannot be read, the card stays away: the empty handler leaves isShown
      // false.
      desktopAPI.getSettings().then(
        ({ tutorialBannerDismissed }) => {
          // Compared with true, so a setting that was never written counts as not dismissed.
          if (tutorialBannerDismissed !== true) timer = window.setTimeout(() => setIsShown(true), DELAY_MS);
        },
        () => {},
      );
    }
    // The timer is still undefined if the card was skipped or dismissed before; clearTimeout
    // ignores that.
    return () => clearTimeout(timer);
  }, [skip, update]);

  // Hides the card first and does not wait for the write, so it is gone at once.
  function dismiss() {
    setIsShown(false);
    void update({ tutorialBannerDismissed: true });
  }

  // An open tour only hides the card. isShown keeps its value, so a tour started elsewhere gives
  // the card back when it ends.
  if (!isShown || isTourOpen) return null;
  return (
    <aside
      aria-label="教程推荐"
      className="fixed right-6 bottom-6 z-40 flex w-88 max-w-[calc(100%-48px)] animate-rise flex-col gap-2 rounded-lg bg-popover p-4 text-control shadow-floating"
    >
      <header className="flex items-start gap-2">
        <div className="min-w-0 flex-1">
          <h2 className="text-body font-semibold">用 5 分钟，把 Riziro 用起来</h2>
          <p className="text-muted-foreground">教程与界面导览</p>
        </div>
        <IconButton label="关闭教程推荐" icon={<X />} size="small" onClick={dismiss} />
      </header>
      <TutorialCardAction
        icon={<BookOpen />}
        title="5 分钟上手"
        hint="从 Chat 到 Agent 的最短路径"
        onClick={() => {
          openHere(store, { type: "tutorial" }, notePlace());
          dismiss();
        }}
      />
      <TutorialCardAction
        icon={<Compass />}
        title="重播界面导览"
        hint="高亮每一个入口，跟着点一遍"
        onClick={() => {
          // The open tour already hides the card; without dismiss it would return once the tour is
          // over.
          startTour(true);
          dismiss();
        }}
      />
      <footer className="flex items-center gap-2 text-caption text-muted-foreground">
        <span className="min-w-0 flex-1">之后可从「设置 → 帮助 → Riziro 教程」重新打开</span>
        <Button kind="quiet" size="small" onClick={dismiss}>
          稍后
        </Button>
      </footer>
    </aside>
  );
}

interface TutorialCardActionProps {
  icon: ReactNode;
  title: string;
  hint: string;
  onClick(): void;
}

/**
 * Title and hint together form the button's accessible name, while the chevron is hidden from it.
 */
function TutorialCardAction({ icon, title, hint, onClick }: TutorialCardActionProps) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="flex items-center gap-3 rounded-md border border-border px-3 py-2 text-left transition-colors hover:bg-hover active:bg-pressed"
    >
      <span className="flex shrink-0 text-primary *:size-4">{icon}</span>
      <span className="min-w-0 flex-1">
        <span className="block font-medium">{title}</span>
        <span className="block text-caption text-muted-foreground">{hint}</span>
      </span>
      <ChevronRight aria-hidden className="size-4 shrink-0 text-muted-foreground" />
    </button>
  );
}
