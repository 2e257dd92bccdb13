import { useStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace } from "../../lib/hands";
import { useAction } from "../../lib/use-action";
import { isPlanningWindow } from "../window/window-kind";
import { openSession } from "./open-session";

/** From the planning centre to an agent's session. The window of its own has no tabs, so the main one comes forward. */
export function useVisitSession(): (sessionId: string, title: string) => void {
  const store = useStore();
  return useAction("会话没能打开", async (sessionId: string, title: string) => {
    const place = notePlace();
    if (isPlanningWindow()) await desktopAPI.openSessionInMainWindow(sessionId, title);
    else await openSession(store, { type: "agent", sessionId, title }, place);
  }).run;
}
