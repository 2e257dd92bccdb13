/** Which window shows the browser of a session. Only that one hears of it and may change it. */
import type { DesktopWindow } from "@riziro/desktop";

export interface OwnersPorts {
  isAppWindow(window: DesktopWindow): boolean;
  /** The window works with whom the session belongs to: this desktop, or a Core. */
  isServedTo(window: DesktopWindow, sessionId: string): boolean;
  /** The windows in which the session has its tab. */
  windowsWith(sessionId: string): readonly DesktopWindow[];
  /** Hears of what nobody else would see. */
  primaryWindow(): DesktopWindow | undefined;
  /** The window was opened for the session, or hears what its agent does. */
  mayClaim(window: DesktopWindow, sessionId: string): boolean;
}

export type Owners = ReturnType<typeof createOwners>;

export function createOwners(ports: OwnersPorts) {
  const owners = new Map<string, DesktopWindow>();

  function ownerOf(sessionId: string): DesktopWindow | undefined {
    const known = owners.get(sessionId);
    const showing = ports.windowsWith(sessionId);
    const owner = known && showing.includes(known) ? known : (showing[0] ?? known);
    if (!owner || owner.isClosed) owners.delete(sessionId);
    else owners.set(sessionId, owner);
    return owners.get(sessionId);
  }

  function assertAppWindow(window: DesktopWindow): void {
    if (!ports.isAppWindow(window)) throw new Error("仅完整应用窗口可以操作受管浏览器。");
  }

  return {
    ownerOf,
    primaryWindow: ports.primaryWindow,
    assertAppWindow,
    /** Refuses a window that has nothing to do with the session. */
    claim(window: DesktopWindow, sessionId: string): void {
      assertAppWindow(window);
      if (!ports.isServedTo(window, sessionId)) throw new Error("浏览器会话不属于当前 Core。");
      const showing = ports.windowsWith(sessionId);
      if (showing.length > 0 && !showing.includes(window)) throw new Error("浏览器会话属于其他窗口。");
      if (showing.length === 0 && ownerOf(sessionId) !== window && !ports.mayClaim(window, sessionId)) {
        throw new Error("窗口尚未取得浏览器会话归属。");
      }
      owners.set(sessionId, window);
    },
    forget: (sessionId: string) => void owners.delete(sessionId),
  };
}
