import type { Release } from "../runtime";
import type { DevToolsEvent } from "./devtools-pipe";
import type { PageTarget } from "./page-arrivals";

/**
 * Keeps generated content in its frame. A link or a script in it would have it replaced by an error page of the browser,
 * since our windows reach nothing outside; only a request that is cancelled leaves the content where it is. The browser
 * runs such a frame in a process of its own, which has a session of its own.
 */
export function keepFramedContent(page: PageTarget, onFrameEvent: (event: DevToolsEvent) => void): Release {
  const { pipe } = page.browser;
  const frames = new Set<string>();

  pipe.session(page.sessionId).tell("Target.setAutoAttach", {
    ...{ autoAttach: true, waitForDebuggerOnStart: false, flatten: true },
    filter: [{ type: "iframe" }, { exclude: true }],
  });
  return pipe.onEvent((event) => {
    const { name, payload, sessionId } = event;
    if (name === "Target.attachedToTarget" && sessionId === page.sessionId) {
      frames.add(payload.sessionId);
      const frame = pipe.session(payload.sessionId);
      if (payload.targetInfo.url === "about:srcdoc") {
        frame.tell("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
      }
      frame.tell("Page.enable");
    } else if (name === "Target.detachedFromTarget") {
      frames.delete(payload.sessionId);
    } else if (sessionId && frames.has(sessionId)) {
      onFrameEvent(event);
      if (name === "Fetch.requestPaused") {
        const { requestId } = payload;
        pipe.session(sessionId).tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
      }
    }
  });
}
