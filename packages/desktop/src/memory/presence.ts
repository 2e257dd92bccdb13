/*
 * Plays the status icon, shortcuts, power events, time zone changes and the wish to stay awake,
 * all held in one closure. The host registers through the `Presence` methods, and tests set things
 * off with `press`, `happens` and `travels`. Only the icon asks `missing` whether it is available.
 */
import { createListeners } from "../listeners";
import { UnavailableError, type PowerEvent, type Presence, type TrayOptions } from "../runtime";
import type { MissingAbilities } from "./services";

export interface MemoryPresence extends Presence {
  /** What the system's status icon shows now. */
  readonly tray: TrayOptions | undefined;
  /** The user presses these keys; false when nobody listens to them. */
  press(keys: string): boolean;
  /** Keys that another program has. */
  readonly taken: Set<string>;
  happens(event: PowerEvent): void;
  /** Whoever travels has changed the zone of this process before. */
  travels(): void;
  readonly isKeptAwake: boolean;
}

export function createMemoryPresence(missing: MissingAbilities): MemoryPresence {
  const power = createListeners<[event: PowerEvent]>();
  const timeZone = createListeners<[]>();
  const shortcuts = new Map<string, () => void>();
  const taken = new Set<string>();
  // Each `keepAwake` adds its own object, so holders count separately: after two calls and one
  // release the size is 1 and the process is still kept awake. Releasing the same one twice takes
  // nothing from the other.
  const wakers = new Set<object>();
  let tray: TrayOptions | undefined;
  return {
    // A getter, because the variable is replaced by `showTray` and `hide`; a plain property would
    // keep its first value.
    get tray() {
      return tray;
    },
    async showTray(options) {
      const why = missing.get("tray");
      if (why) throw new UnavailableError("tray", why);
      tray = options;
      return { renew() {}, hide: () => (tray = undefined) };
    },
    taken,
    async registerShortcut(keys, run) {
      // Keys that are in use, here or by another program, give undefined instead of an error, and
      // the earlier registration stays.
      if (taken.has(keys) || shortcuts.has(keys)) return undefined;
      shortcuts.set(keys, run);
      return () => void shortcuts.delete(keys);
    },
    press(keys) {
      shortcuts.get(keys)?.();
      return shortcuts.has(keys);
    },
    onPower: power.add,
    onTimeZone: timeZone.add,
    keepAwake() {
      const mine = {};
      wakers.add(mine);
      return () => void wakers.delete(mine);
    },
    get isKeptAwake() {
      return wakers.size > 0;
    },
    happens: (event) => void power.call(event),
    travels: () => void timeZone.call(),
  };
}
