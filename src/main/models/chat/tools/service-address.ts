/** As it is stored: blank, or without "/" and the service's own path at its end. */
export function checkedServiceAddress(typed: string, ownPath = /(\/search)?\/*$/): string {
  if (!typed.trim()) return "";
  const url = URL.canParse(typed.trim()) ? new URL(typed.trim()) : undefined;
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error("服务地址须以 http:// 或 https:// 开头");
  if (url.username || url.password || url.search) throw new Error("服务地址中不能带有用户名、密码或查询参数");
  return url.origin + url.pathname.replace(ownPath, "");
}
