/** What our own pages ask about plugins, for the person and for the frames that they hold. */
import { mkdir } from "node:fs/promises";
import { extname } from "node:path";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { PluginListEntry, PluginOperationResult, PluginViewInstance } from "@riziro/shared/messages";
import { isPlacementDeclared, type PluginPageContribution, type PluginPagePlacement } from "@riziro/shared/plugins";
import * as z from "zod";
import type { Credentials } from "./credentials";
import type { Grants } from "./grants";
import { askPerson, type PersonPorts } from "./grants/ask-person";
import { rightsRevoked, type PluginHostError } from "./operations";
import {
  ICON_TYPES,
  isPagePreference,
  readPackageFile,
  withoutPackage,
  type createPluginChanges,
  type Plugin,
  type PluginLibrary,
} from "./packages";
import type { createPageRequests } from "./pages/requests";
import type { PluginPageView, PluginViews } from "./pages/views";
import type { Routing } from "./routing";
import { toolServerOf } from "./tools";

/**
 * The caller shares these objects with the rest of the plugin host. `views` and `requests` must be
 * the same ones that the other parts use, or the handlers would not find the pages that are open.
 */
interface PluginHandlersPorts extends Pick<PersonPorts, "nameOfWorkspace"> {
  desktop: Pick<DesktopRuntime, "messages" | "schemes" | "dialogs" | "system">;
  folder: string;
  library: PluginLibrary;
  changes: ReturnType<typeof createPluginChanges>;
  grants: Grants;
  views: PluginViews;
  /** Shows what it wants to show from the start. */
  begin(pluginId: string): Promise<void>;
  /** Ends all that runs of a plugin, and closes its windows. */
  stop(pluginId: string, reason?: PluginHostError): void;
  requests: ReturnType<typeof createPageRequests>;
  credentials: Credentials;
  routing: Routing;
  changed(): void;
  mainWindow(): DesktopWindow | undefined;
}

const LARGEST_ICON = 1024 * 1024;

const referenceSchema = z.object({
  kind: z.enum(["chat", "agent"]),
  sessionId: z.string().min(1).max(200),
  messageId: z.string().min(1).max(200).optional(),
  selection: z.string().max(100_000).optional(),
});
/**
 * Strict objects refuse unknown fields, so only a "tab" can name a session. The id is trimmed
 * before it is measured, which makes one of spaces alone too short.
 */
const instanceSchema: z.ZodType<PluginViewInstance> = z.union([
  z.strictObject({ kind: z.literal("tab"), sessionId: z.string().trim().min(1).max(200).optional() }),
  z.strictObject({ kind: z.literal("tool") }),
  z.strictObject({ kind: z.literal("floating") }),
]);

/**
 * For handlers that answer with a `PluginOperationResult`: bad arguments come back as a result
 * there, while the other handlers throw through `assert`.
 */
const refused = (message: string): PluginOperationResult => ({ ok: false, status: "error", message });
/**
 * Tests at run time what the parameter types only promise.
 */
const areTexts = (...values: readonly unknown[]) => values.every((value) => typeof value === "string");
function assert(isFine: boolean, message: string): asserts isFine {
  if (!isFine) throw new Error(message);
}

/**
 * Each handler checks its arguments before it touches anything. Those that change grants or
 * credentials call `changed` themselves; installing, enabling and removing go through `changes`,
 * which is given the same callback when it is made.
 */
