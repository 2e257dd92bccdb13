/**
 * What a browser cannot do with its windows, where the system lets others do it: keep one above all, hide it, let
 * clicks through.
 */
import type { PopupManner } from "../runtime";
import { hasScreenServer, reachesPrograms } from "./linux/x11/connection";
import * as screen from "./linux/x11/windows";
import { windowsOfWindows } from "./windows/floating-windows";

export interface FloatingWindow {
  /** Absent where a hidden window may not come back: then it is closed instead. */
  hide?(): Promise<void>;
  /** Shows it again, in front. */
  show(): Promise<void>;
  letClicksThrough(isLetting: boolean): Promise<void>;
  /** The window has closed. */
  end(): void;
}

export interface WindowKeeper {
  /** A window can be opened ahead, where nobody sees it. */
  readonly opensAhead: boolean;
  /** The windows of our browsers, as the system numbers them. */
  browserWindows(): Promise<number[]>;
  float(window: number, manner?: PopupManner): Promise<FloatingWindow>;
  /** Where each new window takes the keys: the one that has them now. */
  windowInFront?(): number;
  /** Lets a window float that never takes the keys. Where it has taken them they go back to `inFront`. */
  detach(window: number, inFront?: number): Promise<FloatingWindow>;
  pointerPlace(): Promise<{ x: number; y: number }>;
}

/** Undefined where nobody can. */
export function windowKeeper(): WindowKeeper | undefined {
  if (process.platform === "win32") return windowsOfWindows;
  if (!hasScreenServer()) return undefined;
  const { browserWindows, floatWindow, detachWindow, pointerPlace } = screen;
  return { opensAhead: reachesPrograms(), browserWindows, float: floatWindow, detach: detachWindow, pointerPlace };
}
