import { setTimeout as delay } from "node:timers/promises";
import type { TestExtension } from "x11";
import { connectToScreen, type ScreenServer } from "./connection";
import { openSelections, type Selections } from "./selections";
import { codeOf, symbolOf } from "./shortcuts";
import { textProperty } from "./windows";

/** Programs that keep a list of what was copied look at it first. */
const settledMs = 80;
const takenMs = 1_500;
/** A program may ask once more, for another form. */
const graceMs = 250;
const releaseMs = 2_000;
const [shiftLeft, insert] = [0xffe1, symbolOf("Insert")!];
const terminals = /term|tty|konsole|console|tilix|guake|yakuake|ptyxis|foot|^st\b|xshell/i;

/**
 * Shift with Insert is what text fields, browsers and terminals all understand. Some of them paste what is copied, and
 * others what is marked, so both hold the text for a moment; then they hold again what they held before. Without a program
 * that takes it, the text stays there to be pasted.
 */
export async function pasteText(text: string): Promise<void> {
  const server = await connectToScreen();
  const { client, ask } = server;
  let isOffering = false;
  try {
    const selections = await openSelections(server);
    const test = await ask<TestExtension>((answer) => client.require("xtest", answer));
    const [shift, key] = await Promise.all([codeOf(server, shiftLeft), codeOf(server, insert)]);
    if (shift === undefined || key === undefined) throw new Error("这个键盘没有粘贴键");

    const { focus } = await ask<{ focus: number }>((answer) => client.GetInputFocus(answer));
    const places = [selections.clipboard];
    if (!(await replacesMarkedText(server, selections, focus))) places.push(selections.primary);
    const [before] = await Promise.all([Promise.all(places.map(selections.read)), untilReleased(server)]);

    isOffering = true;
    // The text stays ours to hand out until somebody copies something else.
    void selections.isOver.then(() => client.terminate());
    for (const place of places) await selections.offer(place, selections.textAs(text));
    await delay(settledMs);
    // Other programs look at what was copied too, whenever they like.
    const taken = new Promise<boolean>((resolve) =>
      selections.onTaken((window) => (isNobody(focus) || server.isSameProgram(window, focus)) && resolve(true)),
    );
    for (const [type, code] of [
      [test.KeyPress, shift],
      [test.KeyPress, key],
      [test.KeyRelease, key],
      [test.KeyRelease, shift],
    ] as const) {
      test.FakeInput(type, code, 0, 0, 0, 0);
    }
    await client.sync();
    if (!(await Promise.race([taken, delay(takenMs, false)]))) throw new Error("光标处的程序没有接收文字");
    await delay(graceMs);
    for (const [index, place] of places.entries()) await selections.giveBack(place, before[index]!);
  } catch (error) {
    if (!isOffering) client.terminate();
    throw error;
  }
}

/** With these the keys go to whatever lies under the pointer. */
const isNobody = (focus: number) => focus <= 1;

/**
 * The person has marked words to speak others in their place. Text fields let go of them when somebody else marks
 * something. Terminals replace nothing, and paste what is marked.
 */
async function replacesMarkedText(server: ScreenServer, selections: Selections, focus: number): Promise<boolean> {
  const owner = await selections.ownerOf(selections.primary);
  if (!owner || isNobody(focus) || !server.isSameProgram(owner, focus)) return false;
  for (let window = focus; window && window !== server.root;) {
    const name = await textProperty(server, window, "WM_CLASS");
    if (name) return !terminals.test(name);
    const tree = await server.ask<{ parent: number }>((answer) => server.client.QueryTree(window, answer));
    window = tree.parent;
  }
  return false;
}

/** The keys with which the person has called us would change the meaning of ours. */
async function untilReleased({ client, ask }: ScreenServer): Promise<void> {
  const end = performance.now() + releaseMs;
  while (performance.now() < end) {
    const keys = await ask<Buffer>((answer) => client.QueryKeymap(answer));
    if (keys.every((eight) => eight === 0)) return;
    await delay(20);
  }
}
