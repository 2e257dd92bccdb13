/*
 * Turns the current settings into system-wide keys and reports for each id whether its keys took
 * hold. A run gives back the registrations held from the run before, then takes the ids one at a
 * time, works out their keys and asks the presence for them. The releases kept between runs are
 * shared state, so runs are queued and do not overlap.
 */
import { UnavailableError, type Presence, type Release } from "@riziro/desktop";
import {
  globalShortcutIds,
  globalShortcutKeys,
  isGlobalShortcutWanted,
  type GlobalShortcutId,
} from "@riziro/shared/global-shortcuts";
import type { AppSettings } from "@riziro/shared/settings";

interface GlobalShortcutPorts {
  presence: Pick<Presence, "registerShortcut">;
  settings(): Readonly<AppSettings>;
  platform: NodeJS.Platform;
  run: Readonly<Record<GlobalShortcutId, () => void>>;
}

/** Registers the person's keys with the system. The answer says which of them work now. */
export function createGlobalShortcuts({ presence, settings, platform, run }: GlobalShortcutPorts) {
  const registered = new Map<GlobalShortcutId, Release>();
  let last: Promise<unknown> = Promise.resolve();

  function keysOf(id: GlobalShortcutId): string | undefined {
    const { shortcutAccelerators: own = {} } = settings();
    if (!isGlobalShortcutWanted(id, settings())) {
      console.info(`[全局快捷键] 跳过注册: ${id} 未启用`);
      return undefined;
    }
    // An absent entry takes the platform's default, but null means switched off and must not fall
    // back to it, so the test is for undefined alone.
    const keys = own[id] === undefined ? globalShortcutKeys[id][platform === "darwin" ? "mac" : "other"] : own[id];
    if (keys === null) console.info(`[全局快捷键] 跳过注册: ${id} 已被用户禁用`);
    return keys || undefined;
  }

  async function register(id: GlobalShortcutId): Promise<boolean> {
    const keys = keysOf(id);
    if (!keys) return false;
    try {
      const release = await presence.registerShortcut(keys, run[id]);
      if (release) registered.set(id, release);
      if (release) console.info(`[全局快捷键] 注册成功: ${id} → ${keys}`);
      else console.warn(`[全局快捷键] 注册失败（可能被占用）: ${id} → ${keys}`);
      return release !== undefined;
    } catch (error) {
      // A throw ends as false here, so one refused id does not keep the ids after it from being
      // tried.
      if (error instanceof UnavailableError) console.warn(`[全局快捷键] ${error.message}`);
      else console.error(`[全局快捷键] 注册异常: ${id} → ${keys}`, error);
      return false;
    }
  }

  async function registerAll(): Promise<Record<string, boolean>> {
    // Released first, so that keys this program holds itself are free when the new settings ask
    // for them again.
    for (const release of registered.values()) release();
    registered.clear();
    const answers: Record<string, boolean> = {};
    for (const id of globalShortcutIds) answers[id] = await register(id);
    return answers;
  }

  return {
    /** One registration after the other, or two of them would take each other's keys for those of another program. */
    registerAll(): Promise<Record<string, boolean>> {
      // Given for both outcomes, so a failed run does not block the next. Settings are read once
      // the run starts, so a queued one sees the latest.
      const all = last.then(registerAll, registerAll);
      last = all;
      return all;
    },
  };
}
