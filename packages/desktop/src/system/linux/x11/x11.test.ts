/*
 * Starts a virtual X server for the whole run and points DISPLAY at it before anything connects.
 * The tests then press keys through the XTEST extension and pass selections between separate
 * connections, which stand in for separate programs. Where the server cannot be started, each test
 * skips itself. The tests share that one screen, so focus and clipboard ownership outlast the
 * connection calls that set them.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { TestExtension } from "x11";
import { connectToScreen, screenServer } from "./connection";
import { pasteText } from "./paste";
import { openSelections } from "./selections";
import { codeOf, grabShortcut, symbolOf } from "./shortcuts";

let endScreen = () => {};
let hasScreen = false;

/** A screen on which nobody else does anything. */
beforeAll(async () => {
  const screen = spawn("Xvfb", ["-displayfd", "1", "-nolisten", "tcp"], { stdio: ["ignore", "pipe", "ignore"] });
  // With `-displayfd 1` the server picks a free display and writes its number to stdout once it is
  // ready, so "7\n" becomes ":7". A missing program raises "error" instead, and the race yields
  // undefined.
  const started = await Promise.race([once(screen.stdout, "data"), once(screen, "error").then(() => undefined)]);
  if (!started) return;
  hasScreen = true;
  endScreen = () => void screen.kill();
  vi.stubEnv("DISPLAY", `:${String(started[0]).trim()}`);
});
afterAll(async () => {
  if (hasScreen) (await screenServer()).client.terminate();
  vi.unstubAllEnvs();
  endScreen();
});

test("a key that is held calls once", async ({ skip }) => {
  if (!hasScreen) return skip("There is no program for a screen of our own.");
  const called = vi.fn();
  const release = await grabShortcut("F5", called);
  const server = await screenServer();
  const input = await server.ask<TestExtension>((answer) => server.client.require("xtest", answer));
  const code = (await codeOf(server, symbolOf("F5")!))!;
  const press = (type: number) => input.FakeInput(type, code, 0, 0, 0, 0);
  press(input.KeyPress);
  // Long enough for the server's key repeat to set in; each repeat is a release and a press with
  // equal times, which `grabShortcut` must ignore.
  await new Promise((resolve) => setTimeout(resolve, 900));
  press(input.KeyRelease);
  await server.client.sync();
  expect(called).toHaveBeenCalledTimes(1);
  // In the same moment it would still be held.
  await new Promise((resolve) => setTimeout(resolve, 20));
  press(input.KeyPress);
  press(input.KeyRelease);
  await expect.poll(() => called.mock.calls.length).toBe(2);
  release!();
});

test("what was copied before is handed out whole, however long it is", async ({ skip }) => {
  if (!hasScreen) return skip("There is no program for a screen of our own.");
  const server = await connectToScreen();
  const selections = await openSelections(server);
  const png = await server.atom("image/png");
  // At 128 KiB a piece this takes eight pieces. Since 131072 % 251 is 50, each piece starts at
  // another value, so a lost or swapped piece shows.
  const picture = Buffer.from(Array.from({ length: 1_000_003 }, (_, place) => place % 251));
  await selections.offer(selections.clipboard, new Map([[png, { type: png, format: 8, data: picture }]]));
  const reader = await connectToScreen();
  const others = await openSelections(reader);
  expect((await others.read(others.clipboard)).get(png)?.data.equals(picture)).toBe(true);
  server.client.terminate();
  reader.client.terminate();
});

test("only the program with the focus counts as the one that has taken the text, and what was copied comes back", async ({
  skip,
}) => {
  if (!hasScreen) return skip("There is no program for a screen of our own.");
  const [copier, editor] = [await connectToScreen(), await connectToScreen()];
  const [copied, pasted] = [await openSelections(copier), await openSelections(editor)];
  const utf8 = await copier.atom("UTF8_STRING");
  await copied.offer(copied.clipboard, copied.textAs("https://example.com"));
  const read = async (selections: typeof copied) =>
    String((await selections.read(selections.clipboard)).get(utf8)?.data);

  const window = editor.client.AllocID();
  const [takesInput, keyPresses] = [1, 1];
  editor.client.CreateWindow(window, editor.root, 0, 0, 9, 9, 0, 0, takesInput, 0, { eventMask: keyPresses });
  // X refuses focus to a window that is not viewable, so mapping comes first.
  editor.client.MapWindow(window);
  editor.client.SetInputFocus(window, 0);
  await editor.client.sync();
  const taken: Promise<string>[] = [];
  const insert = await codeOf(editor, symbolOf("Insert")!);
  editor.client.on("event", (event) => {
    // Shift arrives as a KeyPress too, before Insert.
    if (event.name !== "KeyPress" || event.keycode !== insert) return;
    // Whoever keeps a list of what was copied is faster than a busy editor.
    taken.push(read(copied), new Promise((resolve) => setTimeout(() => resolve(read(pasted)), 500)));
  });
  // If the copier's early read counted as the taking, the old text would return about 250 ms
  // later, before the editor reads at 500 ms. The wait of 1500 ms in `pasteText` leaves room for
  // that read.
  await pasteText("你好");
  expect(await Promise.all(taken)).toEqual(["你好", "你好"]);
  expect(await read(pasted)).toBe("https://example.com");
  // Focus 1 is PointerRoot, so no closed window is left holding the focus.
  editor.client.SetInputFocus(1, 0);
  for (const { client } of [copier, editor]) client.terminate();
});
