import { createRoot } from "react-dom/client";
import { AppTree } from "./shell/entry/app-tree";
import { announcePageFailure } from "./shell/entry/boot-sheet";
import "./ui/styles.css";

createRoot(document.getElementById("root")!, {
  onUncaughtError(error, { componentStack }) {
    console.error("[页面] 界面出错:", error, componentStack);
    announcePageFailure();
  },
}).render(<AppTree />);
