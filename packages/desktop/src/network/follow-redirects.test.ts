/*
 * Runs `followRedirects` against a client that answers from a table and records what it was asked.
 * The first run shows which headers travel along, the second that an address can be refused on the
 * way.
 */
import { expect, test } from "vitest";
import { followRedirects } from "./follow-redirects";
import type { HttpAnswer, HttpRequest } from "./http-client";

test("a key stays with the site that it is meant for, and everything else goes along", async () => {
  // The first step is relative and stays on the site, the second leaves it. The third address has
  // no entry, so it answers 200 and ends the chain.
  const ways: Record<string, string> = { "https://a.test/1": "/2", "https://a.test/2": "https://b.test/3" };
  const asked: HttpRequest[] = [];
  const http = {
    async send(request: HttpRequest) {
      asked.push(request);
      const location = ways[request.url];
      return { status: location ? 302 : 200, headers: { location }, readText: async () => {} } as unknown as HttpAnswer;
    },
  };
  const headers = { authorization: "key", accept: "image/*" };
  await followRedirects(http, { url: "https://a.test/1", headers });
  expect(asked.map((request) => request.headers)).toEqual([headers, headers, { accept: "image/*" }]);
  // The check comes before sending: both addresses of `a.test` pass, and `b.test` is refused
  // without being asked.
  await expect(followRedirects(http, { url: "https://a.test/1" }, ({ host }) => host === "a.test")).rejects.toThrow(
    "地址不安全，已拒绝：https://b.test",
  );
});
