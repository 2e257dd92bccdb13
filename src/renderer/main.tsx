/*
 * Starts the page of a window and picks by the window's kind what it shows. The agent preview
 * loads a renderer of its own and gets none of the rest. For other kinds the handling of keys,
 * clicks and focus is set up first, and then React draws a special window or the whole application
 * into the same root. Special windows are loaded when they are drawn, so that no other window has
 * to fetch them.
 */
import { createRoot } from "react-dom/client";
import { lazy, Suspense, type ComponentType } from "react";
import { AppTree } from "./shell/entry/app-tree";
import { announcePageFailure, announcePageReady } from "./shell/entry/boot-sheet";
import { SpecialWindow } from "./shell/entry/special-window";
import { followHands } from "./lib/hands";
import { holdKeysWithoutPlace } from "./lib/keys-without-place";
import { focusHome } from "./state/keys";
import { windowKind } from "./state/window/window-kind";
import { keepHeldKeysInPlace } from "./ui/held-key";
import { ignoreStraySecondClicks } from "./ui/second-click";
import { stillBehindDialogs } from "./ui/behind-dialogs";
import { keepFocusInPage } from "./ui/return-focus";
import "./ui/styles.css";

const kind = windowKind();
const root = document.getElementById("root")!;
/** Windows that are there for one thing. All others show the whole application. */
const specialWindows = {
  planning: lazy(async () => ({ default: (await import("./views/planning/planning-window-app")).PlanningWindowApp })),
  "quick-task": lazy(async () => ({ default: (await import("./shell/quick-task/quick-task-app")).QuickTaskApp })),
  "voice-dictation": lazy(async () => ({
    default: (await import("./shell/dictation/voice-dictation-app")).VoiceDictationApp,
  })),
  "detached-preview": lazy(async () => ({
    default: (await import("./shell/detached-preview/detached-preview-app")).DetachedPreviewApp,
  })),
  "plugin-page": lazy(async () => ({
    default: (await import("./shell/plugin-page/plugin-page-app")).PluginPageApp,
  })),
};
/**
 * The cast hides that `kind` may be none of these names. Then this is undefined, and the whole
 * application is drawn.
 */
const SpecialApp = specialWindows[kind as keyof typeof specialWindows] as ComponentType | undefined;

if (kind === "agent-preview") {
  const { mountAgentPreviewRenderer } = await import("./views/agent-preview/mount");
  announcePageReady();
  mountAgentPreviewRenderer(root);
} else {
  followHands();
  holdKeysWithoutPlace();
  ignoreStraySecondClicks();
  keepHeldKeysInPlace();
  keepFocusInPage(focusHome);
  stillBehindDialogs();
  createRoot(root, {
    // React takes the whole tree down after an error that no boundary has caught. The page would
    // just be empty, so it tells of its failure.
    onUncaughtError(error, { componentStack }) {
      console.error("[页面] 界面出错:", error, componentStack);
      announcePageFailure();
    },
  }).render(
    SpecialApp ? (
      <Suspense>
        {kind === "plugin-page" ? (
          <SpecialApp />
        ) : (
          <SpecialWindow>
            <SpecialApp />
          </SpecialWindow>
        )}
      </Suspense>
    ) : (
      <AppTree />
    ),
  );
}
