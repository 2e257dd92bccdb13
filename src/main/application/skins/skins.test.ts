/*
 * Tries the installer and the library on real folders, with one built-in skin named paper and
 * whatever a test installs beside it. Packages are made as folders or archives, and the results
 * are read from the answers, the library and the disk. Every test starts without a user folder, on
 * a fresh temporary directory that is removed afterwards. The last two go further out, to the
 * messages of a page and to the naming of wallpapers.
 */
import { randomUUID } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { strToU8, zipSync, type Zippable } from "fflate";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSkins } from ".";
import { wallpaperFile } from "./agent-skin";
import { createSkinInstaller } from "./install";
import { createSkinLibrary } from "./library";
import { knowsLinks } from "../../../../tools/testing/wine";

/**
 * A few bytes are enough, since installing does not need a picture that can be drawn.
 */
const PNG = Buffer.from("89504e470d0a1a0a", "hex");
/**
 * The changes are spread last and so win over the defaults, which is how other tests get the ids
 * paper and lake.
 */
const manifest = (changes: object = {}) =>
  JSON.stringify({ id: "ocean", name: "海", tone: "dark", contractVersion: 2, ...changes });
/**
 * A complete package whose sheet refers to its one picture. Tests spread it and override or add a
 * single file.
 */
const ocean = {
  "manifest.json": manifest(),
  "skin.css": `:root { background: url("assets/bg.png") }`,
  "assets/bg.png": PNG,
};

let folder: string;
let userDirectory: string;
let library: ReturnType<typeof createSkinLibrary>;
let installer: ReturnType<typeof createSkinInstaller>;

/**
 * Files already at the place stay unless they are written again, so a test can use one place
 * twice. The returned path can go straight to installFolder.
 */
function put(place: string, files: Record<string, string | Uint8Array>): string {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, place, path)), { recursive: true });
    writeFileSync(join(folder, place, path), content);
  }
  return join(folder, place);
}
function zip(files: Record<string, string | Uint8Array>, attributes?: { os: number; attrs: number }): string {
  const entries: Zippable = {};
  for (const [path, content] of Object.entries(files)) {
    entries[path] = [typeof content === "string" ? strToU8(content) : content, attributes ?? {}];
  }
  // The extension is in capitals so that every archive also shows that its case does not matter.
  // Each call overwrites the archive before it.
  writeFileSync(join(folder, "skin.ZIP"), zipSync(entries));
  return join(folder, "skin.ZIP");
}

