/*
 * Checks which handlers a key press reaches, and whether the press is kept from the page. Each
 * test registers handlers that write their names into `ran`, sends presses to elements of a small
 * document, and compares the names in order. Dispatcher, document and list are made anew before
 * each test, so registrations and own keys do not carry over.
 */
import { usualTerminalKeys } from "@riziro/shared/global-shortcuts";
import { beforeEach, expect, test, vi } from "vitest";
import { followHands } from "../../../lib/hands";
import { createShortcutDispatcher, type ShortcutDispatcher } from "./shortcut-dispatcher";

let dispatcher: ShortcutDispatcher;
let ran: string[];

beforeEach(() => {
  // One element for each case: a plain button, a text field, a text that claims `b` and `k` for
  // itself, and a dialog with a button of its own.
  document.body.innerHTML = `<button></button><input><p data-own-keys="b k"></p><div role="dialog"><button></button></div>`;
  dispatcher = createShortcutDispatcher(false);
  ran = [];
});

/**
 * Ctrl is held unless `more` says otherwise, and the default selector finds the first button,
 * which lies outside the dialog.
 */
function press(key: string, { on = "button", ...more }: KeyboardEventInit & { on?: string } = {}): KeyboardEvent {
  const event = new KeyboardEvent("keydown", { key, ctrlKey: true, bubbles: true, cancelable: true, ...more });
  const target = document.querySelector(on)!;
  // The dispatcher is called straight from the target, with no window listener. `once` keeps a
  // later press on the same element from being dispatched twice, and as `dispatchEvent` is
  // synchronous, the returned event already shows whether it was taken.
  target.addEventListener("keydown", (given) => dispatcher.dispatch(given as KeyboardEvent), { once: true });
  target.dispatchEvent(event);
  return event;
}
const note = (name: string) => () => void ran.push(name);

test("all handlers run in their order, an exclusive one alone, until they are removed", () => {
  dispatcher.on("close-tab", note("first"));
  dispatcher.on("close-tab", note("second"));
  expect(press("w").defaultPrevented).toBe(true);
  // Registered last, it silences the two before it until `remove` is called; they then run again
  // in their old order.
  const remove = dispatcher.on("close-tab", note("only"), { exclusive: true });
  press("w");
  remove();
  press("w");
  expect(ran).toEqual(["first", "second", "only", "first", "second"]);
});

test("a key that is held down does a thing once, and is still taken", () => {
  dispatcher.on("close-tab", note("close"));
  // The repeat runs nothing, yet the default is prevented, so the page does not act on a held key
  // either.
  expect(press("w", { repeat: true }).defaultPrevented).toBe(true);
  expect(ran).toEqual([]);
});

test("a key that nobody serves stays with the page, and so does one that belongs to a text", () => {
  expect(press("k").defaultPrevented).toBe(false);
  dispatcher.on("delete-item", note("delete"));
  expect(press("Delete", { on: "input" }).defaultPrevented).toBe(false);
  dispatcher.on("toggle-sidebar", note("sidebar"));
  // The sidebar has a handler for this key, but the element names `b` among its own keys, so
  // nothing is run or prevented.
  expect(press("b", { on: "[data-own-keys]" }).defaultPrevented).toBe(false);
  expect(press("Delete").defaultPrevented).toBe(true);
  expect(ran).toEqual(["delete"]);
});

