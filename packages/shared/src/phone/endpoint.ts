/** An address under which a phone can reach a desktop, and how it knows that it has found the right one. */

import { parseUrl } from "../parse-url";

/** "sha256/" and the Base64 of the digest of a certificate's public key. */
export interface PublicKeyPin {
  algorithm: "spki-sha256";
  value: string;
}

export type ConnectionEndpoint =
  | { url: string; scope: "lan" }
  | { url: string; scope: "public"; trustMode?: "system" }
  | { url: string; scope: "public"; trustMode: "pinned"; pin: PublicKeyPin };

/** Where to find a desktop. `updatedAt` rises with every change, and only then. */
export interface ConnectionProfile {
  schemaVersion: 1 | 2;
  deviceId: string;
  deviceName: string;
  endpoints: ConnectionEndpoint[];
  updatedAt: number;
}

const MOST_URL_CHARACTERS = 512;
/**
 * 32 bytes make 43 Base64 characters and one "=", so a shorter or unpadded digest does not match.
 */
const PIN = /^sha256\/[A-Za-z0-9+/]{43}=$/;
/** 32 bytes leave four bits for the last character that counts. */
const LAST_CHARACTERS_OF_DIGEST = "AEIMQUYcgkosw048";

/**
 * Looks at the shape alone. A value that ends in "B=" passes here, and only `checkedPin` turns it
 * away.
 */
export const isPin = (value: unknown): value is string => typeof value === "string" && PIN.test(value);

function assertPlainRecord(value: unknown, allowed: readonly string[]): Record<string, unknown> {
  // Primitives and null get undefined, which is neither of the two prototypes allowed below, so
  // they throw before `Reflect.ownKeys` sees them. Arrays and instances of classes fail too; an
  // object without a prototype passes.
  const prototype: unknown = typeof value === "object" && value !== null ? Object.getPrototypeOf(value) : undefined;
  if (prototype !== null && prototype !== Object.prototype) throw new Error("连接资料必须是普通对象");
  const isKnown = (key: string | symbol) => typeof key === "string" && allowed.includes(key);
  // `Reflect.ownKeys` also yields symbols and keys that are not enumerable, so an unknown field
  // cannot hide behind either.
  if (!Reflect.ownKeys(value as object).every(isKnown)) throw new Error("连接资料包含未知字段");
  return value as Record<string, unknown>;
}

const withoutBrackets = (host: string) => host.replace(/^\[/, "").replace(/\]$/, "");

export function isPrivateLanHost(given: string): boolean {
  const host = withoutBrackets(given.toLowerCase());
  // The pattern takes IPv6 addresses whose first group runs from fc00 to fdff. The colon keeps out
  // names that merely begin with these letters.
  if (host === "localhost" || host === "::1" || /^f[cd][\da-f]{2}:/.test(host)) return true;
  const numbers = /^\d{1,3}(\.\d{1,3}){3}$/.test(host) ? host.split(".").map(Number) : [];
  // Anything but four numbers has become an empty list and ends here, as does 10.0.0.256.
  if (numbers.length !== 4 || numbers.some((number) => number > 255)) return false;
  const [first, second] = numbers as [number, number];
  return (
    first === 10 ||
    first === 127 ||
    (first === 192 && second === 168) ||
    (first === 172 && second >= 16 && second <= 31)
  );
}

/** Throws for everything that a phone should not be sent to. */
export function normalizeConnectionEndpoint(value: unknown): ConnectionEndpoint {
  const { url: given, scope, trustMode, pin } = assertPlainRecord(value, ["url", "scope", "trustMode", "pin"]);
  const url = typeof given === "string" && given.length <= MOST_URL_CHARACTERS ? parseUrl(given) : null;
  if (!url || (scope !== "lan" && scope !== "public")) throw new Error("连接端点无效");
  const { username, password, hostname, protocol, pathname } = url;
  // The whole address is searched because a bare "?" leaves the query of a URL empty, yet stays in
  // `href`.
  if (username || password || /[?#]/.test(url.href) || pathname !== "/ws") {
    throw new Error("端点不得包含凭据或查询参数");
  }
  if (scope === "lan" && !isPrivateLanHost(hostname)) throw new Error("局域网端点必须是私网地址");
  // "ws:" passes only with the scope "lan"; "wss:" passes with both.
  if (protocol !== "wss:" && !(protocol === "ws:" && scope === "lan")) throw new Error("公网连接必须使用可信 WSS");
  if (trustMode !== undefined && trustMode !== "system" && trustMode !== "pinned") {
    throw new Error("未知 TLS 信任模式");
  }
  if (scope === "lan") {
    if (trustMode !== undefined || pin !== undefined) throw new Error("局域网端点不能携带公网信任字段");
    return { url: url.href, scope };
  }
  if (trustMode === "pinned") return { url: url.href, scope, trustMode, pin: checkedPin(pin, hostname) };
  if (pin !== undefined) throw new Error("系统可信端点不能携带 pin");
  // The spread leaves the key out when no mode was given, instead of storing undefined.
  return { url: url.href, scope, ...(trustMode && { trustMode }) };
}

function checkedPin(given: unknown, hostname: string): PublicKeyPin {
  const { algorithm, value } = assertPlainRecord(given, ["algorithm", "value"]);
  if (algorithm !== "spki-sha256" || !isPin(value)) throw new Error("SPKI SHA256 pin 无效");
  // `isPin` has to come first: it makes sure that a character stands before the "=". That
  // character carries two unused bits, which must be zero. "B" would spell the same digest as "A",
  // so it is refused.
  if (!LAST_CHARACTERS_OF_DIGEST.includes(value.at(-2)!)) throw new Error("pin 编码无效");
  const host = withoutBrackets(hostname);
  // `hostname` carries no port, so a colon in it can only come from an IPv6 address.
  if (!/^\d{1,3}(\.\d{1,3}){3}$/.test(host) && !host.includes(":")) throw new Error("Pinned 地址必须是 IP");
  return { algorithm, value };
}
