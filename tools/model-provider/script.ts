import { setImmediate as nextTurn, setTimeout as wait } from "node:timers/promises";
import type { ServerResponse } from "node:http";
import { createRandom } from "../testing/random";
import type { Question } from "./question";
import { newId, type ReplyWriter, type Usage } from "./reply-writers";

/** What the provider does when it is asked, whatever the protocol is. */
export interface Script {
  /**
   * The script waits for a question that fits, and lets the others pass: those of another session, or an agent's
   * asides.
   */
  when?(question: Question): boolean;
  /** What the provider reports to have counted; otherwise it goes by the length of question and reply. */
  usage?: Usage;
  /** The provider answers with this instead of a reply. */
  refusal?: { status: number; message: string; headers?: Readonly<Record<string, string>> };
  /** A reply that no step has ended ends as it should. */
  steps?: readonly ScriptStep[];
  /** As fast as the connection takes them when absent. */
  piecesPerSecond?: number;
  /** The texts, and the bytes on their way, are cut at random places; the same seed cuts them at the same ones. */
  seed?: number;
}

export type ScriptStep =
  | { think: string }
  | { say: string }
  /** Several in one reply are calls side by side. Each gets an id that no other has, unless it brings one. */
  | { call: string; with: object; id?: string }
  /** As the first step it counts from the moment when the question has arrived. */
  | { waitMs: number }
  /** Goes on when the test has come so far. */
  | { after: Promise<unknown> }
  /** Stops before the reply is whole: by "length" or "filter", or for a reason in the service's own word. */
  | { end: string }
  /** Reports a failure inside the reply. */
  | { fail: string }
  /** The connection breaks, or is closed in order but too early, or stays open without a word. */
  | "cut"
  | "close"
  | "silence";

export async function playScript(
  script: Script,
  writer: ReplyWriter,
  { response, arrivedAt }: { response: ServerResponse; arrivedAt: number },
): Promise<void> {
  const { steps = [], piecesPerSecond = 0, seed } = script;
  const random = createRandom(seed ?? 1);
  const began = performance.now();
  const closed = new Promise((resolve) => response.once("close", resolve));
  let count = 0;

  async function send(frames: readonly string[]): Promise<void> {
    const bytes = Buffer.from(frames.join(""));
    if (seed === undefined) {
      if (!response.write(bytes))
        await Promise.race([new Promise((resolve) => response.once("drain", resolve)), closed]);
      return;
    }
    const cut = random.below(bytes.length);
    for (const part of [bytes.subarray(0, cut), bytes.subarray(cut)]) {
      if (part.length > 0) response.write(part);
      await nextTurn();
    }
  }

  async function sendPieces(text: string, write: (piece: string) => string[]): Promise<void> {
    const letters = Array.from(text);
    while (letters.length > 0 && !response.destroyed) {
      await send(write(letters.splice(0, 1 + random.below(8)).join("")));
      count++;
      if (piecesPerSecond === 0) continue;
      const early = began + (count * 1000) / piecesPerSecond - performance.now();
      if (early > 1) await wait(early);
    }
  }

  response.writeHead(200, { "content-type": "text/event-stream; charset=utf-8", "cache-control": "no-cache" });
  response.flushHeaders();
  await send(writer.begin());
  for (const [place, step] of steps.entries()) {
    if (response.destroyed) return;
    if (step === "silence") return;
    if (step === "cut") {
      await wait(50); // what was written before must arrive
      return void response.destroy();
    }
    if (step === "close") return void response.end();
    if ("think" in step) await sendPieces(step.think, writer.think);
    else if ("say" in step) await sendPieces(step.say, writer.say);
    else if ("call" in step) await send(writer.call(step.id ?? newId("call"), step.call, JSON.stringify(step.with)));
    else if ("after" in step) await Promise.race([step.after, closed]);
    else if ("waitMs" in step) await wait(Math.max(0, step.waitMs - (place === 0 ? performance.now() - arrivedAt : 0)));
    else {
      await send("fail" in step ? writer.fail(step.fail) : writer.end(step.end));
      return void response.end();
    }
  }
  await send(writer.end("complete"));
  response.end();
}
