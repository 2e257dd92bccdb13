import type { DevToolsEvent, DevToolsSession } from "../../../devtools";
import type { WebPagePart } from "../../../runtime/web-pages";
import { caretScript } from "./caret";
import { choicesScript } from "./choices";
import { documentScript } from "./document";
import { pointingScript } from "./pointing";

/**
 * What the page tells of itself, by scripts in a world of their own in each of its frames. It still is the word of a
 * foreign page: whoever listens reads it as such.
 */
const world = "riziro-view";
const binding = "tellView";

const scripts = [pointingScript, caretScript, choicesScript, documentScript];

const source = `{
  const tell = (kind, value, left = 20) => {
    if (globalThis.${binding}) ${binding}(JSON.stringify({ ...value, kind }));
    else if (left) setTimeout(tell, 50, kind, value, left - 1);
  };
  const areaOf = ({ x, y, width, height }) => ({ x, y, width, height });
  // The host knows where it has pressed, and so where in the page this frame lies.
  if (window !== top) {
    addEventListener("mousedown", (event) => tell("pressed", { x: event.clientX, y: event.clientY }), true);
  }
  ${scripts.map((script) => `{ ${script} }`).join("\n")}
}`;

export interface PageWords {
  readonly kind: string;
  /** Where it was said: there it is answered. */
  readonly sessionId: string;
  readonly contextId: number;
  readonly said: Readonly<Record<string, unknown>>;
}

export async function followPageWords({ kind, devtools }: WebPagePart): Promise<void> {
  if (kind === "worker") return;
  await Promise.all([
    devtools.send("Page.enable"),
    listen(devtools),
    devtools.send("Page.addScriptToEvaluateOnNewDocument", { source, worldName: world, runImmediately: true }),
  ]);
}

const listen = (devtools: DevToolsSession) =>
  devtools.send("Runtime.addBinding", { name: binding, executionContextName: world });

export function readPageWords(
  { name, payload, sessionId = "" }: DevToolsEvent,
  sessionOf: (sessionId: string) => DevToolsSession,
): PageWords | undefined {
  // A document in another process knows nothing of the binding, unless pages may notice that somebody inspects them. The
  // first one of a page that a link opens can be there before its coming is told.
  if (name === "Page.frameNavigated" || name === "Page.domContentEventFired")
    listen(sessionOf(sessionId)).catch(() => {});
  if (name !== "Runtime.bindingCalled" || payload.name !== binding) return undefined;
  const said = JSON.parse(payload.payload) as PageWords["said"];
  return { kind: String(said["kind"]), sessionId, contextId: payload.executionContextId, said };
}

/** Calls a function of our scripts in the frame that has spoken. */
export function answerWords(
  { sessionId, contextId }: PageWords,
  sessionOf: (sessionId: string) => DevToolsSession,
  name: string,
  value: unknown,
): void {
  const expression = `${name}(${JSON.stringify(value)})`;
  sessionOf(sessionId).tell("Runtime.evaluate", { expression, contextId });
}
