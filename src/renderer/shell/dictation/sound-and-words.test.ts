/*
 * Checks the pure parts of dictation with worked numbers: converting and cutting sound, joining
 * session texts, and fitting the window's height.
 */
import { expect, test } from "vitest";
import { createChunks, toPcm } from "./pcm";
import { emptyTranscript, heardSoFar, withHeard } from "./transcript";
import { fitHeight } from "./window-height";

test("sound is brought to 16,000 samples a second, and cut into equal pieces", () => {
  // Three samples at 48,000 make one at 16,000, so the tenth is left out. The last group's mean is
  // (0.5 + 0.5 + 2) / 3 = 1; the clamp applies to the mean, not to the 2.
  const samples = new Int16Array(toPcm(new Float32Array([1, 1, 1, -1, -1, -1, 0.5, 0.5, 2, 0]), 48_000).buffer);
  expect([...samples]).toEqual([32_767, -32_768, 32_767]);
  const sizes: number[] = [];
  const chunks = createChunks((chunk) => sizes.push(chunk.length));
  for (let count = 0; count < 3; count++) chunks.add(new Uint8Array(5_000));
  chunks.finish();
  expect(sizes).toEqual([6_400, 6_400, 2_200]);
});

test("a session's text replaces its earlier one, and the next session's follows it", () => {
  const heard = [
    ["a", "今"],
    ["a", " 今天 use "],
    ["b", "git"],
    ["b", ""],
    ["c", "很好"],
  ] as const;
  expect(heardSoFar(heard.reduce((before, [id, text]) => withHeard(before, id, text), emptyTranscript))).toBe(
    "今天 use git很好",
  );
});

test.each([
  [
    { text: 20, screen: 1080 },
    { window: 149, textLimit: undefined },
  ],
  [
    { text: 900, screen: 1080 },
    { window: 367, textLimit: 260 },
  ],
  [
    { text: 900, screen: 200 },
    { window: 220, textLimit: 113 },
  ],
])("the window is as high as its text, up to a limit: %j", (given, height) => {
  // The fixed parts take 24 + 36 + 40 + 1 = 101. Short text gives 101 + 6 + 34 + 8 = 149; the low
  // screen falls back to 220, leaving 220 - 101 - 6 = 113 for text.
  expect(fitHeight({ padding: 24, header: 36, hintBar: 40, ...given })).toEqual(height);
});
