import { createRoot } from "react-dom/client";
import { lazy, Suspense } from "react";
import { AppTree } from "./shell/entry/app-tree";
import { announcePageFailure, announcePageReady } from "./shell/entry/boot-sheet";
import "./ui/styles.css";

const windowKind = new URLSearchParams(location.search).get("window");
const root = document.getElementById("root")!;
const QuickTaskApp = lazy(async () => ({
  default: (await import("./shell/quick-task/quick-task-app")).QuickTaskApp,
}));

if (windowKind === "agent-preview") {
  const { mountAgentPreviewRenderer } = await import("./views/agent-preview/mount");
  announcePageReady();
  mountAgentPreviewRenderer(root);
} else {
  createRoot(root, {
    onUncaughtError(error, { componentStack }) {
      console.error("[页面] 界面出错:", error, componentStack);
      announcePageFailure();
    },
  }).render(
    windowKind === "quick-task" ? (
      <Suspense>
        <QuickTaskApp />
      </Suspense>
    ) : (
      <AppTree />
    ),
  );
}
