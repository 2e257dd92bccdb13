import { useStore } from "jotai";
import { Globe } from "lucide-react";
import { useAction } from "../../lib/use-action";
import { showSessionBrowser } from "../../state";
import { IconButton } from "../../ui/icon-button";

/** Leads to the browser that the person shares with the agent. */
export function BrowserButton({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const { run, isBusy } = useAction("没能打开浏览器", () => showSessionBrowser(store, sessionId));
  return <IconButton label="浏览器" tooltipSide="bottom" icon={<Globe />} isBusy={isBusy} onClick={run} />;
}
