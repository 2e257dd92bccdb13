/** What a page can do with its own small window. It can move it, but not make it larger. */
import { isRecord } from "@riziro/shared";
import { isPlacementDeclared, type InputOf, type PluginPageContribution, type ResultOf } from "@riziro/shared/plugins";
import * as z from "zod";
import type { FloatingPages } from "../pages/floating";
import type { Operation, OperationTable } from "./operation";
import { PluginHostError } from "./plugin-host-error";

type FloatingOperationName = Extract<keyof OperationTable, `window.floating.${string}`>;

/**
 * Every row goes through `row`, which hands it the plugin and the declared page behind the asking
 * view. No input names a window, so a page reaches its own and no other.
 */
export function createFloatingOperations(floating: FloatingPages): Pick<OperationTable, FloatingOperationName> {
  return {
    "window.floating.open": row((id, page) => floating.show(id, page)),
    "window.floating.show": row(async (id, page) => {
      // The answer waits for the window: if showing it fails, the page gets the failure and no
      // `visible: true`.
      await floating.show(id, page);
      return { visible: true };
    }),
    "window.floating.hide": row(async (id, page) => {
      await floating.hide(id, page.id);
      return { visible: false };
    }),
    "window.floating.close": row(async (id, page) => {
      await floating.close(id, page.id);
      return { closed: true };
    }),
    "window.floating.is-visible": row((id, page) => ({ visible: floating.isVisible(id, page.id) })),
    "window.floating.get-bounds": row((id, page) => floating.bounds(id, page.id)),
    // These two say in their own words what is wrong.
    "window.floating.set-bounds": row((id, page, to) => {
      if (!isRecord(to)) throw refusal("窗口位置参数必须是对象");
      // This looks at keys, not values, so `{ x: 10, width: 300 }` is refused as a whole, and so
      // is a `width` that is undefined.
      if (Object.keys(to).some((key) => key !== "x" && key !== "y")) throw refusal("悬浮窗口只允许设置位置（x/y）");
      for (const [key, value] of Object.entries(to)) {
        // Strings such as "10", NaN and Infinity are refused. An undefined coordinate passes, so
        // `{ x: 10 }` and even `{}` reach `floating.move`.
        if (value !== undefined && !Number.isFinite(value)) throw refusal(`窗口位置 ${key} 必须是有限数字`);
      }
      return floating.move(id, page.id, to);
    }, z.any()),
    "window.floating.set-ignore-mouse-events": row(async (id, page, wanted) => {
      // Truthy values do not count: "yes" or 1 is refused rather than converted.
      if (!isRecord(wanted) || typeof wanted.ignore !== "boolean") {
        throw refusal("鼠标穿透参数必须是 { ignore: boolean }");
      }
      await floating.letClicksThrough(id, page.id, wanted.ignore);
      return { ignoreMouseEvents: wanted.ignore };
    }, z.any()),
  };
}

/**
 * Builds one row of the table. Without a schema of its own a row takes `z.void()`, which refuses
 * every payload but undefined.
 */
const row = <Name extends FloatingOperationName>(
  run: (
    pluginId: string,
    page: PluginPageContribution,
    input: InputOf<Name>,
  ) => ResultOf<Name> | Promise<ResultOf<Name>>,
  input: z.ZodType = z.void(),
): Operation<Name> => ({
  permission: "window.floating",
  input: input as z.ZodType<InputOf<Name>>,
  run(input, { plugin: { manifest }, view }) {
    // The page is looked up in the manifest by the id of the view, never by anything the page has
    // sent. A page that is not found and one that does not declare the floating placement get the
    // same refusal.
    const page = manifest.contributes.pages?.find(({ id }) => id === view.pageId);
    if (page && isPlacementDeclared(page, "floating")) return run(manifest.id, page, input);
    throw new PluginHostError("PLUGIN_PERMISSION_DENIED", "插件页面未声明悬浮窗口入口");
  },
});

const refusal = (message: string) => new PluginHostError("PLUGIN_INVALID_ARGUMENT", message);
