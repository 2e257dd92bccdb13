/*
 * Checks the conversion between stored server entries and the text in the form, the faults named
 * for text that cannot be stored, and the split of servers for the list.
 */
import type { ShownMcpEntry } from "@riziro/shared/messages";
import { expect, test } from "vitest";
import { splitMcpServers } from "./server-list";
import { emptyValues, faultIn, toMcpServerEntry, valuesOf } from "./server-values";

/**
 * A minimal local server; the argument adds fields or replaces them.
 */
const program = (more: object): ShownMcpEntry => ({ type: "stdio", enabled: true, command: "db", ...more });

test("what was stored comes back from the form as it was, and what is typed as it is meant", () => {
  // An argument with a comma inside and a null variable are the hard cases: plain text could not
  // bring either back, yet an untouched form must.
  const stored = program({ args: ["--a, b", "c"], env: { KEY: null }, timeout: 30, externalStatePaths: ["/x"] });
  const values = valuesOf("db", stored);
  expect(toMcpServerEntry(values, stored)).toEqual(stored);
  // Edited arguments are split at each comma, trimmed, and freed of empty ones. A variable is
  // split at its first equals sign only, so the value keeps the second.
  expect(toMcpServerEntry({ ...values, args: "--a, b, , c ", env: "KEY=新=的\nNEW=1\n" }, stored)).toEqual({
    ...stored,
    args: ["--a", "b", "c"],
    env: { KEY: "新=的", NEW: "1" },
  });

  // The same holds for headers: the first colon ends the name, and the one in "a:b" stays in the
  // value.
  const web = { ...emptyValues(), type: "http", url: " https://x/mcp ", headers: "Authorization: Bearer a:b" } as const;
  expect(toMcpServerEntry(web)).toEqual({
    type: "http",
    enabled: true,
    url: "https://x/mcp",
    headers: { Authorization: "Bearer a:b" },
  });
});

test("a line that could not be stored is named, and not lost", () => {
  const values = emptyValues();
  // Blank lines are allowed but counted, so the number fits what the user sees.
  expect(faultIn({ ...values, env: "KEY=1\n\n说明" })).toBe("环境变量的第 3 行不是“名称=值”的形式");
  expect(faultIn({ ...values, type: "http", headers: "X-Key=1" })).toContain("请求头的第 1 行");
  // Faulty variables do not matter for a transport that has none.
  expect(faultIn({ ...values, type: "http", env: "说明", headers: "X-Key: 1\n" })).toBeUndefined();
});

// 30 is stored as it is, 1800 as milliseconds. Text without a positive number stores no timeout at
// all.
test.each([
  ["30s", 30],
  ["３０ 秒", 30],
  ["1800", 1_800_000],
  ["0", undefined],
  ["-5", undefined],
  ["abc", undefined],
])("a timeout of %s is stored as %s", (timeout, stored) => {
  expect(toMcpServerEntry({ ...emptyValues(), command: "db", timeout })).toEqual(
    program(stored ? { timeout: stored } : {}),
  );
});

test("a time to start is shown in seconds, however it is stored", () => {
  // The reverse way: 30 is taken as seconds and 60,000 as milliseconds.
  const shown = [30, 60_000].map((timeout) => valuesOf("db", program({ timeout })).timeout);
  expect(shown).toEqual(["30", "60"]);
  expect(faultIn({ ...emptyValues(), timeout: "半小时" })).toContain("启动超时");
});

test("the search ignores case, and a server that nobody configures is neither shown nor counted", () => {
  const servers = { GitHub: program({}), "daduv-odiru": program({}) };
  const shared = [{ name: "github", enabled: true, shadowed: false }];
  // The total of 2 comes from "GitHub" and "github", which differ in case; the other local name is
  // not counted.
  expect(splitMcpServers(servers, shared, " GIT ")).toMatchObject({
    total: 2,
    local: [["GitHub", {}]],
    global: shared,
  });
  expect(splitMcpServers(servers, [], "x").empty).toBe("unmatched");
  expect(splitMcpServers({ "daduv-odiru": program({}) }, [], "")).toMatchObject({ total: 0, empty: "unconfigured" });
});
