/** Windows hear only of the data with which they work: this desktop's, or that of their Core. */
import type { PageMessages } from "@riziro/desktop";
import { messageCatalog } from "@riziro/shared/messages";
import type { CoreTargets } from "../selection";

/** Returns how a Core's news are told. */
export function keepNewsApart(messages: PageMessages, targets: CoreTargets): <Told>(tell: () => Told) => Told {
  let isOfCore = false;
  messages.tellOnly((windowId, name, [first]) => {
    if (!messageCatalog[name].core || isCatalogNews(first)) return true;
    return isOfCore === (targets.selection(windowId).owner !== "desktop");
  });
  return (tell) => {
    isOfCore = true;
    try {
      return tell();
    } finally {
      isOfCore = false;
    }
  };
}

/** Channels, prompts and the like are this desktop's for every window, and travel with what runs tell. */
const isCatalogNews = (payload: unknown): boolean =>
  (payload as { payload?: { kind?: string } } | undefined)?.payload?.kind === "catalog_invalidation";
