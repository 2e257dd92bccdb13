/** What the person says about their server, checked before anything is written or started with it. */
import { isIP } from "node:net";
import { isRecord } from "@riziro/shared";
import type { TunnelSettings } from "@riziro/shared/messages";
import { isOpenPort, normalizeConnectionEndpoint } from "@riziro/shared/phone";

/**
 * The lookahead caps the whole name at 253 characters. The rest wants a letter or digit at both
 * ends, so "a b" and "-x" fail while "frp.example.com" passes.
 */
const HOST = /^(?=.{1,253}$)[a-zA-Z0-9](?:[a-zA-Z0-9.-]*[a-zA-Z0-9])?$/;
const BREAKS_LINES = /[\0\r\n]/;
const VERSION = /^0\.\d{1,4}\.\d{1,4}$/;

/**
 * The major number must be 0: "0.71.0" passes, "1.0.0" does not. As a type guard it also narrows
 * the value to a string for the caller.
 */
export const isVersion = (value: unknown): value is string => typeof value === "string" && VERSION.test(value);

/** Gives a copy with the known fields only. Empty texts are what the person has not filled in yet. */
export function validateTunnelSettings(given: unknown): TunnelSettings {
  if (!isRecord(given)) throw new Error("配置无效");
  const { serverPort, remotePort, authToken, serverVersion, startOnLaunch, trustedCaFile, publicMode } = given;
  // Anything but a string becomes undefined and is refused below, while an empty string goes on as
  // not filled in yet.
  const serverAddr = typeof given.serverAddr === "string" ? given.serverAddr.trim() : undefined;
  if (serverAddr === undefined || (serverAddr && !isIP(serverAddr) && !HOST.test(serverAddr))) {
    throw new Error("FRP 服务器地址格式无效");
  }
  if (!isOpenPort(serverPort)) throw new Error("FRP 控制端口必须为 1024-65535 的整数");
  if (!isOpenPort(remotePort)) throw new Error("TCP 映射端口必须为 1024-65535 的整数");
  if (serverPort === remotePort) throw new Error("控制端口和映射端口不能相同");
  if (typeof authToken !== "string" || authToken.length > 1024 || BREAKS_LINES.test(authToken)) {
    throw new Error("FRP Token 格式无效");
  }
  if (!isVersion(serverVersion)) throw new Error("frps 固定版本格式无效，例如 0.71.0");
  if (typeof startOnLaunch !== "boolean" || typeof trustedCaFile !== "string" || BREAKS_LINES.test(trustedCaFile)) {
    throw new Error("控制链路 CA 文件路径无效");
  }
  if (publicMode !== undefined && publicMode !== "pinned" && publicMode !== "system") throw new Error("公网模式无效");
  // Settings without this field count as "pinned", so they also come under the address rule that
  // follows.
  const mode = publicMode ?? "pinned";
  // A host name gets past the first address check in either mode, but is refused here when pinned:
  // "frp.example.com" is accepted with "system" only.
  if (mode === "pinned" && serverAddr && !isIP(serverAddr)) {
    throw new Error("无域名模式的服务器地址必须是 IPv4 或 IPv6");
  }
  // Without a URL the field becomes an empty string. A given one is stored in its normalized form,
  // and an error from normalizing it refuses the settings as a whole.
  const publicUrl = given.publicUrl
    ? normalizeConnectionEndpoint({ url: given.publicUrl, scope: "public", trustMode: "system" }).url
    : "";
  return {
    serverAddr,
    authToken,
    serverVersion,
    startOnLaunch,
    trustedCaFile,
    publicUrl,
    serverPort,
    remotePort,
    publicMode: mode,
  };
}
