/*
 * Checks that output in UTF-16, UTF-8 or GBK becomes the same text, both as one buffer and as a
 * stream cut at arbitrary places.
 */
import { expect, test } from "vitest";
import { createOutputTranslator, decodeCommandOutput } from "./output-text";

/**
 * Knows only these two words; another gives `undefined`, on which Buffer.from throws.
 */
const gbk = (text: string) => ({ 中文: "d6d0cec4", 错误: "b4edcef3" })[text]!;

test.each([Buffer.from("\uFEFF中文", "utf16le"), Buffer.from("中文"), Buffer.from(gbk("中文"), "hex")])(
  "output is read in its encoding (%#)",
  (bytes) => expect(decodeCommandOutput(bytes)).toBe("中文"),
);

test("lines of the code page and of UTF-8 come through one stream, however it is cut", () => {
  const written = Buffer.concat([
    Buffer.from("进度 1\n"),
    Buffer.from(`${gbk("中文")}0a`, "hex"),
    Buffer.from("完成\n"),
    Buffer.from(gbk("错误"), "hex"),
  ]);
  // Tries every size of piece from a single byte to the whole, so that cuts fall within signs and
  // between lines.
  for (let size = 1; size <= written.length; size++) {
    let seen = "";
    const { take, end } = createOutputTranslator((piece) => (seen += piece.toString()));
    for (let start = 0; start < written.length; start += size) take(written.subarray(start, start + size));
    end();
    expect(seen).toBe("进度 1\n中文\n完成\n错误");
  }
  // A prompt has no line end, and `end` is not called here: it must come through during `take`, in
  // one piece.
  const { take } = createOutputTranslator((piece) => expect(String(piece)).toBe("密码: "));
  take(Buffer.from("密码: "));
  // One for each size and one for the prompt; without this count, a prompt held back would go
  // unnoticed.
  expect.assertions(written.length + 1);
});

test("what a program has cut in the middle of a sign is still UTF-8", () => {
  let seen = "";
  const { take, end } = createOutputTranslator((piece) => (seen += piece.toString()));
  // Two of the three bytes of "正", which must become a single replacement sign.
  take(Buffer.concat([Buffer.from("正").subarray(0, 2), Buffer.from("打印完毕\n")]));
  end();
  expect(seen).toBe("\uFFFD打印完毕\n");
});

test("a long line of UTF-8 is never taken for the code page, though its pieces end within signs", () => {
  const written = "番茄".repeat(50_000);
  let seen = "";
  const { take, end } = createOutputTranslator((piece) => (seen += piece.toString()));
  const bytes = Buffer.from(written);
  // Each sign takes three bytes and 65,536 is 3 × 21,845 + 1, so the first piece ends one byte
  // into a sign.
  for (let start = 0; start < bytes.length; start += 65_536) take(bytes.subarray(start, start + 65_536));
  end();
  expect(seen === written).toBe(true);
});
