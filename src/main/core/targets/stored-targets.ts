/** The Cores that the person has added, in one file. Their keys are kept by the system's keychain alone. */
import type { SecureStorage } from "@riziro/desktop";
import { createJsonDocument } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";

/**
 * One address of a Core. `parse` demands a non-empty `id`, `baseUrl` and `encryptedToken`.
 */
export interface StoredEndpoint {
  id: string;
  label: string;
  baseUrl: string;
  /**
   * Base64 of what the secure storage returned, made by `encryptCoreToken` and read back by
   * `decryptCoreToken`. The plain token does not belong here.
   */
  encryptedToken: string;
  identityPin?: string;
}

export interface StoredTarget {
  id: string;
  name: string;
  coreId: string;
  /**
   * Must be the id of one of `endpoints`, or `parse` refuses the file. A stored target therefore
   * needs at least one endpoint.
   */
  selectedEndpointId: string;
  endpoints: StoredEndpoint[];
  version?: string;
  capabilities?: readonly string[];
  platform?: string;
  osId?: string;
}

export interface StoredTargets {
  /** The target of the next start. */
  preferredId: string;
  targets: StoredTarget[];
}

export const openStoredTargets = (path: string) =>
  createJsonDocument<StoredTargets>({
    path,
    parse,
    initial: () => ({ preferredId: "local", targets: [] }),
    refusesDamaged: true,
  });

/**
 * Stops at the first defect and throws, so one bad target rejects the whole list and is not
 * dropped silently.
 */
function parse(stored: unknown): StoredTargets {
  if (!isRecord(stored)) throw new Error("远程内核配置格式错误");
  const { preferredId = "local", targets } = stored;
  if (!Array.isArray(targets)) throw new Error("远程内核配置缺少设备列表");
  for (const target of targets as unknown[]) {
    if (!isRecord(target) || typeof target.id !== "string" || !target.id || typeof target.name !== "string") {
      throw new Error("远程内核配置包含无效设备");
    }
    if (typeof target.coreId !== "string" || !target.coreId) throw new Error("已保存的远程内核缺少身份");
    const { endpoints, selectedEndpointId } = target;
    if (!Array.isArray(endpoints) || !endpoints.every(isEndpoint)) throw new Error("远程内核配置包含无效地址");
    if (!endpoints.some(({ id }) => id === selectedEndpointId)) throw new Error("远程内核配置缺少首选地址");
  }
  return { preferredId: String(preferredId), targets: targets as StoredTarget[] };
}

/**
 * The trailing `&& each` makes an empty string fail just as a missing one does.
 */
const isEndpoint = (value: unknown): value is StoredEndpoint =>
  isRecord(value) && [value.id, value.baseUrl, value.encryptedToken].every((each) => typeof each === "string" && each);

/** The address as it is stored: only what leads to this machine may go without encryption. */
export function normalizeCoreBaseUrl(text: string): string {
  const url = URL.parse(text.trim());
  if (!url) throw new Error("Core 地址无效，请填写完整的 HTTPS 地址");
  // A URL's hostname keeps the brackets of an IPv6 address, hence "[::1]".
  const isLoopback = ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  if (url.protocol !== "https:" && !(url.protocol === "http:" && isLoopback)) {
    throw new Error("远程 Core 必须使用 HTTPS；内部测试版仅对 loopback HTTP 隧道放宽");
  }
  // A base URL is stored in plain text, so a password in it would miss the encryption that the
  // token gets.
  if (url.username || url.password || url.search || url.hash) {
    throw new Error("Core 地址不能包含用户名、密码、查询参数或片段");
  }
  // Slashes at the end go, so a path of "/api//" is stored as "/api".
  return url.href.replace(/\/+$/, "");
}

export function encryptCoreToken(storage: SecureStorage, token: string): string {
  if (!storage.isAvailable()) throw new Error("系统安全存储不可用，不能安全保存 Core Token");
  // The encrypted bytes become base64 because the file that holds them is JSON.
  return Buffer.from(storage.encrypt(token)).toString("base64");
}

/**
 * Undoes `encryptCoreToken` in reverse order: base64 to bytes first, then decryption.
 */
export function decryptCoreToken(storage: SecureStorage, encrypted: string): string {
  if (!storage.isAvailable()) throw new Error("系统安全存储不可用，无法读取 Core Token");
  return storage.decrypt(Buffer.from(encrypted, "base64"));
}
