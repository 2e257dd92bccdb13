/** Which addresses the pages of the web may have, and what they may load. */
import { isIP } from "node:net";
import { isNameOfThisMachine, isPrivateAddress } from "@riziro/desktop/network";

/** A host name as it stands in a URL, or the address that a name leads to. */
export function isLocalOrPrivateHost(host: string): boolean {
  const name = host.toLowerCase().replace(/^\[|\]$|\.$/g, "");
  if (isIP(name) === 0) return isNameOfThisMachine(name) || name.endsWith(".local");
  return name.startsWith("::ffff:") || isPrivateAddress(name);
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
