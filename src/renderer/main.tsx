import { createRoot } from "react-dom/client";
import { lazy, Suspense } from "react";
import { AppTree } from "./shell/entry/app-tree";
import { announcePageFailure } from "./shell/entry/boot-sheet";
import "./ui/styles.css";

const isQuickTask = new URLSearchParams(location.search).get("window") === "quick-task";
const QuickTaskApp = lazy(async () => ({
  default: (await import("./shell/quick-task/quick-task-app")).QuickTaskApp,
}));

createRoot(document.getElementById("root")!, {
  onUncaughtError(error, { componentStack }) {
    console.error("[页面] 界面出错:", error, componentStack);
    announcePageFailure();
  },
}).render(
  isQuickTask ? (
    <Suspense>
      <QuickTaskApp />
    </Suspense>
  ) : (
    <AppTree />
  ),
);