test("a key that was pressed before its view was drawn does what it is for, unless somebody has gone on", async () => {
  followHands();
  // The clock stands still at 0 until the test moves it, so the time between press and handler is
  // exact.
  const now = vi.spyOn(performance, "now").mockReturnValue(0);
  // Stands for a view that appears after the press: it registers, leaves one microtask for a
  // waiting press to arrive, and goes again.
  const draw = async (id: "file-find" | "browser-stop") => {
    const release = dispatcher.on(id, note(id));
    await Promise.resolve();
    release();
  };
  // The first view gets the waiting press and the second gets nothing, so one press is answered
  // once.
  press("f");
  await draw("file-find");
  await draw("file-find");
  expect(ran).toEqual(["file-find"]);

  // From here on no press may be answered late: a pointer press comes between, then another key,
  // then it is Escape for `browser-stop`, and last a minute passes. `ran` must still hold the
  // single entry from above.
  press("f");
  document.querySelector("input")!.dispatchEvent(new MouseEvent("pointerdown", { bubbles: true }));
  await draw("file-find");
  press("f");
  press("b");
  await draw("file-find");
  // A page that an agent opens just then is no answer to this.
  press("Escape", { ctrlKey: false });
  await draw("browser-stop");
  press("f");
  now.mockReturnValue(60_000);
  await draw("file-find");
  expect(ran).toEqual(["file-find"]);
});

test("behind a dialog nothing happens, but the dialog can have the key for itself", () => {
  // The same key is sent twice from inside the dialog. The ordinary handler stays silent both
  // times; only the exclusive one runs.
  const inDialog = "[role=dialog] button";
  dispatcher.on("delete-item", note("ask"));
  press("Delete", { on: inDialog });
  dispatcher.on("delete-item", note("cancel"), { exclusive: true });
  press("Delete", { on: inDialog });
  expect(ran).toEqual(["cancel"]);
});

test("nothing happens while somebody records a key; own keys replace the usual ones, or take them away", () => {
  dispatcher.on("close-tab", note("close"));
  dispatcher.on("new-session", note("new"));
  const resume = dispatcher.suspend();
  press("w");
  resume();
  // Ctrl+E takes the place of Ctrl+W, and null leaves `new-session` without keys. Of the three
  // presses that follow only `e` does something, and the suspended `w` is not made up for after
  // `resume`.
  dispatcher.useOwnAccelerators({ "close-tab": "Ctrl+E", "new-session": null });
  press("w");
  press("n");
  press("e");
  expect(ran).toEqual(["close"]);
  expect([dispatcher.keysOf("close-tab"), dispatcher.keysOf("new-session")]).toEqual(["Ctrl+E", undefined]);
});

test("dictation that is set up takes its keys from the terminal, unless somebody has chosen them for that", () => {
  const settings = { voiceDictation: { enabled: true, appId: "a", resourceId: "b", hasAccessToken: true } };
  const set = (own: { "toggle-terminal"?: string }, isReady: boolean) => {
    // Spreading `false` adds nothing, so without readiness the usual keys are worked out as if
    // dictation had no settings.
    const usual = { "toggle-terminal": usualTerminalKeys({ shortcutAccelerators: own, ...(isReady && settings) }) };
    // A resting shortcut gives up its keys: while dictation rests, `shortcutWith` does not report
    // it for Ctrl+`.
    dispatcher.useOwnAccelerators(own, { usual, resting: isReady ? [] : ["voice-dictation"] });
  };
  for (const id of ["toggle-terminal", "voice-dictation"] as const) dispatcher.on(id, note(id));
  set({}, false);
  press("`");
  expect(dispatcher.shortcutWith("Ctrl+`", "toggle-terminal")).toBeUndefined();
  set({}, true);
  // Once dictation is ready the same press goes to it, and the terminal answers to the one with
  // Shift, which arrives as "~".
  press("`");
  press("~", { shiftKey: true });
  expect(ran).toEqual(["toggle-terminal", "voice-dictation", "toggle-terminal"]);
  expect(dispatcher.shortcutWith("Ctrl+`", "toggle-terminal")).toBe("voice-dictation");
  // Chosen by the user, Ctrl+` belongs to the terminal even though dictation is ready.
  set({ "toggle-terminal": "Ctrl+`" }, true);
  expect(dispatcher.shortcutWith("Ctrl+`", "voice-dictation")).toBe("toggle-terminal");
});
