import { describe, expect, it } from "vitest";
import { messageRow } from "../messages";
import { missingCapability, readPairingKeys, readProfileKeys } from ".";

describe("what a Core is capable of", () => {
  const manage = "resources.manage";
  const listed = "resources.operations.v1";
  it.each<[capabilities: string[], request: string, expected: boolean]>([
    [[], "agent:get-skills", false],
    [[manage], "agent:get-skills", true],
    [[manage], "skill-master:list", false],
    [[manage, listed], "agent:get-skills", false],
    [[manage, listed, "resource:listMasterSkills"], "skill-master:list", true],
    [[listed, "resource:listMasterSkills"], "skill-master:list", false],
    [["domain.searchGlobalMemory.v1"], "agent:search-global-memory", true],
    [["domain.searchGlobalMemory.v1"], "agent:get-global-memory-summary", false],
    [[], "user-profile:get", true],
    [["chat"], "chat:list-conversations", true],
    [["chat"], "chat:stop-generation", false],
    [["chat.tools.v1", "chat.tools.credentials.v1"], "chat-tool:test", true],
  ])("%j, asked for %s: %s", (capabilities, request, expected) => {
    expect(missingCapability(capabilities, messageRow(request)!.core!) === undefined).toBe(expected);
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
