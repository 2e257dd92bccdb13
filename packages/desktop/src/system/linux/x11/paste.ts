import { setTimeout as delay } from "node:timers/promises";
import type { TestExtension } from "x11";
import { connectToScreen, type ScreenServer } from "./connection";
import { openSelections } from "./selections";
import { codeOf, symbolOf } from "./shortcuts";

/** Programs that keep a list of what was copied look at it first. */
const settledMs = 80;
const takenMs = 1_500;
/** A program may ask once more, for another form. */
const graceMs = 250;
const releaseMs = 2_000;
const [shiftLeft, insert] = [0xffe1, symbolOf("Insert")!];

/**
 * Shift with Insert is what text fields, browsers and terminals all understand. Some of them paste what is copied, and
 * others what is marked, so both hold the text for a moment; then they hold again what they held before.
 */
export async function pasteText(text: string): Promise<void> {
  const server = await connectToScreen();
  const { client } = server;
  let isOffering = false;
  try {
    const selections = await openSelections(server);
    const both = [selections.clipboard, selections.primary];
    const before = [];
    for (const each of both) before.push(await selections.read(each));
    const test = await server.ask<TestExtension>((answer) => client.require("xtest", answer));
    const [shift, key] = await Promise.all([codeOf(server, shiftLeft), codeOf(server, insert)]);
    if (shift === undefined || key === undefined) throw new Error("这个键盘没有粘贴键");

    await untilReleased(server);
    isOffering = true;
    for (const each of both) await selections.offer(each, selections.textAs(text));
    await delay(settledMs);
    const taken = new Promise<boolean>((resolve) => selections.onTaken(() => resolve(true)));
    for (const [type, code] of [
      [test.KeyPress, shift],
      [test.KeyPress, key],
      [test.KeyRelease, key],
      [test.KeyRelease, shift],
    ] as const) {
      test.FakeInput(type, code, 0, 0, 0, 0);
    }
    await client.sync();
    const isTaken = await Promise.race([taken, delay(takenMs, false)]);
    if (isTaken) await delay(graceMs);
    for (const [index, each] of both.entries()) await selections.offer(each, before[index]!);
    // It stays ours to hand out until somebody copies something else.
    void selections.isOver.then(() => client.terminate());
    if (!isTaken) throw new Error("光标处的程序没有接收文字");
  } catch (error) {
    if (!isOffering) client.terminate();
    throw error;
  }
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
