/** The address at which the person's own router leads to this desktop, and the key that phones know it by there. */
import { isIP, isIPv6 } from "node:net";
import { KeychainWaiting } from "@riziro/storage/secrets";
import { isRecord } from "@riziro/shared";
import type { PublicEndpoint } from "@riziro/shared/messages";
import { isPublicPort, PUBLIC_PORT_RULE, type ConnectionEndpoint } from "@riziro/shared/phone";
import type { Identity } from "./access/identity";
import type { TlsIdentity, TlsIdentityStore } from "./certificates/tls-identity";
import { socketUrl } from "./profile";
import type { Service } from "./service";

const HOST_NAME = /^(?=.{1,253}$)([a-z\d]([a-z\d-]{0,61}[a-z\d])?\.)*[a-z\d]([a-z\d-]{0,61}[a-z\d])?$/i;

function checkPublicEndpoint(given: unknown): PublicEndpoint {
  if (!isRecord(given)) throw new Error("公网地址参数无效");
  const host = typeof given.host === "string" ? given.host.trim().replace(/^\[(.*)\]$/, "$1") : "";
  if (!host) throw new Error("请填写公网 IP 或域名");
  // Four numbers that are no address would pass for a name.
  if (!isIP(host) && (!HOST_NAME.test(host) || /^[\d.]+$/.test(host))) {
    throw new Error("公网地址格式无效，请填 IP 或域名");
  }
  const port = typeof given.port === "string" && given.port.trim() ? Number(given.port) : given.port;
  if (!isPublicPort(port)) throw new Error(PUBLIC_PORT_RULE);
  return { host, port };
}

/** Where the port is opened too for an IPv6 address. */
const IPV6_OF: Readonly<Record<string, string>> = { "0.0.0.0": "::", "127.0.0.1": "::1" };

interface PublicAddressPorts {
  identity: Identity;
  keys: TlsIdentityStore;
  /** Undefined while phones cannot connect. */
  service(): Pick<Service, "host" | "show" | "listenAlso"> | undefined;
}

export function createPublicAddress({ identity, keys, service }: PublicAddressPorts) {
  let key: TlsIdentity | undefined;
  let isSealed = false;
  let hasNoIPv6 = false;
  const host = () => identity.publicEndpoint()?.host ?? "";

  return {
    /**
     * For an address; whoever has a name has a certificate for it in front of this desktop. Throws only while the system's
     * keychain has not answered.
     */
    showKey(): void {
      key = undefined;
      isSealed = false;
      try {
        if (isIP(host())) key = keys.ensure(host());
      } catch (error) {
        isSealed = error instanceof KeychainWaiting;
        if (isSealed) throw error;
        console.error("[Remote] 公网自签证书生成失败:", error);
      } finally {
        service()?.show(key);
      }
    },
    /** Over IPv6 nothing but a router's rules keeps strangers out, so it is only open for an address that needs it. */
    async openDoor(): Promise<void> {
      const at = service();
      hasNoIPv6 = false;
      try {
        await at?.listenAlso(isIPv6(host()) ? IPV6_OF[at.host] : undefined);
      } catch (error) {
        console.warn("[Remote] 无法监听 IPv6:", error);
        hasNoIPv6 = true;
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
    /** Why it leads nowhere, in words. */
    problem(): string | undefined {
      if (!service() || !host()) return undefined;
      if (hasNoIPv6) return "这台电脑现在不能通过 IPv6 连接。";
      if (isSealed) return "系统钥匙串解锁后才能从外面连接。";
      return isIP(host()) && key?.publicIp !== host() ? "证书已过期或损坏，点「保存」续期。" : undefined;
    },
    /** Undefined when nobody could be sure of reaching this desktop there. */
    endpoint(): ConnectionEndpoint | undefined {
      const { host, port } = identity.publicEndpoint() ?? {};
      if (!host || !port) return undefined;
      const url = socketUrl("wss", host, port);
      if (!isIP(host)) return { url, scope: "public", trustMode: "system" };
      if (key?.publicIp !== host) return undefined;
      return { url, scope: "public", trustMode: "pinned", pin: { algorithm: "spki-sha256", value: key.pin } };
    },
  };
}
