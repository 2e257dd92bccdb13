import type { DevToolsSession } from "../../devtools";
import type { DevToolsPipe } from "./devtools-pipe";

export interface HiddenPage {
  readonly session: DevToolsSession;
  close(): void;
}

/** Opens one of the browser's own pages out of sight, for what neither the protocol nor an extension offers. */
export async function openHiddenPage(pipe: DevToolsPipe, url: string): Promise<HiddenPage> {
  const { targetId } = await pipe.send("Target.createTarget", { url, hidden: true, background: true });
  const session = pipe.session((await pipe.send("Target.attachToTarget", { targetId, flatten: true })).sessionId);
  session.tell("Runtime.runIfWaitingForDebugger");
  return { session, close: () => pipe.tell("Target.closeTarget", { targetId }) };
}
