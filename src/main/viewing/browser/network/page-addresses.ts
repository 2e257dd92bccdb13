/** Which addresses the pages of the web may have, and what they may load. */
import { BlockList, isIP } from "node:net";
import { isNameOfThisMachine } from "@riziro/desktop/network";

const privateRanges = new BlockList();
for (const [network, bits] of [
  ...([
    ["0.0.0.0", 8],
    ["10.0.0.0", 8],
    ["127.0.0.0", 8],
    ["169.254.0.0", 16],
    ["172.16.0.0", 12],
  ] as const),
  ...([
    ["192.168.0.0", 16],
    ["224.0.0.0", 3],
  ] as const),
  ...([
    ["::", 96],
    ["fc00::", 7],
    ["fe80::", 10],
    ["ff00::", 8],
  ] as const),
] as const) {
  privateRanges.addSubnet(network, bits, isIP(network) === 6 ? "ipv6" : "ipv4");
}

/** A host name as it stands in a URL, or the address that a name leads to. */
export function isLocalOrPrivateHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$|\.$/g, "");
  const version = isIP(name);
  if (version === 0) return isNameOfThisMachine(name) || name.endsWith(".local");
  return name.startsWith("::ffff:") || privateRanges.check(name, version === 6 ? "ipv6" : "ipv4");
}

const hostOf = (address: string | undefined) => (address === undefined ? undefined : URL.parse(address)?.hostname);
export const isLocalAddress = (address: string) => isLocalOrPrivateHost(hostOf(address) ?? "");

/** What somebody typed as the address of a page, in full. */
function withScheme(typed: string): string {
  const text = typed.trim();
  if (!text) throw new Error("浏览器地址不能为空。");
  if (text.startsWith("//")) return `${isLocalAddress(`http:${text}`) ? "http" : "https"}:${text}`;
  if (isLocalAddress(`http://${text}`)) return `http://${text}`;
  const hasPort = /^[^/?#:\s]+:\d+(?:[/?#]|$)/.test(text);
  return !hasPort && /^[a-z][a-z\d+.-]*:/i.test(text) ? text : `https://${text}`;
}

export function readPageAddress(typed: string): URL {
  const url = URL.parse(withScheme(typed));
  if (!url) throw new Error("浏览器地址无效。请输入公共域名或完整的 HTTP/HTTPS URL。");
  if (!/^https?:$/.test(url.protocol)) throw new Error("受管浏览器不允许此 URL 协议。");
  if (url.username || url.password) throw new Error("受管浏览器不允许访问带认证信息的 URL。");
  return url;
}

/** Throws when a page under the top address may not load this. */
export function checkPartOfPage(address: string, topAddress: string | undefined): void {
  const url = URL.parse(address);
  if (!url || url.username || url.password) throw new Error("受管浏览器不允许此子资源协议或认证信息。");
  if (!/^(https?|wss?):$/.test(url.protocol)) throw new Error("受管浏览器不允许此子资源协议。");
  if (!isLocalOrPrivateHost(url.hostname)) return;
  const top = hostOf(topAddress);
  if (!top) throw new Error("无法确认顶层页面时，不允许加载本机或私网子资源。");
  if (!isLocalOrPrivateHost(top)) throw new Error("公网页面不得访问本机或私网子资源。");
}
