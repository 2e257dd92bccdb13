/*
 * Plays key events into an X display through its XTEST extension, over a connection that lasts for
 * one call. The client comes first, the extension is asked from it, and then all presses, all
 * releases, a sync and the close follow.
 */
import { createRequire } from "node:module";

interface Xtest {
  KeyPress: number;
  KeyRelease: number;
  FakeInput(type: number, key: number, time: number, window: number, x: number, y: number): void;
}
interface XClient {
  require(name: "xtest", answer: (error: unknown, extension: Xtest) => void): void;
  sync(): Promise<void>;
  close(done: () => void): void;
}

/** Where these keys lie on the virtual screen's keyboard. */
const keyCodes = { Ctrl: 37, Shift: 50, Alt: 64, Space: 65, "`": 49 };

/** Presses keys as a hand does: whatever program has the focus, the system sees them first. */
export async function pressKeys(display: string, keys: readonly (keyof typeof keyCodes)[]): Promise<void> {
  const x11 = createRequire(import.meta.url)("x11") as {
    createClient(options: { display: string }, answer: (error: unknown, display: { client: XClient }) => void): void;
  };
  const client = await new Promise<XClient>((resolve, reject) =>
    x11.createClient({ display }, (error, found) => (error ? reject(error as Error) : resolve(found.client))),
  );
  const test = await new Promise<Xtest>((resolve, reject) =>
    client.require("xtest", (error, found) => (error ? reject(error as Error) : resolve(found))),
  );
  for (const key of keys) test.FakeInput(test.KeyPress, keyCodes[key], 0, 0, 0, 0);
  // Ctrl, Shift, Space go down in that order and come up as Space, Shift, Ctrl, so modifiers must
  // be named first to be held when the last key goes down.
  for (const key of keys.toReversed()) test.FakeInput(test.KeyRelease, keyCodes[key], 0, 0, 0, 0);
  await client.sync();
  await new Promise<void>((resolve) => client.close(resolve));
}
