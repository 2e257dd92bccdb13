/*
 * Starts a server on this machine with a certificate made for the test, and expects the client to
 * accept its answer although the certificate is passed to the client nowhere. The only way to it
 * is the file that SSL_CERT_FILE names.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startLoopbackServer } from "../../../../tools/testing/loopback-server";
import { createCertificate, createKey } from "../certificates";
import { createHttpClient } from ".";

// Elsewhere a test would have to change the person's own system.
test.runIf(process.platform === "linux")("a server is trusted whose certificate only the system knows", async () => {
  const key = createKey();
  const cert = createCertificate({ commonName: "公司", days: 2, key, addresses: ["127.0.0.1"] });
  const folder = mkdtempSync(join(tmpdir(), "riziro-certificates-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // Must be set, and the file written, before the system's certificates are first read:
  // trustAsSystemDoes keeps its first result for the whole process.
  process.env["SSL_CERT_FILE"] = join(folder, "system.pem");
  writeFileSync(process.env["SSL_CERT_FILE"], cert);
  const server = await startLoopbackServer((_, response) => response.end("好"), { identity: { key, cert } });
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro/test" });
  onTestFinished(async () => {
    await client.close();
    await server.close();
  });
  const answer = await client.send({ url: server.url });
  expect(await answer.readText(10)).toEqual({ text: "好", isComplete: true });
});
