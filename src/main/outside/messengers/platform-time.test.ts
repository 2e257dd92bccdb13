/*
 * Runs `withPlatformTime` against a loopback server whose `date` header depends on the method, to
 * show that only a POST sets the clock.
 */
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test } from "vitest";
import { startLoopbackServer } from "../../../../tools/testing/loopback-server";
import { withPlatformTime } from "./platform-time";

const MINUTE_MS = 60_000;

test("the platform's clock holds, and a file that has lain in a cache since last week does not turn it back", async () => {
  const { url, close } = await startLoopbackServer(({ method }, response) => {
    // The age is subtracted from now, so -5 minutes puts a POST's date five minutes ahead.
    const ageMs = method === "POST" ? -5 * MINUTE_MS : 7 * 24 * 60 * MINUTE_MS;
    response.setHeader("date", new Date(Date.now() - ageMs).toUTCString());
    response.end("{}");
  });
  const client = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  onTestFinished(async () => {
    await client.close();
    await close();
  });
  const { http, platformTime } = withPlatformTime(client);
  await http.send({ url, method: "POST", body: "{}" });
  // Must come after the POST: if its date counted, the offset would end near -10080 minutes
  // instead of 5.
  await http.send({ url });
  // Rounding absorbs the milliseconds that the header drops and the time the request takes.
  expect(Math.round((platformTime() - Date.now()) / MINUTE_MS)).toBe(5);
});
