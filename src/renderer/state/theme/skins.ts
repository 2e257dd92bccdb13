import type { createStore } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { selectedSkinId } from "./theme-rules";
import { chooseTheme } from "./theme-settings";
import { skinsAtom, themeModeAtom, themeStyleAtom } from "./theme-state";

type Store = ReturnType<typeof createStore>;

/** Loads the installed skins and follows their changes. A page that cannot learn them has none. */
export function followSkins(store: Store): () => void {
  void loadSkins(store);
  return desktopAPI.onSkinsChanged((change) => {
    takeChange(store, change).catch((error: unknown) => console.error("[皮肤] 更新失败:", error));
  });
}

async function takeChange(store: Store, { deletedId }: { deletedId?: string }): Promise<void> {
  await loadSkins(store);
  const selected = selectedSkinId({ mode: store.get(themeModeAtom), style: store.get(themeStyleAtom) });
  if (selected === null) return;
  if (selected === deletedId) {
    await chooseTheme(store, { themeMode: "dark", themeStyle: "default" });
  } else if (store.get(skinsAtom)?.some(({ id }) => id === selected)) {
    await loadSkinStyles(selected, { force: true });
  }
}

async function loadSkins(store: Store): Promise<void> {
  store.set(skinsAtom, await desktopAPI.getSkins().catch(() => []));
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
