/*
 * Pins down how manifests and engine ranges are read. One test feeds an untidy manifest and
 * expects the tidy form, a table lists manifests that must be refused with a part of the message,
 * and two more cover version ranges. The small builders start from a manifest that is accepted, so
 * each refusal comes from the one thing a row changes.
 */
import { expect, test } from "vitest";
import { readManifest } from ".";
import { satisfiesEngineRange } from "./engine-range";

const page = { id: "main", title: "主页", entry: "index.html" };
/**
 * Changes replace whole top-level fields: a row that gives contributes must bring its own pages,
 * as nothing is merged below that level.
 */
const plugin = (changes: object = {}) => ({
  schemaVersion: 1,
  id: "com.example.notes",
  name: "笔记",
  version: "1.0.0",
  contributes: { pages: [page] },
  ...changes,
});
const withPage = (changes: object) => plugin({ contributes: { pages: [{ ...page, ...changes }] } });
const tool = { id: "count", title: "数", description: "数字数", pageId: "main", parameters: {} };
/**
 * Brings the permission along, so that a refusal is about the origin itself and not about the
 * missing network.fetch.
 */
const network = (...origins: string[]) => plugin({ permissions: ["network.fetch"], network: { origins } });

test("a manifest is read in one form, whatever its author has written", () => {
  const written = plugin({
    id: " COM.Example.Notes ",
    unknown: true,
    permissions: ["agent.tools", "agent.tools"],
    workspaceScopes: [{ workspaceId: " w ", prefixes: [" notes//a/ ", "notes/a", "👩‍💻 工作.md"] }],
    contributes: {
      tools: [tool],
      messageActions: [{ id: "count", title: "数一数", pageId: "main" }],
      pages: [
        {
          ...page,
          entry: ".\\pages\\index.HTML",
          placements: ["tab", "tab", "sidebar"],
          floatingWindow: { width: 10, height: 5000, minWidth: 100.4, frame: true },
        },
      ],
    },
  });
  // The unknown field is gone, repeated permissions and placements are kept once, and both
  // spellings of notes/a have become one prefix. Sizes are moved into 48 to 1920 and rounded: 10
  // gives 48, 5000 gives 1920, 100.4 gives 100.
  expect(readManifest(written, "1.5.3")).toEqual({
    ...plugin(),
    permissions: ["agent.tools"],
    workspaceScopes: [{ workspaceId: "w", prefixes: ["notes/a", "👩‍💻 工作.md"] }],
    contributes: {
      tools: [tool],
      messageActions: [{ id: "count", title: "数一数", pageId: "main" }],
      pages: [
        {
          ...page,
          entry: "pages/index.HTML",
          placements: ["tab", "sidebar"],
          floatingWindow: { width: 48, height: 1920, minWidth: 100, frame: true },
        },
      ],
    },
  });
  // A contribution other than a page is enough, and no empty pages list is added to the result.
  const policy = { id: "hours", kind: "model-routing.rules.v1" };
  expect(readManifest(plugin({ contributes: { modelRoutingPolicies: [policy] } }), "1.0.0").contributes).toEqual({
    modelRoutingPolicies: [policy],
  });
});

// Messages are compared as substrings, so a row names only the telling part. The 21 pages have
// different ids, which leaves their number as the only fault.
test.each<[unknown, string]>([
  [[], "plugin.json 必须是 JSON 对象"],
  [plugin({ schemaVersion: "1" }), "仅支持 schemaVersion 1"],
  [plugin({ id: "notes" }), "小写反向域名"],
  [plugin({ id: "con.example" }), "小写反向域名"],
  [plugin({ name: " " }), "插件 name"],
  [plugin({ version: "1.0" }), "semver"],
  [plugin({ permissions: ["root"] }), "不支持的权限"],
  [plugin({ contributes: { pages: [] } }), "至少需要贡献"],
  [plugin({ contributes: { pages: [page, page] } }), "插件页面 id 不能重复"],
  [plugin({ contributes: { pages: Array.from({ length: 21 }, (_, id) => ({ ...page, id: `p${id}` })) } }), "20 个页面"],
  [withPage({ id: "" }), "页面 id 非法：(empty)"],
  [withPage({ entry: "../index.html" }), "必须位于插件目录内"],
  [withPage({ entry: "/index.html" }), "必须位于插件目录内"],
  [withPage({ entry: "a//index.html" }), "不受支持的路径字符"],
  [withPage({ entry: "index.js" }), "必须是 HTML 文件"],
  [withPage({ icon: "icon.bmp" }), "必须是图片文件"],
  [withPage({ placements: ["menu"] }), "未知 placement"],
  [withPage({ floatingWindow: { width: "10" } }), "floatingWindow.width 必须是有限数字"],
  [plugin({ contributes: { pages: [page], tools: [tool] } }), "工具贡献需要 agent.tools 权限"],
  [plugin({ contributes: { pages: [page], tools: [{ ...tool, pageId: "x" }] } }), "不存在的页面：x"],
  [plugin({ network: { origins: ["https://a.example"] } }), "网络域名需要 network.fetch 权限"],
  [network("https://a.example/"), "精确 HTTPS origin"],
  [network("https://a.example:443"), "精确 HTTPS origin"],
  [network("http://a.example"), "精确 HTTPS origin"],
  [plugin({ workspaceScopes: [{ workspaceId: "w" }, { workspaceId: "w", prefixes: [] }] }), "workspaceScopes 不能重复"],
  [plugin({ workspaceScopes: [{ workspaceId: "w", prefixes: ["a/../b"] }] }), "必须是相对路径"],
  [plugin({ engines: { riziro: ">=2.0.0" } }), "插件不支持当前 Riziro 版本 1.5.3（要求 >=2.0.0）"],
  [plugin({ homepage: "http://a.example" }), "homepage 必须使用 HTTPS"],
])("refuses a manifest (%#)", (manifest, message) => {
  expect(() => readManifest(manifest, "1.5.3")).toThrow(message);
});

// Order counts here: after "<1.0.0" has failed, the nonsense behind it no longer matters and the
// answer is false. With the nonsense first, as in the next table, it throws.
test.each([
  [">=1.2.0 <2.0.0", true],
  ["<1.0.0 nonsense", false],
  ["1.5.3", true],
  [">1.5.3", false],
])("whether 1.5.3 meets %s", (range, expected) => expect(satisfiesEngineRange(range, "1.5.3")).toBe(expected));

// The last one repeats a version that alone would be met, and is still refused at 54 characters.
test.each(["nonsense <1.0.0", "", "1.5.3 ".repeat(9)])("%j is no range", (range) =>
  expect(() => satisfiesEngineRange(range, "1.5.3")).toThrow(),
);
