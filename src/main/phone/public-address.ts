/** The address at which the person's own router leads to this desktop, and the key that phones know it by there. */
import { isIP } from "node:net";
import { KeychainWaiting } from "@riziro/session-store/secrets";
import { isRecord } from "@riziro/shared";
import type { PublicEndpoint } from "@riziro/shared/messages";
import type { ConnectionEndpoint } from "@riziro/shared/phone";
import type { Identity } from "./access/identity";
import type { TlsIdentity, TlsIdentityStore } from "./certificates/tls-identity";
import { socketUrl } from "./profile";

const HOST_NAME = /^(?=.{1,253}$)([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)*[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/i;

export function checkPublicEndpoint(given: unknown): PublicEndpoint {
  if (!isRecord(given)) throw new Error("公网地址参数无效");
  const host = typeof given.host === "string" ? given.host.trim().replace(/^\[(.*)\]$/, "$1") : "";
  if (!host) throw new Error("请填写公网 IP 或域名");
  // Four numbers that are no address would pass for a name.
  if (!isIP(host) && (!HOST_NAME.test(host) || /^[\d.]+$/.test(host))) {
    throw new Error("公网地址格式无效，请填 IP 或域名");
  }
  const port = typeof given.port === "string" && given.port.trim() ? Number(given.port) : given.port;
  const isAllowed =
    typeof port === "number" && Number.isInteger(port) && (port === 443 || (port >= 1024 && port <= 65_535));
  if (!isAllowed) throw new Error("公网端口必须是 443 或 1024-65535 之间的整数");
  return { host, port };
}

export function createPublicAddress(identity: Identity, keys: TlsIdentityStore) {
  return {
    /**
     * For an address; whoever has a name has a certificate for it in front of this desktop. Throws only while the system's
     * keychain has not answered.
     */
    key(): TlsIdentity | undefined {
      try {
        const { host = "" } = identity.publicEndpoint() ?? {};
        return isIP(host) ? keys.ensure(host) : undefined;
      } catch (error) {
        if (error instanceof KeychainWaiting) throw error;
        console.error("[Remote] 公网自签证书生成失败:", error);
        return undefined;
      }
    },
    set(given: unknown): void {
      const endpoint = given === null || given === undefined ? undefined : checkPublicEndpoint(given);
      identity.setPublicEndpoint(endpoint);
      if (!endpoint || !isIP(endpoint.host)) return;
      try {
        keys.renew(endpoint.host);
      } catch (error) {
        console.error("[移动模式] 公网自签证书生成失败:", error);
      }
    },
    /** Whether phones can know this desktop there, as far as it is up to us. */
    hasKey(shown: TlsIdentity | undefined): boolean {
      const { host = "" } = identity.publicEndpoint() ?? {};
      return !isIP(host) || shown?.publicIp === host;
    },
    /** Undefined when nobody could be sure of reaching this desktop there. */
    endpoint(shown: TlsIdentity | undefined): ConnectionEndpoint | undefined {
      const { host, port } = identity.publicEndpoint() ?? {};
      if (!host || !port) return undefined;
      const url = socketUrl("wss", host, port);
      if (!isIP(host)) return { url, scope: "public", trustMode: "system" };
      if (shown?.publicIp !== host) return undefined;
      return { url, scope: "public", trustMode: "pinned", pin: { algorithm: "spki-sha256", value: shown.pin } };
    },
  };
}
