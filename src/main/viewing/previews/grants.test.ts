/*
 * Tests the file grants against real files in a temporary folder. A test gets an address from a
 * grant, takes the host out of it and sends requests for that host to the grants, mostly through a
 * helper that sums up the response in one string. Files, projects and grants are shared and stay
 * from one test to the next, so new tests need names that do not collide.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { isWithin } from "@riziro/storage/files";
import iconv from "iconv-lite";
import { afterAll, expect, test } from "vitest";
import { createFileGrants } from "./grants";

/**
 * The temporary folder may itself lie behind a link. Grants compare real paths, so the prefixes
 * used below must be real as well.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "riziro-grants-")));
afterAll(() => rmSync(folder, { recursive: true, force: true }));
mkdirSync(join(folder, "site/docs"), { recursive: true });
mkdirSync(join(folder, "site/.ssh"));
writeFileSync(join(folder, "site/docs/a b.html"), "<p>中文");
writeFileSync(join(folder, "site/.ssh/id"), "key");
writeFileSync(join(folder, "private.txt"), "private");
// In a replacement string "$&" would stand for the matched text, so this script shows whether it
// is inserted literally.
writeFileSync(join(folder, "viewer.js"), "draw('$&')");
// A link inside the site that leads out of it: "up/private.txt" looks like a path below the root,
// but its real path is not.
symlinkSync(folder, join(folder, "site/up"));

/**
 * Looked up again at each grant, so a test can add a project midway.
 */
const projects = [join(folder, "site")];
/**
 * The scheme is ignored and the grant's id becomes the host, which is why the tests cut
 * ".localhost" off to get it back.
 */
const grants = createFileGrants({
  schemes: { addressOf: (_, path, host) => `http://${host}.localhost/${encodeURI(path)}` },
  readAsPage: async (path) => {
    if (!path.endsWith(".txt")) throw new Error("已损坏");
    return "<p>读出来的";
  },
  library: join(folder, "site/docs"),
  modelViewer: join(folder, "viewer.js"),
  pageVisitor: join(folder, "viewer.js"),
  assets: join(folder, "assets"),
  // Outside the projects, a file's own folder counts as its folder of work.
  workFolderOf: async (real) => projects.find((project) => isWithin(project, real)) ?? dirname(real),
  safetyCheck: async () => (real) => !isWithin(join(folder, "site/.ssh"), real),
});

async function fetched(host: string, path: string, range?: string, query = ""): Promise<string> {
  const { status, headers, body } = await grants.answer({
    method: "GET",
    host,
    path,
    query: new URLSearchParams(query),
    range,
  });
  const content = typeof body === "object" ? await text(body as NodeJS.ReadableStream) : (body ?? "");
  return [status, headers?.["content-range"], content].filter(Boolean).join(" ");
}

const siteOf = async (page: string, options?: { isGuest: boolean }) => {
  const { url, edition } = await grants.grantSite(page, options);
  const { hostname, pathname } = new URL(url);
  return { host: hostname.replace(".localhost", ""), pathname, edition };
};

