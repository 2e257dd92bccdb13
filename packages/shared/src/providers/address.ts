/**
 * The parts of an address as a person types or pastes it, also without a scheme. This folder works in pages and host
 * alike, and they must agree letter by letter on what a channel calls.
 */
interface AddressParts {
  /** "http://[::1]:11434", or "api.example.com" where no scheme was typed. */
  readonly origin: string;
  /** In lower case, without port and name of a user. */
  readonly host: string;
  /** Without "/" at its end. */
  readonly path: string;
  /** Question mark or "#" and what follows. */
  readonly rest: string;
}

export function splitAddress(text: string): AddressParts {
  const [, scheme = "", authority = "", path = "", rest = ""] =
    /^((?:[a-z][a-z\d+.-]*:)?\/\/)?([^/?#\\]*)([^?#]*)(.*)$/is.exec(text.trim()) ?? [];
  const host = authority.replace(/^.*@/, "").replace(/:\d*$/, "").toLowerCase();
  return { origin: authority && scheme + authority, host, path: path.replace(/\/+$/, ""), rest };
}

function joinAddress({ origin, path, rest }: AddressParts): string {
  return origin + path + rest;
}

/** Without blanks around it and "/" at its end. */
export function normalizeAddress(text: string): string {
  return joinAddress(splitAddress(text));
}

export function pathEndsWith(address: string, suffix: string): boolean {
  return splitAddress(address).path.toLowerCase().endsWith(suffix);
}

/** Puts a path behind that of the address, before a question mark. */
export function appendPath(address: string, path: string): string {
  const parts = splitAddress(address);
  return joinAddress({ ...parts, path: parts.path + path });
}

/** Takes the end off an address's path, where it is there. */
export function stripEndpointSuffix(address: string, suffix: string): string {
  const parts = splitAddress(address);
  return pathEndsWith(address, suffix.toLowerCase())
    ? joinAddress({ ...parts, path: parts.path.slice(0, -suffix.length) })
    : joinAddress(parts);
}

/**
 * Why a request cannot go to this address, in words for the person who typed it; null when it can. The text is repeated
 * only as far as it can hold no secret: people paste keys into the wrong field, and errors are logged.
 */
export function describeAddressFault(text: string): string | null {
  const address = text.trim();
  if (!address) return "请填写服务端点";
  if (!/^https?:\/\//i.test(address)) return "服务端点必须以 http:// 或 https:// 开头";
  const { origin, host } = splitAddress(address);
  if (origin.includes("@")) return "服务端点不能包含用户名或密码，请改填 API Key";
  const port = /:(\d+)$/.exec(origin)?.[1] ?? "0";
  const readable = /^(?:\[[\da-f:.]+\]|[^\s[\]:<>^|%"`{}]+)$/.test(host) && !/[\s\\]/.test(address);
  return readable && Number(port) <= 65_535 ? null : `服务端点不是有效的地址：${origin}`;
}

export function assertUsableChannelUrl(address: string): void {
  const fault = describeAddressFault(address);
  if (fault) throw new Error(fault);
}
