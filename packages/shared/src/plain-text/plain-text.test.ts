import { expect, test } from "vitest";
import { plainTextOf } from ".";

test.each([
  ["## 标题\n\n**重**与*轻*，~~旧~~", "标题\n\n重与轻，旧"],
  ["- a\\_b 与 2 * 3 * 4", "- a_b 与 2 * 3 * 4"],
  ["`**a**`\n```sh\n# b\n```", "**a**\n# b"],
  ["[文档](https://example.com)", "文档 (https://example.com)"],
  ["由 \\(d_k\\) 与 $a*b*c$，**得**\n\\[x\\\\y\\]", "由 $d_k$ 与 $a*b*c$，得\n$$x\\\\y$$"],
])("%j is copied as %j", (markdown, text) => expect(plainTextOf(markdown)).toBe(text));
