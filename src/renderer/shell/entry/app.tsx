/*
 * Decides what an app window shows: a spinner until the settings have answered, then the
 * onboarding or the main layout. The settings are requested once, when the module loads, and their
 * answer moves the phase on. A newcomer goes from welcoming to welcomed and gets a welcome
 * conversation; others start as known. The coach tour is opened on a delay, by one path for
 * newcomers and by another for those who have not seen its current version.
 */
import { useAtom, useStore } from "jotai";
import { lazy, Suspense, useEffect, useLayoutEffect, useRef, useState } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace, whenHandsRest } from "../../lib/hands";
import { openHere, conversationsAtom, type Store } from "../../state";
import { coachTourOpenAtom, onboardingReplayAtom } from "../../state/guide";
import { followAppSettings } from "../../state/settings/app-settings";
import { Spinner } from "../../ui/spinner";
import { CoachTour } from "../guide/coach-tour";
import { COACH_TOUR_VERSION } from "../guide/tour-steps";
import { TutorialCard } from "../guide/tutorial-card";
import { MigrationImportDialog } from "../import-dialog/import-dialog";
import { announcePageReady } from "./boot-sheet";
import { MainLayout } from "./main-layout";

/**
 * Loaded only when the onboarding is drawn. `lazy` needs a default export, so the named one is
 * wrapped.
 */
const OnboardingView = lazy(async () => ({
  default: (await import("../../views/onboarding/onboarding-view")).OnboardingView,
}));

const TOUR_DELAY_MS = 800;
const TOUR_AFTER_WELCOME_MS = 600;

/** A newcomer is welcomed before the window is theirs. */
type Phase = "loading" | "welcoming" | "welcomed" | "known";

/** Asked before anything is drawn: while the host starts, each answer that is waited for takes its time. */
const settingsAtStart = desktopAPI.getSettings();
/**
 * When the answer comes before the first render, App starts in the right phase and never shows the
 * spinner. This handler is attached before the one in App, so the phase is already set when App
 * reads it.
 */
let phaseAtStart: Phase = "loading";
settingsAtStart.then(
  ({ onboardingCompleted }) => (phaseAtStart = onboardingCompleted ? "known" : "welcoming"),
  () => (phaseAtStart = "known"), // told below
);

/** What an app window shows. Once the host has answered, it tells the host and the boot sheet that the page is ready. */
export function App() {
  const store = useStore();
  const [phase, setPhase] = useState(phaseAtStart);
  const [isReplayed, setIsReplayed] = useAtom(onboardingReplayAtom);
  const renders = useRef(0);
  const isLoading = phase === "loading";

  useEffect(() => {
    renders.current++;
    if (renders.current > 1) {
      console.warn(`[FLASH-DEBUG] App re-render #${renders.current}, isLoading/showOnboarding may have changed`);
    }
  });

  useEffect(() => followAppSettings(store), [store]);

  useEffect(() => {
    let giveUp = () => {};
    settingsAtStart.then(
      ({ onboardingCompleted, coachTourVersion = 0 }) => {
        setPhase(phaseAtStart);
        // A newcomer gets the tour after the welcome conversation instead. A missing version
        // counts as 0, older than any positive one.
        if (!onboardingCompleted || coachTourVersion >= COACH_TOUR_VERSION) return;
        giveUp = openTourAfter(store, TOUR_DELAY_MS);
      },
      (error: unknown) => {
        console.error("[App] 初始化失败:", error);
        setPhase(phaseAtStart);
      },
    );
    // Reads `giveUp` at cleanup, because the answer puts the real function there after this effect
    // has returned.
    return () => giveUp();
  }, [store]);

  // The sheet fades while all that has been drawn begins its work.
  useLayoutEffect(() => {
    if (!isLoading) announcePageReady();
  }, [isLoading]);
  useEffect(() => {
    // A failed request for the settings ends the loading too, so the host hears of readiness in
    // that case as well.
    if (!isLoading) desktopAPI.notifyRendererReady();
  }, [isLoading]);

  if (isLoading) {
    return (
      <div className="flex h-full animate-appear-late flex-col items-center justify-center gap-3 text-muted-foreground">
        <Spinner />
        正在初始化...
      </div>
    );
  }
  if (isReplayed || phase === "welcoming") {
    const finish = () => {
      setIsReplayed(false);
      // A replay is closed and nothing more: no phase changes and no second welcome conversation
      // is made.
      if (phase !== "welcoming") return;
      setPhase("welcomed");
      void openWelcomeConversation(store);
    };
    return (
      <>
        <Suspense>
          <OnboardingView persistCompletion={!isReplayed} onComplete={finish} />
        </Suspense>
        <MigrationImportDialog />
      </>
    );
  }
  return (
    <>
      <MainLayout />
      <TutorialCard skip={phase === "welcomed"} />
      <CoachTour />
      <MigrationImportDialog />
    </>
  );
}

/** Whoever has begun to work by then is not interrupted. */
function openTourAfter(store: Store, ms: number): () => void {
  let giveUp = () => {};
  // `ms` counts twice, first for this timer and then for whenHandsRest. Cancelling must cover both
  // stages: clearTimeout before the timer has fired, the replaced `giveUp` after it.
  const timer = window.setTimeout(() => (giveUp = whenHandsRest(ms, () => store.set(coachTourOpenAtom, true))), ms);
  return () => {
    clearTimeout(timer);
    giveUp();
  };
}

async function openWelcomeConversation(store: Store): Promise<void> {
  // Noted before the wait, so that it tells where the person was on finishing, not when the host
  // answers.
  const place = notePlace();
  try {
    const conversation = await desktopAPI.createWelcomeConversation();
    if (!conversation) return;
    // Takes out an entry with the same id first, so the conversation stands once, at the front.
    store.set(conversationsAtom, (all) => [conversation, ...all.filter(({ id }) => id !== conversation.id)]);
    openHere(store, { type: "chat", sessionId: conversation.id, title: conversation.title }, place);
    openTourAfter(store, TOUR_AFTER_WELCOME_MS);
  } catch (error) {
    console.error("[App] 创建欢迎对话失败:", error);
  }
}
