/** Pages of plugins that nobody sees: agents use their tools, also while no window is open. */
import type { DesktopRuntime } from "@riziro/desktop";
import { PluginHostError } from "../operations/plugin-host-error";
import type { PluginPageView, PluginViews } from "./views";

const VIEW = { width: 1024, height: 768 };
/** The browser for such pages may have to start first. */
const OPENING_MS = 30_000;

interface UnseenPage {
  view: Promise<PluginPageView>;
  /** Closes it, wherever it is with opening. */
  end: AbortController;
  users: number;
  isStuck: boolean;
}

export type UnseenPages = ReturnType<typeof createUnseenPages>;

export function createUnseenPages({
  hiddenPages,
  schemes,
  views,
}: Pick<DesktopRuntime, "hiddenPages" | "schemes"> & { views: PluginViews }) {
  const pages = new Map<string, UnseenPage>();

  function open(pluginId: string, pageId: string): UnseenPage {
    const wanted = new URLSearchParams({ window: "plugin-page", surface: "tool", plugin: pluginId, page: pageId });
    const end = new AbortController();
    const late = setTimeout(() => end.abort(), OPENING_MS);

    async function openView(): Promise<PluginPageView> {
      try {
        const content = { address: `${schemes.addressOf("app", "")}?${wanted}` };
        const view = await views.firstIn(await hiddenPages.open({ content, view: VIEW, signal: end.signal }));
        // The window around it would open another, with the rights of now. Nobody waits for that one.
        view.ended.addEventListener("abort", () => end.abort());
        if (view.ended.aborted) end.abort();
        return view;
      } catch (error) {
        end.abort();
        throw new Error("插件工具页面未能打开", { cause: error });
      } finally {
        clearTimeout(late);
      }
    }
    return { view: openView(), end, users: 0, isStuck: false };
  }

  return {
    /** Gives `run` the page in which the plugin's tools run, opened if need be. */
    async use<Result>(pluginId: string, pageId: string, run: (view: PluginPageView) => Promise<Result>) {
      const key = `${pluginId}:${pageId}`;
      let page = pages.get(key);
      if (!page || page.isStuck || page.end.signal.aborted) pages.set(key, (page = open(pluginId, pageId)));
      page.users++;
      try {
        return await run(await page.view);
      } catch (error) {
        // The page may hang, and the next call gets one that does not.
        page.isStuck ||= error instanceof PluginHostError && error.code === "PLUGIN_REQUEST_TIMEOUT";
        throw error;
      } finally {
        page.users--;
        // Any other stays, with its login and what it remembers, until the plugin changes or goes.
        if (page.isStuck && page.users === 0) page.end.abort();
      }
    },
  };
}
