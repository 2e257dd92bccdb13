/*
 * Checks rules that hold across the whole catalog, then how single operations turn their
 * parameters into the arguments that are sent. The catalog is flattened once into pairs of name
 * and row, and most checks filter those pairs for offenders and expect an empty list, so a failure
 * prints the offenders themselves. The parameter cases call a row's `toArguments` directly and
 * send nothing.
 */
import { describe, expect, it } from "vitest";
import { messageCatalog, messageRow } from ".";

const rows = Object.entries(messageCatalog);
const operationsOf = (wanted: string) =>
  rows.flatMap(([, { sender, operations }]) => (sender === wanted ? operations : []));

describe("the message catalog", () => {
  it("gives pages each operation once", () => {
    // Added by hand to the catalog's operations, so an operation that takes one of these three
    // names counts as a repeat.
    const local = ["getPlatformInfo", "getPathForFile", "onWindowResize"];
    const names = [...operationsOf("app").map(({ name }) => name), ...local];
    // `indexOf` finds the first place of a name, so only later occurrences remain: a, b, a leaves
    // a.
    expect(names.filter((name, place) => names.indexOf(name) !== place)).toEqual([]);
  });

  it("lets only the preview page use its five operations", () => {
    expect(
      operationsOf("agent-preview")
        .map(({ name }) => name)
        .sort(),
    ).toEqual(["capture", "notifyReady", "onRender", "sendError", "sendResult"]);
  });

  it("lets a Core serve requests and tell news, and every one of Chat", () => {
    const served = rows.filter(([, { core }]) => core);
    expect(served.filter(([, { kind }]) => kind !== "request" && kind !== "push")).toEqual([]);
    const chat = rows.filter(([name, { kind }]) => kind === "request" && name.startsWith("chat:"));
    // The first alternative is only a prefix and accepts any family that begins with "chat"; the
    // second must match in full. A request without a Core becomes an empty string and is reported.
    expect(chat.filter(([, { core }]) => !/^chat|^copied-attachment$/.test(core?.family ?? ""))).toEqual([]);
  });

  it("says only of requests that their answers are outdated", () => {
    const outdated = rows.flatMap(([, row]) => row.outdates);
    // An outdated name that is not in the catalog has no row, so a misspelling is reported as well
    // as a wrong kind.
    expect(outdated.filter((name) => messageRow(name)?.kind !== "request")).toEqual([]);
  });

  it("finds rows by exact name only", () => {
    expect(messageRow("migration:exportV2")?.kind).toBe("request");
    expect(messageRow("migration:exportv2")).toBeUndefined();
    expect(messageRow("toString")).toBeUndefined();
  });
});

describe("operations with parameters of their own", () => {
  it.each([
    { name: "desktop-notification:show", parameters: ["a", "b"], sent: [{ title: "a", body: "b" }] },
    { name: "agent:create-handoff-session", parameters: ["s"], sent: [{ sessionId: "s" }] },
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
    // A missing row or a row without `toArguments` gives undefined, which fails against the
    // expected array.
    expect(messageRow(name)?.toArguments?.(...(parameters as never))).toEqual(sent);
  });
});
