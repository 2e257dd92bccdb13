import type { DesktopApi } from "@riziro/shared/messages";

declare global {
  interface Window {
    /** Set by the bridge script before any code of the page runs. */
    readonly desktopAPI: DesktopApi;
  }
}

/** The page's only way to the host. */
export const { desktopAPI } = window;
