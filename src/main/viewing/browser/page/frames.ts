/** The frames of a page. Those of other sites have a session of their own. */
import type { DevToolsSession, WebPage } from "@riziro/desktop";
import type { ElementVisitor, PageVisitor } from "@riziro/shared/page-visitor";
import type { Protocol } from "devtools-protocol";
import { within } from "./limits";
import type { PageCommands } from "./live-page";

export interface PageFrame {
  readonly frameId: string;
  readonly parent: PageFrame | undefined;
  readonly devtools: DevToolsSession;
}

/** Not in the order of the page. The first is the page itself. A part that takes longer than `partMs` is left out. */
export async function framesOf(
  page: WebPage,
  parts: Iterable<DevToolsSession>,
  commandsTo: (part: DevToolsSession) => PageCommands,
  partMs?: number,
): Promise<PageFrame[]> {
  const trees = await Promise.all(
    [page.devtools, ...parts].map(async (devtools) => {
      const answer = commandsTo(devtools).send("Page.getFrameTree");
      const inTime = partMs === undefined ? answer : within(answer, { step: "Page.getFrameTree", ms: partMs });
      // A frame may be gone by now.
      const tree = await (devtools === page.devtools ? answer : inTime.catch(() => undefined));
      return tree ? listed(tree.frameTree, devtools) : [];
    }),
  );
  const frames = new Map<string, PageFrame>();
  for (const { frameId, parentId, devtools } of trees.flat()) {
    frames.set(frameId, { frameId, devtools, parent: frames.get(parentId ?? "") });
  }
  return [...frames.values()];
}

function listed({ frame, childFrames = [] }: Protocol.Page.FrameTree, devtools: DevToolsSession): Listed[] {
  const children = childFrames.flatMap((child) => listed(child, devtools));
  return [{ frameId: frame.id, parentId: frame.parentId, devtools }, ...children];
}

interface Listed {
  frameId: string;
  parentId: string | undefined;
  devtools: DevToolsSession;
}

export type VisitPage = <Name extends keyof PageVisitor>(
  name: Name,
  ...input: Parameters<PageVisitor[Name]>
) => Promise<Awaited<ReturnType<PageVisitor[Name]>>>;

export interface SoughtElement {
  readonly frame: PageFrame;
  /** By which its document knows it. */
  readonly id: number;
  /** When the page has drawn itself anew, whatever looks like it may take its place. */
  readonly isHarmless: boolean;
}

/** Answers undefined when the element is gone. */
export type VisitElement = <Name extends keyof ElementVisitor>(
  name: Name,
  ...input: Parameters<ElementVisitor[Name]>
) => Promise<ReturnType<ElementVisitor[Name]> | undefined>;

/** Takes our script along into the frames that somebody works in. */
export function createVisits(readScript: () => Promise<string>) {
  /** The world of the script in each frame, until its document goes. */
  const worlds = new Map<string, Promise<number>>();

  async function enter({ frameId }: PageFrame, { send }: PageCommands): Promise<number> {
    const { executionContextId } = await send("Page.createIsolatedWorld", { frameId, worldName: "riziro" });
    await send("Runtime.evaluate", { expression: await readScript(), contextId: executionContextId });
    return executionContextId;
  }

  async function inWorld<Result>(
    frame: PageFrame,
    commands: PageCommands,
    work: (world: number) => Promise<Result>,
  ): Promise<Result> {
    for (let isFirst = true; ; isFirst = false) {
      const known = worlds.get(frame.frameId);
      const world = known ?? enter(frame, commands);
      worlds.set(frame.frameId, world);
      const forget = () => worlds.get(frame.frameId) === world && worlds.delete(frame.frameId);
      world.catch(forget);
      try {
        return await work(await world);
      } catch (error) {
        // Another document has taken the place of the one that we had entered.
        const isLost = !(error instanceof PageScriptError) && /context|belong to the document/i.test(String(error));
        if (isLost) forget();
        if (!isFirst || !known || !isLost) throw error;
      }
    }
  }

  const ask = (frame: PageFrame, { send }: PageCommands, expression: string) =>
    inWorld(frame, { send }, async (contextId) =>
      valueOf(await send("Runtime.evaluate", { expression, contextId, ...options })),
    );

  const options = { returnByValue: true, awaitPromise: true, userGesture: true };

  return {
    /** The frame's document is another one now. */
    forget: (frameId: string) => void worlds.delete(frameId),
    page:
      (frame: PageFrame, commands: PageCommands): VisitPage =>
      (name, ...input) =>
        ask(frame, commands, `riziro.page.${name}(...${scriptText(input)})`) as never,
    element:
      ({ frame, id, isHarmless }: SoughtElement, commands: PageCommands): VisitElement =>
      (name, ...input) =>
        ask(frame, commands, `riziro.element(${id}, ${isHarmless})?.${name}(...${scriptText(input)})`) as never,
    /** By this name the browser itself knows an element. */
    objectId: ({ frame, id, isHarmless }: SoughtElement, commands: PageCommands) =>
      inWorld(frame, commands, async (contextId) => {
        const expression = `riziro.elementNumbered(${id}, ${isHarmless})`;
        const { result } = await commands.send("Runtime.evaluate", { expression, contextId, objectGroup: "riziro" });
        return result.objectId;
      }),
  };
}

/** Text that stands for a value in a script. */
export const scriptText = (value: unknown): string =>
  JSON.stringify(value).replaceAll("\u2028", "\\u2028").replaceAll("\u2029", "\\u2029");

/** What a script inside a page has thrown. */
export class PageScriptError extends Error {}

export function valueOf({ result, exceptionDetails }: Protocol.Runtime.EvaluateResponse): unknown {
  if (!exceptionDetails) return result.value;
  const { exception, text } = exceptionDetails;
  // Nobody here knows the lines of a stack.
  const [reason = text] = (exception?.description ?? String(exception?.value ?? text)).split(/\n\s+at /);
  throw new PageScriptError(reason.replace(/^Error: /, "").slice(0, 2000));
}
