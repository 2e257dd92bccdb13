import type { Release } from "../../runtime";
import type { DevToolsEvent } from "../../devtools";
import { framedKeysScript, pressedAgain } from "./browser-keys";
import { letGoOfLogged } from "./console-line";
import { attachToFrames, tellOfCrash } from "../browser/frame-processes";
import type { PageTarget } from "../browser/page-arrivals";

const linkWorld = "riziro-frame";
const linkBinding = "tellLink";
const keyBinding = "tellKey";

/**
 * Runs out of the content's sight, so that only a person's own click counts. A link to another window of the same
 * origin is followed in the frame: there are no other windows.
 */
const linkScript = `addEventListener("click", (event) => {
  const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement && target.href);
  if (!event.isTrusted || event.defaultPrevented || !link) return;
  const isInside = link.origin === location.origin;
  if (isInside && (!link.target || link.target === "_self")) return;
  event.preventDefault();
  if (isInside) location.assign(link.href);
  else ${linkBinding}(link.href);
})`;

/** Whether a frame's page can have others beside it. What we or a page of ours write into a frame stands alone. */
const mayHaveNeighbours = (address: string) =>
  address !== "about:srcdoc" && !URL.parse(address)?.hostname.endsWith(".riziro-visualization.localhost");

interface FramedContentEvents {
  onFrameEvent(event: DevToolsEvent): void;
  /** The user has clicked a link that leads out of a page of its own origin. */
  onLink(address: string): void;
}

/**
 * Keeps generated content in its frame. A link or a script in it would have it replaced by an error page of the browser,
 * since our windows reach nothing outside; only a request that is cancelled leaves the content where it is. The browser
 * runs such a frame in a process of its own, which has a session of its own.
 */
export function keepFramedContent(page: PageTarget, { onFrameEvent, onLink }: FramedContentEvents): Release {
  const { pipe } = page.browser;
  /** By session. */
  const frames = new Map<string, { frameId: string; hasNeighbours: boolean }>();

  attachToFrames(pipe.session(page.sessionId));
  return pipe.onEvent((event) => {
    const { name, payload, sessionId } = event;
    const framed = frames.get(sessionId ?? "");
    if (name === "Target.attachedToTarget" && sessionId === page.sessionId) {
      const hasNeighbours = mayHaveNeighbours(payload.targetInfo.url);
      frames.set(payload.sessionId, { frameId: payload.targetInfo.targetId, hasNeighbours });
      const frame = pipe.session(payload.sessionId);
      frame.tell("Fetch.enable", { patterns: [{ resourceType: "Document" }] });
      frame.tell("Page.enable");
      if (!hasNeighbours) return;
      frame.tell("Runtime.enable");
      for (const name of [linkBinding, keyBinding]) {
        frame.tell("Runtime.addBinding", { name, executionContextName: linkWorld });
      }
      for (const source of [linkScript, framedKeysScript(keyBinding, page.browser.hasDeveloperTools)]) {
        frame.tell("Page.addScriptToEvaluateOnNewDocument", { source, worldName: linkWorld, runImmediately: true });
      }
    } else if (name === "Target.detachedFromTarget") {
      frames.delete(payload.sessionId);
    } else if (framed) {
      onFrameEvent(event);
      letGoOfLogged(event, pipe.session(sessionId!));
      if (name === "Inspector.targetCrashed") tellOfCrash(pipe.session(page.sessionId), framed.frameId);
      if (name === "Runtime.bindingCalled" && payload.name === linkBinding) onLink(payload.payload);
      if (name === "Runtime.bindingCalled" && payload.name === keyBinding) {
        pipe.session(page.sessionId).tell("Runtime.evaluate", { expression: pressedAgain(payload.payload) });
      }
      if (name !== "Fetch.requestPaused") return;
      const { requestId, request } = payload;
      // What a page has made itself ("blob:", "data:") comes from nowhere else.
      const leadsOut = /^https?:/.test(request.url) && !new URL(request.url).hostname.endsWith(".localhost");
      if (framed.hasNeighbours && !leadsOut) pipe.session(sessionId!).tell("Fetch.continueRequest", { requestId });
      else pipe.session(sessionId!).tell("Fetch.failRequest", { requestId, errorReason: "Aborted" });
    }
  });
}
