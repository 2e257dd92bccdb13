/** Pages of plugins that nobody sees: agents use their tools, also while no window is open. */
import type { DesktopRuntime, HiddenPage } from "@riziro/desktop";
import type { PluginPageView, PluginViews } from "./views";

const VIEW = { width: 1024, height: 768 };
/** So long after its last use a page ends. */
const IDLE_MS = 5 * 60_000;

interface UnseenPage {
  page: HiddenPage;
  view: PluginPageView;
  idle?: NodeJS.Timeout;
}

export type UnseenPages = ReturnType<typeof createUnseenPages>;

export function createUnseenPages({
  hiddenPages,
  schemes,
  views,
}: Pick<DesktopRuntime, "hiddenPages" | "schemes"> & { views: PluginViews }) {
  const opened = new Map<string, Promise<UnseenPage>>();

  async function open(pluginId: string, pageId: string): Promise<UnseenPage> {
    const wanted = new URLSearchParams({ window: "plugin-page", surface: "tool", plugin: pluginId, page: pageId });
    const page = await hiddenPages.open({
      content: { address: `${schemes.addressOf("app", "")}?${wanted}` },
      view: VIEW,
    });
    return { page, view: await views.firstIn(page) };
  }

  return {
    /** The page in which the tools run, opened if need be. It is another one when that before has ended. */
    async use<Result>(pluginId: string, pageId: string, run: (view: PluginPageView) => Promise<Result>) {
      const key = `${pluginId}:${pageId}`;
      const last = await opened.get(key)?.catch(() => undefined);
      if (!last || last.view.ended.aborted) {
        last?.page.close();
        opened.set(key, open(pluginId, pageId));
      }
      const unseen = await opened.get(key)!;
      clearTimeout(unseen.idle);
      try {
        return await run(unseen.view);
      } finally {
        clearTimeout(unseen.idle);
        unseen.idle = setTimeout(() => unseen.page.close(), IDLE_MS).unref();
      }
    },
  };
}