beforeEach(() => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  folder = mkdtempSync(join(tmpdir(), "riziro-skins-"));
  // Named here but not created, so a test can tell from its absence that nothing was written.
  userDirectory = join(folder, "skins");
  const builtinDirectory = put("builtin", {
    "paper/manifest.json": manifest({ id: "paper", name: "纸", author: "R" }),
    "paper/skin.css": ":root {}",
  });
  // Short addresses in place of the desktop's, which the expectations can spell out.
  library = createSkinLibrary({ builtinDirectory, userDirectory, addressOf: (id, path) => `skin:${id}/${path}` });
  installer = createSkinInstaller(userDirectory, library);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test("a package is installed under its id, asked about when it is there already, replaced and deleted", async () => {
  // Puts the whole package one folder deeper; that folder has to be taken off again for the
  // install to succeed.
  const wrapped = Object.fromEntries(Object.entries(ocean).map(([path, content]) => [`some-folder/${path}`, content]));
  // The __MACOSX entry must be ignored. If it counted, there would be two folders at the top and
  // no manifest, and the package would be refused.
  const archive = zip({ ...wrapped, "__MACOSX/._x": "" });
  expect(await installer.installZip(archive, false)).toMatchObject({ ok: true, status: "installed" });
  expect(await installer.installZip(archive, false)).toMatchObject({ status: "conflict", skin: { name: "海" } });
  // The sheet now begins with a byte order mark. The pattern further down starts at :root and so
  // shows that the mark is gone.
  expect(
    await installer.installFolder(put("again", { ...ocean, "skin.css": `\ufeff${ocean["skin.css"]}` }), true),
  ).toMatchObject({
    status: "replaced",
  });
  // ocean sorts before paper, so this order also shows that built-in skins come first.
  expect((await library.list()).map(({ id, builtin }) => [id, builtin])).toEqual([
    ["paper", true],
    ["ocean", false],
  ]);
  expect(await library.loadCss("ocean")).toMatch(
    /^:root { background: url\("skin:ocean\/assets\/bg\.png\?[\d-]+"\) }$/,
  );
  expect(await installer.remove("ocean")).toMatchObject({ ok: true, status: "deleted" });
  expect(readdirSync(userDirectory)).toEqual([]);
});

// Each row pairs a package with part of the sentence that refuses it. The readme of 5 MB passes
// the unpacking and fails as a package, because the other files bring it above the limit; the one
// of 21 MB is stopped while it unpacks. Their zeros compress well, so the archives themselves stay
// small. In the last row the backslashes must be read as separators for the ".." to be noticed.
test.each<[files: Record<string, string | Uint8Array>, message: string]>([
  [{ ...ocean, "assets/bg.png": "", "skin.css": "a { background: url(https://a.b) }" }, "仅允许引用 assets/"],
  [{ "manifest.json": manifest(), "skin.css": ocean["skin.css"] }, "引用的图片不存在：assets/bg.png"],
  [{ ...ocean, "assets/con.png": PNG }, "Windows 保留设备名"],
  [{ ...ocean, "assets/Bg.png": PNG }, "assets 仅允许小写扩展名"],
  [{ ...ocean, "assets/more/a.png": PNG }, "assets 仅允许小写扩展名"],
  [{ ...ocean, "assets/bg(1).png": PNG }, "资源文件名「bg(1).png」只能由文字"],
  [{ ...ocean, "preview.gif": PNG }, "预览图仅允许"],
  [{ ...ocean, "manifest.json": "{" }, "不是有效 JSON"],
  [{ ...ocean, "manifest.json": manifest({ id: "Ocean" }) }, "kebab-case"],
  [{ ...ocean, "manifest.json": manifest({ id: "paper" }) }, "不能覆盖内置皮肤"],
  [{ ...ocean, "manifest.json": manifest({ name: " " }) }, "manifest.name 不能为空"],
  [{ "manifest.json": manifest() }, "缺少 skin.css"],
  [{ "a/skin.css": "", "b/skin.css": "" }, "皮肤包根目录必须包含 manifest.json"],
  [{ ...ocean, "readme.txt": Buffer.alloc(5 * 1024 * 1024) }, "皮肤包超过 5 MB 限制"],
  [{ ...ocean, "readme.txt": Buffer.alloc(21 * 1024 * 1024) }, "ZIP 解压后超过 20 MB 限制"],
  [{ ...ocean, "../out.txt": "" }, "ZIP 包含非法路径"],
  [{ ...ocean, "a\\..\\..\\out.txt": "" }, "ZIP 包含非法路径"],
])("refuses a package and writes nothing (%#)", async (files, message) => {
  // replace is true, so no row can end in a conflict instead of the refusal it is about.
  expect(await installer.installZip(zip(files), true)).toMatchObject({
    status: "error",
    message: expect.stringContaining(message),
  });
  expect(existsSync(userDirectory)).toBe(false);
});

test("a skin is back whose replacement was cut off by the end of the process", async () => {
  // The state that a killed process leaves: the old skin complete under .previous, the new one
  // unfinished under .next, and nothing under ocean itself.
  const left = put(`skins/ocean.${randomUUID()}.previous`, ocean);
  put(`skins/ocean.${randomUUID()}.next`, { "manifest.json": manifest() });
  // The first list settles this before it scans, so the old skin is found under its own name
  // again.
  expect((await library.list()).map(({ id }) => id)).toEqual(["paper", "ocean"]);
  expect(existsSync(left)).toBe(false);
  expect(readdirSync(userDirectory)).toEqual(["ocean"]);
});

test("a picture can have a Chinese name, also in an archive that does not say how names are written", async () => {
  // The sheet asks for 背景.png whatever the file is called, so the install succeeds only if the
  // name in the package is read as exactly those characters.
  const named = (name: string) => ({
    "manifest.json": manifest(),
    "skin.css": `:root { background: url("assets/背景.png") }`,
    [`assets/${name}.png`]: PNG,
  });
  expect(await installer.installFolder(put("chinese", named("背景")), false)).toMatchObject({ ok: true });
  expect(await library.loadCss("ocean")).toContain("skin:ocean/assets/背景.png?");
  expect(await installer.installZip(zip({ ...named("背景"), "assets/bücher.png": PNG }), true)).toMatchObject({
    ok: true,
  });
  expect(readdirSync(join(userDirectory, "ocean/assets")).sort()).toEqual(["bücher.png", "背景.png"]);
  // The same four bytes as in GBK.
  const archive = zip(named("BGBG"));
  const gbk = Buffer.from([0xb1, 0xb3, 0xbe, 0xb0]);
  const bytes = readFileSync(archive);
  // An archive holds a name twice, before the content and in the list at its end, so the loop goes
  // on until no BGBG is left. Four bytes replace four, which keeps the lengths and offsets in the
  // archive right. A plain ASCII name is written without the mark for UTF-8, so the reader has to
  // work out the encoding.
  for (let at = bytes.indexOf("BGBG"); at >= 0; at = bytes.indexOf("BGBG")) gbk.copy(bytes, at);
  writeFileSync(archive, bytes);
  expect(await installer.installZip(archive, true)).toMatchObject({ ok: true });
  // bücher.png from the install before is gone: replacing swaps the whole folder and does not
  // merge into it.
  expect(readdirSync(join(userDirectory, "ocean/assets"))).toEqual(["背景.png"]);
});

test.skipIf(!knowsLinks)("links are refused, in a folder and in an archive", async () => {
  const source = put("linked", ocean);
  // The target does not matter, since the link is refused before it is followed.
  symlinkSync("/etc/passwd", join(source, "assets/link.png"));
  const refusal = { status: "error", message: "皮肤包不允许包含符号链接" };
  expect(await installer.installFolder(source, false)).toMatchObject(refusal);
  // os 3 stands for Unix, whose file mode lies in the upper 16 bits of attrs. Its first digits are
  // 12 for a link and 10 for an ordinary file, so the same content is refused here and accepted on
  // the next line.
  expect(await installer.installZip(zip(ocean, { os: 3, attrs: 0o120777 << 16 }), false)).toMatchObject(refusal);
  expect(await installer.installZip(zip(ocean, { os: 3, attrs: 0o100644 << 16 }), false)).toMatchObject({ ok: true });
});

test("a skin shows the picture that it brought, or is drawn in its own colours", async () => {
  await installer.installFolder(put("source", { ...ocean, "preview.png": PNG }), false);
  expect(await library.previewOf("ocean")).toBe(`data:image/png;base64,${PNG.toString("base64")}`);
  // --card holds markup instead of a colour, to show that such a value does not get into the
  // drawing.
  const css = `:root { --primary: 190 80% 35%; --card: <script>; }`;
  // This package has no preview file, which is what makes the library draw one.
  await installer.installFolder(put("other", { "manifest.json": manifest({ id: "lake" }), "skin.css": css }), false);
  const drawing = decodeURIComponent((await library.previewOf("lake")) ?? "");
  expect(drawing).toContain('fill="hsl(190 80% 35%)"');
  expect(drawing).not.toContain("script");
});

test("another wallpaper under the same name has another address", async () => {
  await installer.installFolder(put("source", ocean), false);
  const before = await library.loadCss("ocean");
  // Without a change the address must stay the same, or pages would load the picture anew each
  // time.
  expect(await library.loadCss("ocean")).toBe(before);
  // The sheet keeps its text and only the picture differs, so a new result can come only from the
  // picture's stamp in the address.
  await installer.installFolder(put("source", { ...ocean, "assets/bg.png": Buffer.concat([PNG, PNG]) }), true);
  expect(await library.loadCss("ocean")).not.toBe(before);
});

test("a sheet that somebody changes on the disk is looked at again", async () => {
  await installer.installFolder(put("source", ocean), false);
  expect(await library.loadCss("ocean")).toContain("skin:ocean");
  // Written past the installer, so nobody calls forget. The library has to notice the change by
  // the stamp alone.
  put("skins/ocean", { "skin.css": "a { background: url(https://evil.example) }" });
  // Sets a time far in the past, so that the test does not hang on a write at the same moment as
  // the install.
  utimesSync(join(userDirectory, "ocean/skin.css"), 1, 1);
  expect(await library.loadCss("ocean")).toBeNull();
});

// 404 is for what is well formed but absent, 403 for what may not be asked at all: a file that is
// no picture, or an id with a capital letter.
test.each([
  ["ocean", "assets/bg.png", 200],
  ["ocean", "assets/missing.png", 404],
  ["ocean", "manifest.json", 403],
  ["nobody", "assets/bg.png", 404],
  ["Ocean", "assets/bg.png", 403],
])("a page that asks %s for %s gets %i", async (host, path, status) => {
  await installer.installFolder(put("source", ocean), false);
  expect((await library.answer({ host, path })).status).toBe(status);
});

test("whoever wears a deleted skin gets the dark theme; a path that nobody picked is not read", async () => {
  const desktop = createMemoryDesktop({});
  const chooseTheme = vi.fn();
  createSkins({
    desktop,
    builtinDirectory: join(folder, "builtin"),
    templateDirectory: folder,
    userDirectory,
    // The theme stays on ocean throughout, so deleting that skin has to lead to a call of
    // chooseTheme.
    currentTheme: () => ({ themeMode: "special", themeStyle: "ocean" }),
    chooseTheme,
  }).registerHandlers();
  const { page } = await desktop.windows.open({ address: desktop.schemes.addressOf("app", "") });
  // The folder exists and its package is valid, so the refusal can come only from the path not
  // having been picked in a dialog.
  expect(await page.call("skins:install-folder", put("source", ocean), false)).toMatchObject({ ok: false });
  // Goes around the messages through the installer made in beforeEach, which tells no window. The
  // page should therefore have received one message at the end, that of the deletion.
  await installer.installFolder(put("source", ocean), false);
  expect(await page.call("skins:delete-user", "ocean")).toMatchObject({ ok: true });
  expect(chooseTheme).toHaveBeenCalledWith({ themeMode: "dark", themeStyle: "default" });
  expect(page.received("skins:changed")).toEqual([[{ deletedId: "ocean" }]]);
});

// The third column is the path that comes out or part of the error. My Photo!.JPEG gets small
// letters, a hyphen for the blank and loses its mark; a name of which nothing remains becomes
// wallpaper. A wished name wins over the file's own but must keep the extension that fits the
// picture.
test.each([
  ["My Photo!.JPEG", undefined, "assets/my-photo.jpeg"],
  ["a.jpg", "海（夜）.jpg", "assets/海-夜.jpg"],
  ["！.jpg", undefined, "assets/wallpaper.jpg"],
  ["a.jpg", "photo.png", "应为 .jpg"],
  ["a.jpg", "con.jpg", "Windows 保留设备名"],
])("the wallpaper %s, wished as %s, becomes %s", (name, wished, result) => {
  // Wrapped in a function so that toThrow can call it; called directly, a refused name would end
  // the test before the expectation.
  const wallpaper = () => wallpaperFile({ name, bytes: PNG, mediaType: "image/jpeg" }, wished);
  if (result.startsWith("assets/")) expect(wallpaper().path).toBe(result);
  else expect(wallpaper).toThrow(result);
});
