import type { DesktopWindow, SystemServices } from "@riziro/desktop";

const SYSTEM_SCHEMES = ["http:", "https:", "mailto:"];

/** A page of ours never leaves its address: links to the web open in the system's browser, all others are dropped. */
export function refuseNavigation(window: DesktopWindow, system: Pick<SystemServices, "openExternal">): void {
  window.on("navigation-refused", (address) => {
    if (!URL.canParse(address) || !SYSTEM_SCHEMES.includes(new URL(address).protocol)) return;
    system.openExternal(address).catch((error: unknown) => console.warn("[窗口] 无法打开外部链接:", error));
  });
}
