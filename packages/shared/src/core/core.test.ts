/*
 * Checks three rules about Cores: which capabilities a request needs, what is read as an
 * invitation, and how an address is stored. Capability cases look up a request's row by name and
 * pass its Core service to missingCapability. Invitation cases start from one valid record and a
 * given time, so the real clock plays no part.
 */
import { describe, expect, it } from "vitest";
import { messageRow } from "../messages";
import { missingCapability, normalizeCoreBaseUrl, readInvitation, writeInvitationLink, type CoreInvitation } from ".";

describe("what a Core is capable of", () => {
  const manage = "resources.manage";
  // Once a Core offers this, "resources.manage" alone no longer suffices: each operation must be
  // listed too, so the same request turns from true to false below.
  const listed = "resources.operations.v1";
  it.each<[capabilities: string[], request: string, expected: boolean]>([
    [[], "agent:get-skills", false],
    [[manage], "agent:get-skills", true],
    [[manage], "agent:list-global-mcp", false],
    [[manage, listed], "agent:get-skills", false],
    [[manage, listed, "resource:listGlobalMcpServers"], "agent:list-global-mcp", true],
    [[listed, "resource:listGlobalMcpServers"], "agent:list-global-mcp", false],
    [["domain.searchGlobalMemory.v1"], "agent:search-global-memory", true],
    [["domain.searchGlobalMemory.v1"], "agent:get-global-memory-summary", false],
    [[], "user-profile:get", true],
    [["chat"], "chat:list-conversations", true],
    [["chat"], "chat:stop-generation", false],
    [["chat.tools.v1", "chat.tools.credentials.v1"], "chat-tool:test", true],
  ])("%j, asked for %s: %s", (capabilities, request, expected) => {
    // A request without a row or Core service throws here, so a renamed message cannot pass as an
    // expected false.
    expect(missingCapability(capabilities, messageRow(request)!.core!) === undefined).toBe(expected);
  });
});

describe("invitations", () => {
  const invitation: CoreInvitation = {
    version: 1,
    coreId: "studio",
    name: "工作室 (二楼) 100%",
    endpoints: ["https://10.0.0.2:4040/"],
    pin: { algorithm: "spki-sha256", value: `sha256/${"A".repeat(43)}=` },
    invitationToken: "t".repeat(43),
    expiresAt: 2000,
  };
  it("are found in what somebody has copied", () => {
    const link = writeInvitationLink(invitation);
    // Read at 1000, before it expires at 2000. The link has text directly on both sides, so the
    // reader must find where it ends.
    expect(readInvitation(`连这里：${link}，十分钟内有效`, 1000)).toEqual(invitation);
    expect(readInvitation(JSON.stringify(invitation), 1000)).toEqual(invitation);
  });
  // Each case spoils one field. Expiry at 1000 is refused at 1000, so the last valid moment lies
  // before expiresAt.
  it.each([
    { expiresAt: 1000 },
    { endpoints: [] },
    { endpoints: Array<string>(33).fill("https://a/") },
    { endpoints: ["http://10.0.0.2/"] },
    { endpoints: ["https://10.0.0.2/x"] },
    { endpoints: ["https://me@10.0.0.2/"] },
    { invitationToken: "t".repeat(42) },
    { bindingTtlSeconds: 1.5 },
  ])("with %o are refused", (wrong) => {
    const text = JSON.stringify({ ...invitation, ...wrong });
    expect(() => readInvitation(text, 1000)).toThrow("Core 邀请无效或已过期");
  });
});

describe("the address of a Core", () => {
  it.each([
    [" http://localhost:4040/ ", "http://localhost:4040"],
    ["https://core.example/a/", "https://core.example/a"],
    ["http://10.0.0.2", "必须使用 HTTPS"],
    ["https://core.example?x=1", "不能包含"],
    ["core", "Core 地址无效"],
  ])("%s: %s", (text, expected) => {
    // The expected text decides the check: one that begins with "http" is the stored address, any
    // other is a part of the error message.
    if (expected.startsWith("http")) expect(normalizeCoreBaseUrl(text)).toBe(expected);
    else expect(() => normalizeCoreBaseUrl(text)).toThrow(expected);
  });
});
