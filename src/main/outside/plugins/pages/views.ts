/** The pages of plugins that are open now, each a frame in a page of ours: a window, or one that nobody sees. */
import { randomUUID } from "node:crypto";
import type { DesktopWindow, HiddenPageRequest, PageRequest } from "@riziro/desktop";
import type { PluginViewInstance } from "@riziro/shared/messages";
import type { PluginPagePushes, PluginPagePushName, PluginPageReference } from "@riziro/shared/plugins";
import { PluginHostError } from "../operations/plugin-host-error";

export interface PluginPageView {
  readonly id: string;
  readonly pluginId: string;
  readonly pageId: string;
  readonly instance: PluginViewInstance;
  /** Undefined where nobody sees it. */
  readonly window: DesktopWindow | undefined;
  /** What the frame shows now: it may go to another page of the plugin, or load anew. */
  readonly document: PluginDocument;
  /** Its reason is a `PluginHostError`. */
  readonly ended: AbortSignal;
  /** When the person has last clicked in it and it then asked for something. */
  lastClick: number;
  /** What its tab was opened for, last. */
  readonly reference: PluginPageReference | null;
  /** Another document begins, and what the one before it has asked for ends. */
  begin(): void;
  tell<Name extends PluginPagePushName>(name: Name, ...payload: PluginPagePushes[Name]): void;
}

export interface PluginDocument {
  /** Its reason is a `PluginHostError`. */
  readonly ended: AbortSignal;
}

/** The page of ours around the frame. */
type AnyPageRequest = PageRequest | HiddenPageRequest;
const holderOf = (request: AnyPageRequest) => ("window" in request ? request.window : request.page);
type Holder = ReturnType<typeof holderOf>;

interface OpenView extends PluginPageView {
  readonly holder: Holder;
  readonly pageLoad: string;
  document: PluginDocument;
  end(reason: PluginHostError): void;
}

export type PluginViews = ReturnType<typeof createPluginViews>;

export function createPluginViews() {
  const views = new Map<string, OpenView>();
  const references = new Map<string, PluginPageReference>();
  /** Who has been asked to tell when it closes, and the first view in it. */
  const holders = new Map<Holder, PromiseWithResolvers<PluginPageView>>();

  const keyOf = (pluginId: string, pageId: string, instance: PluginViewInstance) =>
    JSON.stringify([pluginId, pageId, instance.kind, instance.kind === "tab" ? instance.sessionId : undefined]);
  const endWhere = (isMeant: (view: OpenView) => boolean, reason = pageClosed()) =>
    [...views.values()].filter(isMeant).forEach((view) => view.end(reason));

  function follow(holder: Holder): PromiseWithResolvers<PluginPageView> {
    const known = holders.get(holder);
    if (known) return known;
    const first = Promise.withResolvers<PluginPageView>();
    first.promise.catch(() => {}); // Nobody may wait for it.
    holders.set(holder, first);
    const closed = () => {
      holders.delete(holder);
      first.reject(pageClosed());
      endWhere((view) => view.holder === holder);
    };
    if ("onClosed" in holder) holder.onClosed(closed);
    else holder.on("closed", closed);
    return first;
  }

  return {
    open(
      request: AnyPageRequest,
      { pluginId, pageId, instance }: Pick<PluginPageView, "pluginId" | "pageId" | "instance">,
      pageLoad: string,
    ): PluginPageView {
      const holder = holderOf(request);
      const first = follow(holder);
      // A page that was loaded anew has lost its frames, and says so nowhere else.
      endWhere((view) => view.holder === holder && view.pageLoad !== pageLoad);
      const id = randomUUID();
      const controller = new AbortController();
      let shown = new AbortController();
      let hasBegun = false;
      const view: OpenView = {
        id,
        pluginId,
        pageId,
        instance,
        holder,
        pageLoad,
        ended: controller.signal,
        window: "window" in request ? request.window : undefined,
        document: { ended: shown.signal },
        lastClick: 0,
        begin() {
          if (hasBegun) {
            shown.abort(pageClosed());
            shown = new AbortController();
            view.document = { ended: shown.signal };
          }
          hasBegun = true;
        },
        get reference() {
          return references.get(keyOf(pluginId, pageId, instance)) ?? null;
        },
        tell: (name, ...payload) => holder.send("plugin:page-push", id, name, payload),
        end(reason) {
          if (!views.delete(id)) return;
          holder.send("plugin:view-ended", id);
          shown.abort(reason);
          controller.abort(reason);
        },
      };
      views.set(id, view);
      first.resolve(view);
      return view;
    },

    /** Rejects when the page closes before a view opens in it. */
    firstIn: (holder: Holder): Promise<PluginPageView> => follow(holder).promise,

    /** Only the page around a frame speaks for it. */
    of(request: AnyPageRequest, id: string): PluginPageView | undefined {
      const view = views.get(id);
      return view?.holder === holderOf(request) ? view : undefined;
    },

    close(request: AnyPageRequest, id: string): void {
      endWhere((view) => view.id === id && view.holder === holderOf(request));
    },

    /** What `reason` says is what its requests end with. */
    endPlugin(pluginId: string, reason?: PluginHostError): void {
      endWhere((view) => view.pluginId === pluginId, reason);
    },

    all: (): readonly PluginPageView[] => [...views.values()],

    /** From now on the page is about this; null is nothing in particular. */
    refer(pluginId: string, pageId: string, reference: PluginPageReference | null): void {
      const instance = { kind: "tab", ...(reference && { sessionId: reference.sessionId }) } as const;
      const key = keyOf(pluginId, pageId, instance);
      if (reference) references.set(key, reference);
      else references.delete(key);
    },
  };
}

const pageClosed = () => new PluginHostError("PLUGIN_PAGE_CLOSED", "插件请求已取消（插件页面已关闭）");