export function registerPluginHandlers(ports: PluginHandlersPorts): void {
  const { desktop, folder, library, changes, grants, credentials, routing, views, requests } = ports;
  const { begin, stop, changed, mainWindow, nameOfWorkspace } = ports;
  const { messages, schemes, dialogs, system } = desktop;
  /** What a person has picked. A page alone never decides what is read. */
  const chosenPaths = new Set<string>();

  // Stricter than `findPage`: the plugin must be enabled too. The entry point is checked only if
  // the caller names one.
  async function pageOf(pluginId: string, pageId: string, placement?: PluginPagePlacement) {
    const plugin = await library.read(pluginId);
    assert(plugin?.enabled === true, "插件不存在或未启用");
    const page = findPage(plugin, pageId);
    assert(!placement || isPlacementDeclared(page, placement), "插件页面未声明此入口");
    return page;
  }

  messages.handle("plugin:list", async (): Promise<PluginListEntry[]> => {
    const plugins = await library.list();
    // `ofPlugin` needs the whole plugin, because it compares the content of the package with the
    // one allowed. The page gets the entry without the package.
    return plugins.map((plugin) => ({
      ...withoutPackage(plugin),
      ...grants.ofPlugin(plugin),
      enteredCredentials: credentials.entered(plugin.manifest),
      toolServer: toolServerOf(plugin.manifest.id),
    }));
  });
  messages.handle("plugin:list-unreadable", library.unreadable);
  messages.handle("plugin:select-package", async ({ window }, kind) => {
    assert(kind === "zip" || kind === "folder", "插件包选择类型非法");
    const [path = null] = await dialogs.openFiles({
      window,
      ...(kind === "folder"
        ? { title: "选择 Riziro 插件目录", directories: true }
        : { title: "选择 Riziro 插件 ZIP", filters: [{ name: "Riziro 插件包", extensions: ["zip"] }] }),
    });
    // This is what makes a path installable. It stays in the set after an install, so a second
    // call with `replace` can use the same choice.
    if (path !== null) chosenPaths.add(path);
    return path;
  });
  /** Nobody waits for its windows. */
  function begun(result: PluginOperationResult): PluginOperationResult {
    // Not awaited, so the answer does not wait for windows. `begin` catches its own errors, so
    // nothing is left unhandled.
    if (result.ok && result.plugin) void begin(result.plugin.manifest.id);
    return result;
  }
  messages.handle("plugin:install", async (_, path, replace) => {
    if (!areTexts(path) || ![undefined, true, false].includes(replace)) return refused("插件安装参数非法");
    return chosenPaths.has(path) ? begun(await changes.install(path, replace)) : refused("插件包路径不存在");
  });
  messages.handle("plugin:set-enabled", async (_, id, enabled) => {
    if (!areTexts(id) || typeof enabled !== "boolean") return refused("插件状态参数非法");
    // Its pages end before the change is tried, so they stay closed even if that fails.
    if (!enabled) stop(id);
    // A successful switch-off may pass through `begun` as well. That opens nothing: `begin` asks
    // the grants first, and they refuse a disabled plugin.
    return begun(await changes.setEnabled(id, enabled));
  });
  messages.handle("plugin:remove", async (_, id) => {
    if (!areTexts(id)) return refused("插件 ID 非法");
    stop(id);
    return changes.remove(id);
  });
  messages.handle("plugin:set-page-placement", (_, id, pageId, preference) =>
    areTexts(id, pageId) && (preference === null || isPagePreference(preference))
      ? changes.setPagePlacement(id, pageId, preference)
      : refused("插件入口位置参数非法"),
  );
  messages.handle("plugin:open-folder", async () => {
    // Makes sure that there is a folder to open, even before the first install. One that exists is
    // left as it is, and the mode applies only to a new one.
    await mkdir(folder, { recursive: true, mode: 0o700 });
    await system.openPath(folder);
  });
  messages.handle("plugin:read-page-icon", async (_, id, pageId) => {
    assert(areTexts(id, pageId), "插件页面标识非法");
    // Does not ask whether the plugin is enabled, so the icons of a disabled one can be shown too.
    const plugin = await library.find(id);
    assert(plugin !== undefined, "插件不存在");
    const { icon } = findPage(plugin, pageId);
    const bytes = icon && (await readPackageFile(plugin.package, icon));
    // A page without an icon, a file that gives no bytes and one above 1 MiB all answer null,
    // which is no error. Exactly 1,048,576 bytes still pass.
    if (!bytes || bytes.length > LARGEST_ICON) return null;
    return { mime: ICON_TYPES[extname(icon).toLowerCase()]!, dataBase64: bytes.toString("base64") };
  });

  messages.handle("plugin:authorize", async (_, id) => {
    assert(areTexts(id), "插件 ID 非法");
    const plugin = await library.read(id);
    const window = mainWindow();
    assert(plugin !== undefined && window !== undefined, "插件或主窗口不存在");
    if (!(await askPerson({ dialogs, nameOfWorkspace }, plugin.manifest, window))) return false;
    // The dialogs may stay open for long, and the package can be replaced meanwhile. It is read
    // again, and only the content that the person was shown can be allowed.
    const now = await library.read(id);
    assert(now?.package.content === plugin.package.content, "插件已更新，请重新确认权限");
    // Must be read before `allow`, which settles the grant so that nothing is left to ask. If
    // nothing was open to begin with, the running pages are left alone.
    const { asks } = grants.ofPlugin(now);
    grants.allow(now);
    // The plugin's pages begin anew with what they may do now.
    if (asks) views.endPlugin(id);
    changed();
    void begin(id);
    return true;
  });
  messages.handle("plugin:revoke", (_, id) => {
    assert(areTexts(id), "插件 ID 非法");
    // The grant goes first, so that anything the plugin still asks while its pages are being
    // closed is already refused.
    grants.revoke(id);
    stop(id, rightsRevoked());
    changed();
  });

  messages.handle("plugin:set-credential", async (_, id, credentialId, secret) => {
    assert(areTexts(id, credentialId) && (secret === null || areTexts(secret)), "凭据参数非法");
    const plugin = await library.find(id);
    assert(plugin !== undefined, "插件不存在");
    // Throws for an undeclared id or a malformed secret, and then no change is announced. Null
    // removes the secret.
    credentials.set(plugin.manifest, credentialId, secret);
    changed();
  });
  messages.handle("plugin:routing-get", (_, key) => routing.followedBy(key));
  messages.handle("plugin:routing-set", (_, key, id) => {
    assert(areTexts(key) && (id === null || areTexts(id)), "路由参数非法");
    return routing.follow(key, id);
  });

  messages.handle("plugin:activate", async (_, id, pageId, reference, placement = "tab") => {
    assert(areTexts(id, pageId), "插件页面标识非法");
    assert(["tab", "settings", "sidebar"].includes(placement), "插件页面入口非法");
    // Both null and undefined mean that the page is opened about nothing in particular. Anything
    // else must fit the schema or the call fails.
    const about = reference == null ? null : referenceSchema.parse(reference);
    // The page itself is not used here. The call is made for its errors, before the reference is
    // noted.
    await pageOf(id, pageId, placement);
    // Noted before the open views are told, so that they are told of the new reference and not the
    // one before.
    views.refer(id, pageId, about);
    await tellAbout(id, pageId);
  });
  messages.handle("plugin:open-view", async (request, id, pageId, instance, pageLoad) => {
    assert(areTexts(id, pageId, pageLoad), "插件页面标识非法");
    const { data, success } = instanceSchema.safeParse(instance);
    assert(success, "插件页面实例非法");
    // No entry point is given, so the page only has to exist in an enabled plugin. All checks come
    // before `views.open`, so a refused call leaves no view behind.
    const { entry } = await pageOf(id, pageId);
    const view = views.open(request, { pluginId: id, pageId, instance: data }, pageLoad);
    return { id: view.id, address: schemes.addressOf("riziro-plugin", entry, id) };
  });
  messages.handle("plugin:close-view", (request, viewId) => views.close(request, viewId));
  messages.handle("plugin:page-request", (request, viewId, name, args, isAfterClick) => {
    const view = views.of(request, viewId);
    assert(view !== undefined, "插件页面已关闭");
    // Set before the request runs, so that a row which looks at the last click sees this one.
    if (isAfterClick) view.lastClick = Date.now();
    // Takes own rows only. A name such as "toString" would otherwise be found on the prototype and
    // called.
    const answer = Object.hasOwn(requests.table, name) && requests.table[name as keyof typeof requests.table];
    // The arguments are spread into the call below, so they have to be an array.
    assert(Boolean(answer) && Array.isArray(args), "未知的插件宿主请求");
    return (answer as (view: PluginPageView, ...args: readonly unknown[]) => unknown)(view, ...args);
  });

  // Tells every open view of this page, which may be several or none. One that fails neither holds
  // up the others nor makes the activation fail.
  async function tellAbout(pluginId: string, pageId: string): Promise<void> {
    const meant = views.all().filter((view) => view.pluginId === pluginId && view.pageId === pageId);
    await Promise.allSettled(meant.map(requests.tellContext));
  }
}

/**
 * Throws if the plugin has no such page, or no pages at all, so callers need not test the result.
 */
function findPage({ manifest }: Plugin, pageId: string): PluginPageContribution {
  const page = manifest.contributes.pages?.find(({ id }) => id === pageId);
  assert(page !== undefined, "插件页面不存在");
  return page;
}
