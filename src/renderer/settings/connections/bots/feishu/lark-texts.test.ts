/*
 * Searches the host's sources for English messages and fails if inChinese has no entry for one of
 * them.
 */
import { readdirSync, readFileSync } from "node:fs";
import path from "node:path";
import { expect, test } from "vitest";
import { inChinese } from "./lark-texts";

test("whatever the host says of Feishu's programs is said in Chinese", () => {
  const folder = path.resolve("src/main/agents/lark");
  const sources = readdirSync(folder).filter((name) => !name.includes(".test."));
  // Takes quoted texts of several words that begin with a capital, cut off where a placeholder or
  // bracket starts.
  const said = sources.flatMap((name) =>
    [...readFileSync(path.join(folder, name), "utf8").matchAll(/["`]([A-Z][\w-]* [\w ,;:-]{4,})(?=["`$(])/g)].map(
      ([, text]) => text!,
    ),
  );
  const own = said.filter((text) => !text.startsWith("Riziro "));
  // Without this, a pattern that finds nothing would let the next check pass on an empty list.
  expect(own.length).toBeGreaterThan(20);
  // An unchanged text means that no beginning fitted.
  expect(own.filter((text) => inChinese(text) === text)).toEqual([]);
  expect(inChinese("Install failed: EACCES")).toBe("命令行工具没能安装：EACCES");
});
