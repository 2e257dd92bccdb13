/*
 * Runs fetchPicture against a web held in memory. The fake client answers by the path and query of
 * the address it is given, and notes the address and the key of each request. The tests compare
 * the result or the error with these notes, so they also see what was sent before a refusal. Each
 * case makes its own web and starts with empty notes.
 */
import { expect, test } from "vitest";
import type { HttpAnswer, HttpClient } from "./http-client";
import { fetchPicture } from "./remote-picture";

const png = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");

/** A web in which "?to=" redirects, "/loop" does so for ever, "/endless" never ends and "/page" is no picture. */
function createWeb() {
  const asked: string[] = [];
  const keys: (string | undefined)[] = [];
  async function* body(path: string) {
    yield path === "/page" ? Buffer.from("<html>") : png;
    // The limit of 20 MiB is passed at the twentieth of these pieces, because the bytes of `png`
    // came first. Reading must stop there, or the test would not end.
    while (path === "/endless") yield Buffer.alloc(1024 * 1024);
  }
  const http: HttpClient = {
    async send({ url, headers }) {
      asked.push(url);
      keys.push(headers?.authorization);
      const { pathname, searchParams } = new URL(url);
      const location = pathname === "/loop" ? url : (searchParams.get("to") ?? undefined);
      return { status: location ? 302 : 200, headers: { location }, body: body(pathname) } as unknown as HttpAnswer;
    },
    openSocket: () => Promise.reject(new Error("no socket")),
    close: async () => {},
  };
  return { http, asked, keys };
}

test.each(["http://a.example/", "http://a.example/?to=/b.png", "http://a.example/?to=https://cdn.example/"])(
  "%s gives its picture",
  async (address) => {
    expect(await fetchPicture(createWeb().http, address)).toEqual({ bytes: png, mediaType: "image/png" });
  },
);

// The number counts requests sent. 0 means the address itself was refused, 1 that its answer or
// the target of its redirect was. "/loop" gets 5: the first request and four redirects.
test.each([
  ["file:///etc/passwd", "http://", 0],
  ["http://app.localhost/icon.png", "Riziro 自己", 0],
  ["https://bank.example@a.example/", "用户名", 0],
  ["https://a.example/?to=http://192.168.1.1/reset", "转到别处", 1],
  ["http://127.0.0.1:3000/?to=http://127.0.0.1:9222/", "转到别处", 1],
  ["https://a.example/?to=http://a.example/", "转到别处", 1],
  ["https://a.example/?to=file:///etc/passwd", "http://", 1],
  ["https://a.example/loop", "(302)", 5],
  ["https://a.example/endless", "超过 20MB", 1],
  ["https://a.example/page", "不是图片", 1],
])("%s is refused: %s", async (address, words, requests) => {
  const { http, asked } = createWeb();
  await expect(fetchPicture(http, address)).rejects.toThrow(words);
  expect(asked).toHaveLength(requests);
});

// One entry for each request, `undefined` where it carried no key. Port 7001 is another origin
// than the trusted one and lies on this machine, so nothing is sent and the list stays empty.
test.each([
  ["http://127.0.0.1:7000/a.png", ["key"]],
  ["http://127.0.0.1:7000/?to=https://cdn.example/a.png", ["key", undefined]],
  ["https://cdn.example/a.png", [undefined]],
  ["http://cdn.example/a.png", [undefined]],
  ["http://127.0.0.1:7001/a.png", []],
])("%s gets a key only at the trusted site", async (address, expected) => {
  const { http, keys } = createWeb();
  const picture = fetchPicture(http, address, { trustedOrigin: "http://127.0.0.1:7000", authorization: "key" });
  await (expected.length > 0 ? picture : expect(picture).rejects.toThrow("转到别处"));
  expect(keys).toEqual(expected);
});
