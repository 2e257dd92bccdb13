import type { SkinInfo } from "@riziro/shared/messages";
import type { createStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { selectedSkinId } from "./theme-rules";
import { skinsAtom, themeModeAtom, themeStyleAtom } from "./theme-state";

type Store = ReturnType<typeof createStore>;

/** Loads the installed skins and follows their changes. A page that cannot learn them has none. */
export function followSkins(store: Store): () => void {
  let isFirst = true;
  return followHost<readonly SkinInfo[]>({
    name: "皮肤",
    load: desktopAPI.getSkins,
    subscribe: (_, reload) => desktopAPI.onSkinsChanged(reload),
    take(skins) {
      if (isFirst) store.set(skinsAtom, skins);
      else void takeNewSkins(store, skins);
      isFirst = false;
    },
  });
}

/** Whoever wore a skin that was deleted gets another theme from the host. */
async function takeNewSkins(store: Store, skins: readonly SkinInfo[]): Promise<void> {
  store.set(skinsAtom, skins);
  const selected = selectedSkinId({ mode: store.get(themeModeAtom), style: store.get(themeStyleAtom) });
  if (skins.some(({ id }) => id === selected)) await loadSkinStyles(selected!, { force: true });
}

/** Looks at the disk again, where people may have changed a skin by hand. */
export async function refreshSkins(store: Store): Promise<void> {
  await takeNewSkins(store, await desktopAPI.refreshSkins());
}

const styleElementId = "skin-css";
let latestLoad = 0;

/** Puts a skin's style sheet into the document. When loads overlap, only the latest one touches it. */
export async function loadSkinStyles(id: string, { force = false } = {}): Promise<void> {
  const load = ++latestLoad;
  const present = document.getElementById(styleElementId);
  if (!force && present?.dataset.skinId === id && present.textContent) return;

  const styles = await desktopAPI.getSkinCss(id).catch(() => null);
  if (load !== latestLoad) return;
  if (!styles) {
    present?.remove();
    document.documentElement.classList.remove(`skin-${id}`);
    return;
  }
  const element = document.getElementById(styleElementId) ?? document.createElement("style");
  element.id = styleElementId;
  element.dataset.skinId = id;
  element.textContent = styles;
  document.head.append(element);
  // An earlier load may have failed and taken the mark away.
  document.documentElement.classList.toggle(`skin-${id}`, true);
}

export function removeSkinStyles(): void {
  latestLoad++;
  document.getElementById(styleElementId)?.remove();
}