test("a page gets its neighbours, and the pictures and styles of the work around it, but no texts or keys", async () => {
  for (const name of ["图.png", "style.css", "orders.json"]) writeFileSync(join(folder, "site", name), name);
  const { host, pathname } = await siteOf(join(folder, "site/docs/a b.html"));
  expect(pathname).toBe("/docs/a%20b.html");
  expect(await fetched(host, "docs/a b.html")).toBe("200 <p>中文");
  // The file has 9 bytes: three for the tag and three for each of the two characters. The last
  // three are therefore bytes 6 to 8, and a start at 9 lies past the end.
  expect(await fetched(host, "docs/a b.html", "bytes=0-2")).toBe("206 bytes 0-2/9 <p>");
  expect(await fetched(host, "docs/a b.html", "bytes=-3")).toBe("206 bytes 6-8/9 文");
  expect(await fetched(host, "docs/a b.html", "bytes=9-")).toBe("416 bytes */9");
  for (const part of ["图.png", "style.css"]) expect(await fetched(host, part)).toBe(`200 ${part}`);
  // Each is refused for its own reason: a type that is no part of a page, a real path outside the
  // root, or a place among the keys. A key that does not exist gets the same 403, so the answer
  // does not tell which ones do.
  for (const refused of ["orders.json", "up/private.txt", "../private.txt", ".ssh/id", ".ssh/none"]) {
    expect(await fetched(host, refused)).toBe("403 Forbidden");
  }
  // These pass the checks of place and type and fail only on opening: one does not exist, the
  // other is a folder.
  for (const missing of ["none.png", "docs"]) expect(await fetched(host, missing)).toBe("404 Not Found");
  expect(await fetched(crypto.randomUUID(), "")).toBe("404 Not Found");
});

test("a page from a folder in which nobody works reads nothing beside itself", async () => {
  for (const name of ["letter.html", "letter.css", "diary.txt"]) writeFileSync(join(folder, name), name);
  // As a guest the page has only itself as home, so even a text right beside it must pass the
  // check for parts of a page. The stylesheet does, the diary does not.
  const { host } = await siteOf(join(folder, "letter.html"), { isGuest: true });
  for (const part of ["letter.html", "letter.css"]) expect(await fetched(host, part)).toBe(`200 ${part}`);
  expect(await fetched(host, "diary.txt")).toBe("403 Forbidden");
});

test("a page that may reach the web opens again when the folder around it has become a project", async () => {
  mkdirSync(join(folder, "tea/docs"), { recursive: true });
  writeFileSync(join(folder, "tea/docs/price.html"), "<p>价目");
  async function open(): Promise<number> {
    const { hostname, pathname } = new URL(await grants.grantOnlinePage(join(folder, "tea/docs/price.html")));
    const place = { host: hostname.replace(".localhost", ""), path: pathname.slice(1) };
    return (await grants.answer({ method: "GET", ...place, query: new URLSearchParams(), range: undefined })).status;
  }
  expect(await open()).toBe(200);
  // The folder of work grows from "tea/docs" to "tea", and the page's place from "price.html" to
  // "docs/price.html". Under the old id the stored place would no longer match, and the answer
  // would be a redirect.
  projects.push(join(folder, "tea"));
  expect(await open()).toBe(200);
});

test.skipIf(process.platform === "win32")("nobody waits in front of a pipe", async () => {
  // Its name passes as a picture, so the request gets as far as opening. An open that blocks would
  // wait there for a writer, and the test would hang.
  execFileSync("mkfifo", [join(folder, "site/pipe.png")]);
  const { host } = await siteOf(join(folder, "site/docs/a b.html"));
  expect(await fetched(host, "pipe.png")).toBe("404 Not Found");
});

test("a page has another edition once a file that it has loaded has changed, or has come", async () => {
  const site = join(folder, "edition");
  mkdirSync(site);
  for (const name of ["a.html", "a.css", "other.txt"]) writeFileSync(join(site, name), name);
  const page = join(site, "a.html");
  const { host } = await siteOf(page);
  // "late.js" does not exist yet, but asking for it is remembered, so its arrival later counts as
  // a change.
  for (const name of ["a.html", "a.css", "late.js"]) await fetched(host, name);
  // Nobody has loaded this file through the page, so the edition stays.
  writeFileSync(join(site, "other.txt"), "changed");
  expect((await siteOf(page)).edition).toBe(0);
  writeFileSync(join(site, "a.css"), "changed");
  expect((await siteOf(page)).edition).toBe(1);
  // A new edition forgets what was loaded, so the missing script must be asked for again to be
  // watched.
  await fetched(host, "late.js");
  expect((await siteOf(page)).edition).toBe(1);
  writeFileSync(join(site, "late.js"), "");
  expect((await siteOf(page)).edition).toBe(2);
});

