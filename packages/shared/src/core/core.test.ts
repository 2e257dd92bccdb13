import { describe, expect, it } from "vitest";
import { messageCatalog } from "../messages";
import {
  CORE_CHAT_CHANNELS,
  CORE_DOMAIN_CHANNELS,
  CORE_MAINTENANCE_CHANNELS,
  CORE_PAYLOAD_CHANNELS,
  CORE_RESOURCE_OPERATIONS,
  canUseCoreResourceOperation,
  isCoreScopedName,
  readPairingKeys,
  readProfileKeys,
} from ".";

describe("the requests that may go to a Core", () => {
  it("are 175, and only three stand in two tables", () => {
    const tables = [
      Object.keys(CORE_RESOURCE_OPERATIONS),
      Object.keys(CORE_DOMAIN_CHANNELS),
      [...CORE_PAYLOAD_CHANNELS],
      [...CORE_MAINTENANCE_CHANNELS],
      [...CORE_CHAT_CHANNELS],
    ];
    expect(tables.map(({ length }) => length)).toEqual([77, 40, 2, 20, 39]);
    expect(Object.keys(messageCatalog).filter(isCoreScopedName)).toHaveLength(175);
  });

  it("are all that pages send with a scope, and every Chat request", () => {
    for (const [name, { kind, operations }] of Object.entries(messageCatalog)) {
      const isScoped = operations.some((operation) => operation.kind.startsWith("scoped"));
      if (isScoped || (kind === "request" && name.startsWith("chat:"))) expect(name).toSatisfy(isCoreScopedName);
    }
    expect(isCoreScopedName("toString")).toBe(false);
  });
});

describe("canUseCoreResourceOperation", () => {
  const manage = "resources.manage";
  const listed = "resources.operations.v1";
  it.each([
    { capabilities: [], operation: "getAllWorkspaceSkills", expected: false },
    { capabilities: [manage], operation: "getAllWorkspaceSkills", expected: true },
    { capabilities: [manage], operation: "listMasterSkills", expected: false },
    { capabilities: [manage], operation: "shutDown", expected: false },
    { capabilities: [manage, listed], operation: "getAllWorkspaceSkills", expected: false },
    { capabilities: [manage, listed, "resource:listMasterSkills"], operation: "listMasterSkills", expected: true },
    { capabilities: [listed, "resource:listMasterSkills"], operation: "listMasterSkills", expected: false },
  ])("$capabilities and $operation: $expected", ({ capabilities, operation, expected }) => {
    expect(canUseCoreResourceOperation(capabilities, operation)).toBe(expected);
  });

  it("gives the first Cores 59 operations", () => {
    const usable = Object.values(CORE_RESOURCE_OPERATIONS).filter((name) =>
      canUseCoreResourceOperation([manage], name),
    );
    expect(usable).toHaveLength(59);
  });
});

describe("connection records", () => {
  const profile = { schemaVersion: 1, deviceId: "d", deviceName: "n", updatedAt: 1, endpoints: [] };
  it("pass with known keys only", () => {
    expect(readProfileKeys(profile)).toEqual(profile);
    expect(() => readProfileKeys({ ...profile, pairingCode: "0" })).toThrow("连接资料包含未知字段");
    expect(readPairingKeys({ ...profile, pairingCode: "0" }).pairingCode).toBe("0");
  });
  it.each([null, "text", [profile], new Map()])("refuse %o", (value) => {
    expect(() => readProfileKeys(value)).toThrow("连接资料必须是普通对象");
  });
});
