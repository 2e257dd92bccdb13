import { X509Certificate } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createControlIdentity } from "./control-identity";

const secrets = { encryptToken: (text: string) => `x${text}`, decryptToken: (text: string) => text.slice(1) };
const DAY_MS = 86_400_000;

test("the server's certificate is renewed before its end, by the authority that the tunnel program knows", () => {
  const folder = mkdtempSync(join(tmpdir(), "riziro-control-"));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const control = createControlIdentity(join(folder, "control"), secrets);
  const start = Date.now();
  const first = control.ensure("203.0.113.7");
  expect(control.serverDaysLeft()).toBeUndefined();

  vi.useFakeTimers({ now: start + 800 * DAY_MS, toFake: ["Date"] });
  expect(control.serverDaysLeft()).toBeLessThan(30);
  // The server still has this one until the person has been there.
  expect(control.ensure("203.0.113.7")).toEqual(first);
  vi.setSystemTime(start + 900 * DAY_MS);
  expect(control.serverDaysLeft()).toBeLessThan(0);
  expect(() => control.ensure("203.0.113.7")).toThrow("过期");
  const renewed = control.ensure("203.0.113.7", { isForServer: true });
  expect(renewed.caCert).toBe(first.caCert);
  expect(new X509Certificate(renewed.serverCert).verify(new X509Certificate(first.caCert).publicKey)).toBe(true);
  expect(control.serverDaysLeft()).toBeUndefined();
  expect(control.ensure("203.0.113.7")).toEqual(renewed);
});
