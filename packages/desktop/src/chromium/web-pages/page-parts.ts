/*
 * Keeps the sessions of a page with its frames and workers, and puts all of them through the same
 * preparation. A step handed to prepare runs on the parts already there and is remembered for
 * those that receive admits later, which stay halted until their steps are done.
 */
import type { WebPagePart } from "../../runtime/web-pages";
import type { DevToolsEvent } from "../../devtools";
import type { DevToolsPipe } from "../browser/devtools-pipe";

type Prepare = (part: WebPagePart) => Promise<unknown>;

export interface PageParts {
  has(sessionId: string | undefined): boolean;
  prepare(step: Prepare): Promise<void>;
  all(): WebPagePart[];
  /** Follows the frames and workers that come and go. */
  receive(event: DevToolsEvent): void;
}

/** What of a page has a session of its own. The browser holds each new part until it is let go. */
export function createPageParts(pipe: DevToolsPipe, sessionId: string): PageParts {
  const parts = new Map<string, WebPagePart>();
  const steps: Prepare[] = [];

  function add(kind: WebPagePart["kind"], sessionId: string): WebPagePart {
    const part = { kind, sessionId, devtools: pipe.session(sessionId) };
    parts.set(sessionId, part);
    // Set on each part in turn, so that a worker started inside a frame is reported and held as
    // well.
    part.devtools.tell("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true });
    return part;
  }

  async function admit(part: WebPagePart): Promise<void> {
    try {
      await Promise.all(steps.map((step) => step(part)));
      // Reached only when every step has succeeded; otherwise the part stays halted. A part that
      // has left meanwhile fails too, and is not worth a message.
      part.devtools.tell("Runtime.runIfWaitingForDebugger");
    } catch (error) {
      if (parts.has(part.sessionId)) console.error("[网页] 页面的一部分没有准备好，不会运行:", error);
    }
  }

  const page = add("page", sessionId);
  return {
    has: (sessionId) => parts.has(sessionId ?? ""),
    all: () => [...parts.values()],
    async prepare(step) {
      steps.push(step);
      const inner = [...parts.values()].filter((part) => part !== page);
      for (const part of inner) step(part).catch(() => {}); // it may go meanwhile
      // Only a failure on the page itself reaches the caller.
      await step(page);
    },
    receive({ name, payload, sessionId }) {
      // The pipe carries events of other pages too; those come from sessions unknown here.
      if (!parts.has(sessionId ?? "")) return;
      if (name === "Target.attachedToTarget") {
        void admit(add(payload.targetInfo.type === "iframe" ? "frame" : "worker", payload.sessionId));
      }
      if (name === "Target.detachedFromTarget") parts.delete(payload.sessionId);
    },
  };
}
