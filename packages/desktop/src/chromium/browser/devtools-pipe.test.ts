/*
 * Checks how bytes become messages and how answers find their questions, without a browser. The
 * splitter gets the same bytes in chunks of different sizes and must give the same messages each
 * time. The pipe runs between two streams in memory, on which the test plays the browser. There
 * the order of the sends matters, since ids count up from 1 and the answers name them.
 */
import { PassThrough } from "node:stream";
import { expect, test } from "vitest";
import { createDevToolsPipe, createMessageSplitter } from "./devtools-pipe";

test("splits messages wherever the chunks end, also within a character", () => {
  // Each of these characters takes three bytes, so small chunks cut through them. Two zero bytes
  // in a row enclose an empty message, and `rest` never comes out because no zero byte follows it.
  const bytes = Buffer.from("一\0\0二三\0rest");
  for (let size = 1; size <= bytes.length; size++) {
    const split = createMessageSplitter();
    const messages: string[] = [];
    for (let start = 0; start < bytes.length; start += size)
      messages.push(...split(bytes.subarray(start, start + size)));
    expect(messages).toEqual(["一", "", "二三"]);
  }
});

test("a message that is too long is dropped, and who has asked for it hears that", () => {
  // Of both long messages the first 100 bytes remain. One still shows its id 7 and becomes an
  // error answer; the event has none and vanishes. Id 8 shows that the length is counted afresh
  // after each message.
  const split = createMessageSplitter(100);
  const long = "x".repeat(200);
  const given = [`{"id":7,"result":"${long}"}`, `{"method":"Page.opened","params":"${long}"}`, `{"id":8}`].join("\0");
  const bytes = Buffer.from(`${given}\0`);
  for (const size of [1, 90, bytes.length]) {
    const messages: string[] = [];
    for (let start = 0; start < bytes.length; start += size)
      messages.push(...split(bytes.subarray(start, start + size)));
    expect(messages.map((text) => JSON.parse(text))).toEqual([{ id: 7, error: expect.anything() }, { id: 8 }]);
  }
});

test("answers find their question, events their listeners, and the end ends everything", async () => {
  const [toBrowser, fromBrowser] = [new PassThrough(), new PassThrough()];
  const pipe = createDevToolsPipe(toBrowser, fromBrowser);
  const answer = (message: object) => fromBrowser.write(JSON.stringify(message) + "\0");
  const events: unknown[] = [];
  pipe.onEvent((event) => events.push(event));

  const version = pipe.send("Browser.getVersion");
  const reload = pipe.session("page").send("Page.reload");
  const unanswered = pipe.send("Target.getTargets");
  expect(String(toBrowser.read())).toContain('{"id":2,"method":"Page.reload","sessionId":"page"}\0');

  // Id 2 is answered before id 1, so answers are matched by id and not by order.
  answer({ id: 2, error: { message: "no page" } });
  answer({ method: "Page.loadEventFired", params: { timestamp: 1 }, sessionId: "page" });
  answer({ id: 1, result: { product: "Browser/1" } });
  await expect(reload).rejects.toThrow("Page.reload: no page");
  await expect(version).resolves.toEqual({ product: "Browser/1" });
  expect(events).toEqual([{ name: "Page.loadEventFired", payload: { timestamp: 1 }, sessionId: "page" }]);

  const asked = pipe.session("page").send("Page.getFrameTree");
  // Id 4 gets no answer of its own; the detached session rejects it. Id 3 belongs to no session
  // and waits until the stream closes.
  answer({ method: "Target.detachedFromTarget", params: { sessionId: "page" } });
  await expect(asked).rejects.toThrow("Page.getFrameTree: the page is gone");

  fromBrowser.destroy();
  await expect(unanswered).rejects.toThrow("the browser is gone");
  await expect(pipe.send("Browser.getVersion")).rejects.toThrow("the browser is gone");
});
