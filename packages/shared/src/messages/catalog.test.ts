import { describe, expect, it } from "vitest";
import { isCoreScopedName } from "../core";
import { messageCatalog, messageRow, notYetBuilt, type OperationKind } from ".";

const rows = Object.entries(messageCatalog);
const operationsOf = (wanted: string) =>
  rows.flatMap(([, { sender, operations }]) => (sender === wanted ? operations : []));

function countBy<Key extends string>(keys: readonly Key[]): Partial<Record<Key, number>> {
  const counts: Partial<Record<Key, number>> = {};
  for (const key of keys) counts[key] = (counts[key] ?? 0) + 1;
  return counts;
}

describe("the message catalog", () => {
  it("has every message with its kind", () => {
    expect(countBy(rows.map(([, { kind }]) => kind))).toEqual({
      request: 657,
      notice: 7,
      sync: 2,
      push: 74,
      "window-request": 3,
    });
  });

  it("gives pages 682 operations and five groups, each once", () => {
    const local = ["getPlatformInfo", "getPathForFile", "onWindowResize"];
    const names = [...operationsOf("app").map(({ name }) => name), ...local];
    expect(new Set(names).size).toBe(names.length);
    expect(names.filter((name) => !name.includes("."))).toHaveLength(682);
    expect(countBy(names.filter((name) => name.includes(".")).map((name) => name.split(".")[0]!))).toEqual({
      auth: 14,
      composer: 19,
      globalSkill: 15,
      skillMaster: 8,
      updater: 5,
    });
    expect(countBy<OperationKind>(operationsOf("app").map(({ kind }) => kind))).toEqual({
      invoke: 490,
      scoped: 168,
      "scoped-at": 5,
      push: 69,
      send: 3,
      sync: 2,
      move: 3,
    });
  });

  it("lets only the preview page use its five operations", () => {
    expect(
      operationsOf("agent-preview")
        .map(({ name }) => name)
        .sort(),
    ).toEqual(["capture", "notifyReady", "onRender", "sendError", "sendResult"]);
  });

  it("scopes only what a Core may serve", () => {
    const scoped = rows.filter(([, { operations }]) => operations.some(({ kind }) => kind.startsWith("scoped")));
    expect(scoped.map(([name]) => name).filter((name) => !isCoreScopedName(name))).toEqual([]);
  });

  it("finds rows by exact name only", () => {
    expect(messageRow("migration:exportV2")?.kind).toBe("request");
    expect(messageRow("migration:exportv2")).toBeUndefined();
    expect(messageRow("toString")).toBeUndefined();
  });

  it("names as not yet built only what a page sends", () => {
    const sent = ["request", "notice", "sync"];
    expect([...notYetBuilt].filter((name) => !sent.includes(messageCatalog[name].kind))).toEqual([]);
  });
});

describe("operations with parameters of their own", () => {
  it.each([
    { name: "desktop-notification:show", parameters: ["a", "b"], sent: [{ title: "a", body: "b" }] },
    { name: "agent:create-handoff-session", parameters: ["s"], sent: [{ sessionId: "s" }] },
    { name: "chat:truncate-messages-from", parameters: ["c", "m"], sent: ["c", "m", false] },
    { name: "skins:install-zip", parameters: ["p"], sent: ["p", false] },
    { name: "skins:install-folder", parameters: ["p", true], sent: ["p", true] },
    { name: "plugin:install", parameters: ["p"], sent: ["p", false] },
    { name: "agent:promote-skill-to-global", parameters: ["w", "s", []], sent: ["w", "s", [], true] },
    {
      name: "agent:promote-workspace-preset-to-global",
      parameters: ["w", "p", [], false],
      sent: ["w", "p", [], false],
    },
    { name: "agent:search-workspace-files", parameters: ["r", "q"], sent: ["r", "q", 20, undefined, undefined] },
    {
      name: "agent:search-workspace-files",
      parameters: ["r", "q", null],
      sent: ["r", "q", null, undefined, undefined],
    },
    { name: "agent:core-fs-list", parameters: ["d"], sent: ["d", false] },
    { name: "agent:core-fs-list", parameters: ["d", 1], sent: ["d", false] },
    { name: "global-skill:save", parameters: ["i", "t", null, "global"], sent: ["i", "t", "", "global"] },
    { name: "agent:restore-active-streams", parameters: [], sent: [] },
    { name: "agent:restore-active-streams", parameters: [["s"]], sent: [["s"]] },
  ])("$name sends $sent for $parameters", ({ name, parameters, sent }) => {
    expect(messageRow(name)?.toArguments?.(...(parameters as never))).toEqual(sent);
  });
});
