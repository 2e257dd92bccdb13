/*
 * Checks which addresses count as a platform's own, and that a download keeps to them across
 * redirects and ends at the size limit. The second test runs the real HTTP client against a
 * loopback server.
 */
import { createHttpClient } from "@riziro/desktop/network";
import { expect, onTestFinished, test } from "vitest";
import { startLoopbackServer } from "../../../../tools/testing/loopback-server";
import { fetchMedia, placesOf } from "./media";

// The refused cases each fail differently: plain http fails on the protocol,
// `dingtalk.com.example.com` ends in another domain, and `notdingtalk.com` has no dot before
// `dingtalk.com`.
test.each([
  ["https://down.dingtalk.com/a.png", true],
  ["https://bucket.oss-cn-beijing.aliyuncs.com/a.png?signature=1", true],
  ["http://down.dingtalk.com/a.png", false],
  ["https://dingtalk.com.example.com/a.png", false],
  ["https://notdingtalk.com/a.png", false],
  ["https://127.0.0.1/a.png", false],
])("%s belongs to the platform: %s", (address, isOurs) => {
  expect(placesOf("https://api.dingtalk.com", ["dingtalk.com", "aliyuncs.com"])(new URL(address))).toBe(isOurs);
});

test("a picture is followed only within its platform, and only so far as it is small", async () => {
  const { url: address, close } = await startLoopbackServer((request, response) => {
    const { pathname, searchParams } = new URL(request.url!, "http://a");
    const to = searchParams.get("to");
    if (to) return void response.writeHead(302, { location: to }).end();
    if (pathname === "/small") return void response.end("picture");
    const more = () => response.write(Buffer.alloc(1024 * 1024)) || true;
    // This response never ends by itself, so only the size limit can finish the download early: 20
    // chunks of 1 MiB already fill it.
    const timer = setInterval(more, 1);
    response.on("close", () => clearInterval(timer));
  });
  const http = createHttpClient({ proxyUrl: async () => undefined, userAgent: "Riziro" });
  onTestFinished(async () => {
    await http.close();
    await close();
  });
  const fetched = async (path: string) => {
    // With no domains listed, host and port must both equal those of the loopback server.
    const bytes = await fetchMedia({ http, isOurs: placesOf(address, []) }, `${address}${path}`);
    return new TextDecoder().decode(bytes);
  };
  expect(await fetched("/?to=/small")).toBe("picture");
  // Same host but port 1, so it is refused as foreign, while the relative `/small` above stays on
  // the server's own port.
  await expect(fetched("/?to=http://127.0.0.1:1/small")).rejects.toThrow("地址不安全");
  await expect(fetched("/large")).rejects.toThrow("超过 20MB");
});
