/*
 * Lets `page.evaluate` callbacks call `window.desktopAPI` with checked types; declares nothing at
 * runtime.
 */
import type { DesktopApi } from "@riziro/shared/messages";

declare global {
  interface Window {
    readonly desktopAPI: DesktopApi;
  }
}
