/*
 * Sends requests through the road's proxy to a server on this machine, first while its port is a
 * stranger's, then once it counts as our own.
 */
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test } from "vitest";
import { createWebRoad } from ".";

const ends: (() => unknown)[] = [];
afterEach(async () => {
  for (const end of ends.splice(0)) await end();
});

test("a page reaches a server of this machine, and none of ours", async () => {
  const server: Server = createServer((request, response) => response.end(`${request.headers.host}${request.url}`));
  await once(server.listen(0, "127.0.0.1"), "listening");
  const { port } = server.address() as AddressInfo;
  // Consulted anew for each request, so adding the port later changes the verdict without a new
  // road.
  const own = new Set<number>();
  const road = createWebRoad({ proxyAddress: async () => undefined, isOwnPort: (each) => own.has(each) });
  ends.push(road.end, () => server.close());
  const { ProxyAgent, request } = await import("undici");
  const dispatcher = new ProxyAgent({ uri: `http://${await road.proxyAddress()}`, proxyTunnel: false });
  ends.push(() => dispatcher.close());
  const address = `http://127.0.0.1:${port}/a?b`;
  // The server echoes host and path, which shows that both came through the proxy unchanged.
  expect(await (await request(address, { dispatcher })).body.text()).toBe(`127.0.0.1:${port}/a?b`);
  own.add(port);
  await expect(request(address, { dispatcher })).rejects.toThrow();
  expect(road.whyRefused(address)).toBe("受管浏览器不能访问 Riziro 自己的服务。");
});
