/*
 * Checks the splitting of a summary request against a fake model that refuses long texts and notes
 * which lines it was given, and that a plain question yields no summariser.
 */
import { expect, test } from "vitest";
import { summaryInParts } from "./summary-parts";

type Asked = Parameters<typeof summaryInParts>[0];

const contextOf = (text: string) =>
  ({ messages: [{ role: "user", content: [{ type: "text", text }] }] }) as unknown as Asked;

test("a conversation that is too long for one summary is summarised part by part", async () => {
  const lines = Array.from({ length: 1000 }, (_, line) => `[User]: 第 ${line} 句`);
  const heard: string[] = [];
  const summarize = summaryInParts(
    contextOf(`<conversation>\n${lines.join("\n")}\n</conversation>\n\n请总结`),
    100_000,
  )!;
  // The window allows 400,000 characters, so the first ask carries all of the nearly 16,000; only
  // refusals bring the parts down.
  const reply = await summarize((context) => {
    const text = String(context.messages[0]!.content);
    // The wording must match exactly what `isTooLong` compares with: any other error would end the
    // loop and be returned as the reply.
    if (text.length > 5_000)
      return Promise.resolve({ stopReason: "error", errorMessage: "prompt is too long" } as never);
    expect(text).toMatch(/请总结$/);
    // Each part is told what the summary before it has said.
    if (heard.length > 0) expect(text).toContain(`总结${heard.length}`);
    heard.push(...text.split("\n").filter((line) => line.startsWith("[User]")));
    return Promise.resolve({ stopReason: "stop", content: [{ type: "text", text: `总结${heard.length}` }] } as never);
  });
  // Equal only if no line was lost, repeated, or cut in two between parts.
  expect(heard).toEqual(lines);
  expect(reply.content).toEqual([{ type: "text", text: "总结1000" }]);
});

test("any other question is none of its business", () =>
  expect(summaryInParts(contextOf("你好"), 1000)).toBeUndefined());
