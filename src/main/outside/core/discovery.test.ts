/*
 * Runs discovery against a real UDP socket on loopback that plays the Core. The socket answers the
 * question with five datagrams, and just the last fits in name, key and endpoint, so what comes
 * back shows which ones were passed over.
 */
import { createSocket } from "node:dgram";
import { coreDiscovery } from "@riziro/shared/core";
import { expect, onTestFinished, test } from "vitest";
import { discoverCore } from "./discovery";

/**
 * A SHA-256 digest has 32 bytes, which base64 writes as 43 characters and one equals sign.
 */
const pinWith = (character: string) => `sha256/${character.repeat(43)}=`;
const networkAddress = "127.0.0.1";

test("only the Core that is looked for is found, and only with its own key", async () => {
  const { group, port, question } = coreDiscovery;
  const answers = [
    "no JSON",
    { coreId: "other", pin: pinWith("A"), endpoints: ["https://10.0.0.1:1/"] },
    { coreId: "studio", pin: pinWith("E"), endpoints: ["https://10.0.0.2:1/"] },
    { coreId: "studio", pin: pinWith("A"), endpoints: ["http://10.0.0.3:1/"] },
    { coreId: "studio", pin: pinWith("A"), endpoints: ["https://10.0.0.4:1/"] },
  ].map((answer) => {
    if (typeof answer === "string") return answer;
    const pin = { algorithm: "spki-sha256", value: answer.pin };
    return JSON.stringify({ protocol: "riziro-core-discovery", version: 1, kind: "advertisement", ...answer, pin });
  });
  // Discovery binds the same port in this process, so both sockets need reuseAddr.
  const core = createSocket({ type: "udp4", reuseAddr: true });
  onTestFinished(() => void core.close());
  core.on("message", (datagram) => {
    if (datagram.toString() === question) for (const answer of answers) core.send(answer, port, group);
  });
  await new Promise<void>((resolve) => core.bind(port, resolve));
  core.addMembership(group, networkAddress);
  core.setMulticastInterface(networkAddress);

  const found = await discoverCore({ coreId: "studio", pin: pinWith("A") }, { networkAddress });
  expect(found).toEqual(["https://10.0.0.4:1/"]);
  // No answer carries this name, so the search ends with an empty list after 200 ms.
  expect(await discoverCore({ coreId: "gone", pin: pinWith("A") }, { networkAddress, timeoutMs: 200 })).toEqual([]);
});
