/** The proxy that the user chose, found anew for every request: a change counts at once. */
import type { Registry } from "@riziro/desktop/processes";
import type { ProxySettings, SystemProxyResult } from "@riziro/shared/messages";
import { readProxyAddress, withoutProxyLogin, withoutProxyPassword } from "@riziro/shared/providers";
import type { SecretBox } from "@riziro/storage/secrets";
import type { RunCommand } from "../system-program";
import { isExcepted } from "./exceptions";
import { createProxySettings } from "./proxy-settings";
import { detectSystemProxy } from "./system-proxy";

export interface Proxy {
  settings(): ProxySettings;
  update(changes: Partial<ProxySettings>): void;
  /** For pages. */
  detectSystem(): Promise<SystemProxyResult>;
  /**
   * What holds, for programs that connect by themselves; undefined when the user, or the system that they follow, uses no
   * proxy. Throws when nobody can tell: then nothing may be sent.
   */
  inForce(): Promise<ProxyInForce | undefined>;
  /** The proxy's address for one request of ours: undefined also where the system makes an exception. */
  address(target?: string): Promise<string | undefined>;
}

export interface ProxyInForce {
  /** With its password. */
  address: string;
  /** What is reached without it, as `NO_PROXY` names that. */
  exceptions: readonly string[];
}

interface ProxyPorts {
  path: string;
  secrets: SecretBox;
  run: RunCommand;
  registry: Pick<Registry, "read">;
  platform?: NodeJS.Platform;
  environment?: NodeJS.ProcessEnv;
}

export function createProxy({ path, secrets, run, registry, ...system }: ProxyPorts): Proxy {
  const { platform = process.platform, environment = process.env } = system;
  const settings = createProxySettings({ path, secrets });
  const detect = () => detectSystemProxy({ platform, run, registry, environment });
  let lastNote = "";

  /** Once for every change, not for every request. */
  function note(line: string): void {
    if (line !== lastNote) console.info(`[代理配置] ${line}`);
    lastNote = line;
  }

  async function systemProxy(): Promise<ProxyInForce | undefined> {
    const found = await detect();
    if (found.kind === "unknown") {
      throw new Error(`无法得知系统的代理（${found.message}），为避免绕过代理已停止联网。请在设置中手动填写或关闭代理`);
    }
    note(found.kind === "none" ? found.message : `使用系统代理: ${withoutProxyLogin(found.address)}`);
    return found.kind === "none" ? undefined : found;
  }

  async function inForce(): Promise<ProxyInForce | undefined> {
    const { enabled, mode, manualUrl } = settings.inForce();
    if (!enabled) return undefined;
    const chosen = mode === "system" ? await systemProxy() : { address: manualUrl.trim(), exceptions: [] };
    if (!chosen?.address) {
      if (mode !== "system") note("没有填写手动代理的地址，目前直接连接");
      return undefined;
    }
    const { address, exceptions } = chosen;
    const read = readProxyAddress(address);
    if ("fault" in read) throw new Error(`代理地址无法使用：${withoutProxyLogin(address)}`);
    if (mode !== "system") note(`使用手动配置代理: ${withoutProxyLogin(address)}`);
    return { address: read.address, exceptions };
  }

  return {
    settings: settings.shown,
    update: settings.update,

    async detectSystem() {
      const found = await detect();
      if (found.kind !== "found") return { success: false, message: found.message };
      const proxyUrl = withoutProxyPassword(found.address);
      return { success: true, proxyUrl, message: `检测到系统代理: ${proxyUrl}` };
    },

    inForce,
    async address(target) {
      const proxy = await inForce();
      return proxy && target && isExcepted(proxy.exceptions, target) ? undefined : proxy?.address;
    },
  };
}
