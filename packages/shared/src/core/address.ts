import { parseUrl } from "../parse-url";

/** The address of a Core as it is stored: only what leads to this machine may go without encryption. */
export function normalizeCoreBaseUrl(text: string): string {
  const url = parseUrl(text.trim());
  if (!url) throw new Error("Core 地址无效，请填写完整的 HTTPS 地址");
  const isLoopback = ["127.0.0.1", "localhost", "[::1]"].includes(url.hostname);
  if (url.protocol !== "https:" && !(url.protocol === "http:" && isLoopback)) {
    throw new Error("远程 Core 必须使用 HTTPS；内部测试版仅对 loopback HTTP 隧道放宽");
  }
  if (url.username || url.password || /[?#]/.test(url.href)) {
    throw new Error("Core 地址不能包含用户名、密码、查询参数或片段");
  }
  return url.href.replace(/\/+$/, "");
}

/** An address with nothing behind it, and no way around encryption. */
export function isHttpsOrigin(value: unknown): value is string {
  const url = typeof value === "string" ? parseUrl(value) : null;
  if (!url) return false;
  return url.protocol === "https:" && url.pathname === "/" && !url.username && !url.password && !/[?#]/.test(url.href);
}