test("a file keeps its address, which is good for nothing else", async () => {
  const path = join(folder, "private.txt");
  const address = await grants.grantFile(path);
  expect(await grants.grantFile(path)).toBe(address);
  const host = new URL(address).hostname.replace(".localhost", "");
  expect(await fetched(host, "")).toBe("200 private");
  expect(await fetched(host, "x")).toBe("404 Not Found");
  expect(await fetched(host, "", undefined, "reading")).toBe("200 <p>读出来的");
  await expect(grants.grantFile(folder)).rejects.toThrow(`不是文件: ${folder}`);
  // The safety check comes before the file is looked at, hence this message.
  await expect(grants.grantFile(join(folder, "site/.ssh/id"))).rejects.toThrow("不允许访问");
});

test("a page of ours finds its file and the program's library beside it, and no more", async () => {
  const document = join(folder, "private.txt");
  const { hostname } = new URL(await grants.grantPage({ page: "<main>", document }));
  const host = hostname.replace(".localhost", "");
  expect(await fetched(host, "")).toBe("200 <main>");
  expect(await grants.grantPage({ page: "<main>", document })).toContain(hostname);
  // The page's text is part of what identifies a grant, so another page around the same document
  // gets its own address and leaves the first as it was.
  const other = new URL(await grants.grantPage({ page: "<article>", document })).hostname.replace(".localhost", "");
  expect(await fetched(other, "")).toBe("200 <article>");
  expect(await fetched(host, "")).toBe("200 <main>");
  expect(await fetched(host, "document", "bytes=0-1")).toBe("206 bytes 0-1/7 pr");
  expect(await fetched(host, "library/a b.html")).toBe("200 <p>中文");
  // Both leave the library's folder, the first without leaving the site around it.
  for (const refused of ["library/../.ssh/id", "library/../../private.txt"]) {
    expect(await fetched(host, refused)).toBe("403 Forbidden");
  }
  expect(await fetched(host, "private.txt")).toBe("404 Not Found");
  await expect(grants.grantPage({ page: "", document: join(folder, "site/.ssh/id") })).rejects.toThrow();
});

test.each([
  ["中文网页", "gbk", "text/html; charset=gb18030"],
  ['<meta charset="gb2312">中文网页', "gbk", "text/html"],
  ["中文网页", "utf8", "text/html; charset=utf-8"],
])("a page is given with its own encoding: %s in %s", async (written, encoding, type) => {
  const file = join(folder, "site/page.html");
  // The filler puts 140,000 ASCII bytes before the characters that tell the encodings apart, so
  // the beginning of the file alone does not show which it is.
  writeFileSync(file, iconv.encode(`${"/* 1 */".repeat(20_000)}${written}`, encoding));
  const host = new URL(await grants.grantFile(file)).hostname.replace(".localhost", "");
  const answer = await grants.answer({
    method: "HEAD",
    host,
    path: "",
    query: new URLSearchParams(),
    range: undefined,
  });
  expect(answer.headers?.["content-type"]).toBe(type);
  const asText = await grants.answer({
    method: "HEAD",
    host,
    path: "",
    query: new URLSearchParams("text"),
    range: undefined,
  });
  // As plain text a meta tag in the source declares nothing, so here the header names the encoding
  // in all three cases.
  expect(asText.headers?.["content-type"]).toBe(`text/plain; charset=${encoding === "gbk" ? "gb18030" : "utf-8"}`);
});

test("a model is drawn by a page of ours at its own address", async () => {
  const { hostname } = new URL(await grants.grantFile(join(folder, "private.txt")));
  const host = hostname.replace(".localhost", "");
  // The query alone selects the model page, whatever the file is; without it the same address
  // gives the file.
  expect(await fetched(host, "", undefined, "model=stl")).toContain("draw('$&')");
  expect(await fetched(host, "")).toContain("private");
});
