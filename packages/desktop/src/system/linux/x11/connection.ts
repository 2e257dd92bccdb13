// eslint-disable-next-line @typescript-eslint/triple-slash-reference -- the library has no types that could be imported
/// <reference path="./library.d.ts" />
import type { Client, Display } from "x11";

/** Our own way to the X server, beside the browser's. */
export interface ScreenServer {
  readonly client: Client;
  readonly root: number;
  readonly firstKey: number;
  readonly lastKey: number;
  /** Puts one question to the server, and resolves with its answer. */
  ask<Result>(question: (answer: (error: unknown, result: Result) => true) => void): Promise<Result>;
  atom(name: string): Promise<number>;
  /** Does something, and resolves with whether the server has refused a part of it. */
  isRefused(work: () => void): Promise<boolean>;
  /** Whether two windows belong to one program. */
  isSameProgram(one: number, other: number): boolean;
}

export const hasScreenServer = (): boolean => process.platform === "linux" && Boolean(process.env["DISPLAY"]);

/** Under Wayland there is a screen server too, but only for old programs. */
export const reachesPrograms = (): boolean => hasScreenServer() && !process.env["WAYLAND_DISPLAY"];

let connecting: Promise<ScreenServer> | undefined;

/** One connection for the life of the process; it does not keep it alive. */
export function screenServer(): Promise<ScreenServer> {
  const forget = () => (connecting = undefined);
  return (connecting ??= connectToScreen(forget).catch((error: unknown) => {
    forget();
    throw error;
  }));
}

/** For what needs a connection of its own; its client closes it. */
export async function connectToScreen(onEnd = () => {}): Promise<ScreenServer> {
  const { default: x11 } = await import("x11");
  const display = await new Promise<Display>((resolve, reject) => {
    x11
      .createClient((error, found) => (error ? reject(asError(error)) : resolve(found)))
      .on("error", (error) => reject(asError(error)));
  });
  const { client } = display;
  const root = display.screen[0]!.root;
  let refusals = 0;
  // A window that has gone meanwhile is refused too, and nothing is wrong with that.
  client.on("error", () => refusals++);
  client.on("end", onEnd);
  client.stream.unref?.();

  const ask: ScreenServer["ask"] = (question) =>
    new Promise((resolve, reject) => {
      question((error, result) => {
        if (error) reject(asError(error));
        else resolve(result);
        return true;
      });
    });
  return {
    client,
    root,
    firstKey: display.min_keycode,
    lastKey: display.max_keycode,
    ask,
    atom: (name) => ask<number>((answer) => client.InternAtom(false, name, answer)),
    async isRefused(work) {
      await client.sync();
      const before = refusals;
      work();
      await client.sync();
      return refusals > before;
    },
    isSameProgram: (one, other) => ((one ^ other) & ~display.resource_mask) === 0,
  };
}

const asError = (error: unknown) => (error instanceof Error ? error : new Error(String(error)));
