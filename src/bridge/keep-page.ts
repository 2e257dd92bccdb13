import { isBrowserKey } from "./browser-keys";

/** Keeps the page in its window: a browser would leave it for a link, a dropped file or a key. */
export function keepPage(platform: string, refuse: (address: string) => void): void {
  navigation.addEventListener("navigate", (event) => {
    const staysHere =
      event.destination.sameDocument || event.navigationType === "reload" || event.downloadRequest !== null;
    if (staysHere || !event.cancelable) return;
    event.preventDefault();
    refuse(event.destination.url);
  });

  // What would open a window of its own does not navigate this one.
  window.open = (address) => {
    if (address) refuse(new URL(address, location.href).href);
    return null;
  };
  window.addEventListener("click", refuseNewWindow);
  window.addEventListener("auxclick", refuseNewWindow);

  function refuseNewWindow(event: MouseEvent): void {
    const link = event.composedPath().find((target) => target instanceof HTMLAnchorElement);
    if (event.defaultPrevented || !link?.href || link.hasAttribute("download")) return;
    const opensWindow = event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey;
    if (!opensWindow && (link.target === "" || link.target === "_self")) return;
    event.preventDefault();
    refuse(link.href);
  }

  window.addEventListener("keydown", (event) => isBrowserKey(event, platform) && preventUnseen(event), true);

  window.addEventListener("dragover", (event) => bringsFiles(event) && preventUnseen(event), true);
  window.addEventListener("drop", (event) => bringsFiles(event) && preventUnseen(event), true);
  window.addEventListener("dragover", (event) => {
    if (bringsFiles(event) && !event.defaultPrevented) event.dataTransfer!.dropEffect = "none";
  });
}

function bringsFiles(event: DragEvent): boolean {
  // A file input takes a drop by itself.
  const isInput = event.target instanceof HTMLInputElement && event.target.type === "file";
  return !isInput && event.dataTransfer?.types.includes("Files") === true;
}

/**
 * Prevents what the browser would do, before any code of the page could stop the event on its way to us. The page's
 * own listeners still find the event as if nobody had prevented anything, since they use that to agree among themselves.
 */
function preventUnseen(event: Event): void {
  event.preventDefault();
  let isPrevented = false;
  Object.defineProperties(event, {
    defaultPrevented: { get: () => isPrevented },
    preventDefault: { value: () => (isPrevented = true) },
  });
}
