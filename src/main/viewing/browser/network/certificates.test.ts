/*
 * Checks the reading of key lists, then the refusal of a site against real servers on this
 * machine. One server plays the site and counts its connections, another hands out the list, and a
 * cache file in a fresh folder carries the list from one Certificates object to the next.
 */
import { X509Certificate } from "node:crypto";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { createHttpClient } from "@riziro/desktop/network";
import { afterEach, beforeEach, expect, test } from "vitest";
import { startLoopbackServer } from "../../../../../tools/testing/loopback-server";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createCertificates, keyOf, parseCertificateBlacklist } from "./certificates";

const pin = "ab".repeat(32);
// A string as the expected value means the message of an error. In the first row three spellings
// of one pin become a single entry, while the number and the short text are passed over.
test.each([
  [[pin, pin.toUpperCase(), ` ${pin} `, 1, "xyz"], [pin]],
  [{ spkiSha256: [pin] }, [pin]],
  [{ spkiSha256: [] }, "证书黑名单为空。"],
  [{ pins: [pin] }, "证书黑名单格式无效。"],
])("%j is the list %j", (document, expected) => {
  if (typeof expected === "string") expect(() => parseCertificateBlacklist(document)).toThrow(expected);
  else expect(parseCertificateBlacklist(document)).toEqual(expected);
});

let folder: string;
const ends: (() => unknown)[] = [];
beforeEach(() => void (folder = mkdtempSync(join(tmpdir(), "riziro-certificates-"))));
afterEach(async () => {
  // Taking the entries out while ending them keeps a later test from ending them again.
  for (const end of ends.splice(0)) await end();
  await removeFolder(folder);
});

test("a site with a listed key is refused, and each site is looked at once", async () => {
  const key = createKey();
  const cert = createCertificate({ commonName: "site", days: 1, key, addresses: ["localhost"] });
  const site = await startLoopbackServer(() => {}, { identity: { key, cert } });
  const port = Number(new URL(site.url).port);
  let connections = 0;
  site.server.on("connection", () => connections++);

  let feed: unknown = [pin];
  const feeds = await startLoopbackServer((_, answer) => answer.end(JSON.stringify(feed)));
  ends.push(site.close, feeds.close);
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "test" });
  ends.push(http.close);
  const cachePath = join(folder, "cache.json");
  const settings: { feed?: string } = {};
  // Each call stands for a restart: a new object with empty memory but the same cache file.
  const open = () => {
    const certificates = createCertificates({ http, cachePath, feedAddress: () => settings.feed });
    ends.push(certificates.end);
    return () => certificates.isRefused({ host: "localhost", port }, async () => connect(port, "127.0.0.1"));
  };
  expect(await open()()).toBe(false);
  // Without a feed address the site is not even connected to.
  expect(connections).toBe(0);

  settings.feed = feeds.url;
  feed = { spkiSha256: [pin, keyOf(new X509Certificate(cert))] };
  const isRefused = open();
  // Polled because the first answer does not wait for the feed. Until the list arrives there are
  // no pins and no connection is made, so the count below is still one.
  await expect.poll(isRefused).toBe(true);
  expect(await isRefused()).toBe(true);
  expect(connections).toBe(1);

  feed = {}; // the last list stays in force, also over a restart
  await expect.poll(() => JSON.parse(readFileSync(cachePath, "utf8")) as unknown).toMatchObject({ version: 1 });
  expect(await open()()).toBe(true);
  // With an unreadable cache and a feed without a valid list, no pins remain and nothing is
  // refused.
  writeFileSync(cachePath, "{torn");
  expect(await open()()).toBe(false);
});
