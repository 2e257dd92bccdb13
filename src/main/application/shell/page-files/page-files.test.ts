import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { createPageFiles } from ".";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "riziro-pages-"));
  mkdirSync(join(folder, "renderer/assets"), { recursive: true });
  writeFileSync(join(folder, "secret.txt"), "secret");
  writeFileSync(join(folder, "bridge.js"), "bridge");
  writeFileSync(join(folder, "renderer/index.html"), `<script nonce="page">1</script><script nonce="page">2</script>`);
  writeFileSync(join(folder, "renderer/with-bridge.html"), `<script src="/bridge.js"></script>`);
  writeFileSync(join(folder, "renderer/assets/main-abc.js"), "main");
  symlinkSync(join(folder, "secret.txt"), join(folder, "renderer/link.txt"));
});
afterAll(() => rmSync(folder, { recursive: true }));

function load(address: string) {
  const [path = "", query] = address.split("?");
  const answer = createPageFiles({
    directory: join(folder, "renderer"),
    bridgeDirectory: folder,
    assetSources: ["http://*.pictures.localhost"],
  });
  return answer({ method: "GET", host: "", path, query: new URLSearchParams(query), range: undefined });
}

test("every document has a nonce of its own, which alone lets its scripts run", async () => {
  const documents = [await load(""), await load("index.html")];
  const nonces = documents.map(({ headers, body }) => {
    const [, nonce] = /script-src 'self' 'nonce-([^']+)'(?:;|$)/.exec(headers!["Content-Security-Policy"]!)!;
    expect(body).toBe(`<script nonce="${nonce}">1</script><script nonce="${nonce}">2</script>`);
    expect(headers).toMatchObject({ "Content-Type": "text/html; charset=utf-8", "Cache-Control": "no-store" });
    return nonce;
  });
  expect(nonces[0]).not.toBe(nonces[1]);
});

test.each([
  ["assets/main-abc.js", 200, "main", "public, max-age=31536000, immutable"],
  ["bridge.js", 200, "bridge", "no-cache"],
])("serves %s", async (path, status, body, cacheControl) => {
  const answer = await load(path);
  expect({ status: answer.status, body: String(answer.body) }).toEqual({ status, body });
  expect(answer.headers).toMatchObject({
    "Content-Type": "text/javascript; charset=utf-8",
    "Cache-Control": cacheControl,
  });
});

test("the browser may keep the bridge of this build, never that of another one", async () => {
  const { body } = await load("with-bridge.html");
  const [, address] = /src="\/(bridge\.js\?[^"]+)"/.exec(String(body))!;
  const keeping = async () => (await load(address!)).headers!["Cache-Control"];
  expect(await keeping()).toContain("immutable");
  writeFileSync(join(folder, "bridge.js"), "newer bridge");
  expect(await keeping()).toBe("no-cache");
});

test.each(["../secret.txt", "assets/../../secret.txt", "link.txt", "/etc/passwd", "assets", "missing.js", "a\0.js"])(
  "has no file at %j",
  async (path) => expect(await load(path)).toMatchObject({ status: 404 }),
);
