/** What somebody typed as the address of a proxy: the address in full, or what is wrong with it. */
export function readProxyAddress(typed: string): { address: string } | { fault: string } {
  const text = typed.trim();
  if (text === "") return { fault: "请填写代理地址" };
  // People copy "127.0.0.1:7890" from their proxy program.
  const address = text.includes("://") ? text : `http://${text}`;
  const [, host, port] =
    /^(?:https?|socks5):\/\/(?:[^/]*@)?(\[[\da-f:.]+\]|[^\s/:?#@]+)(?::(\d+))?\/?$/i.exec(address) ?? [];
  if (!host || Number(port ?? 0) > 65_535) return { fault: "请填写完整的地址，例如 http://127.0.0.1:7890" };
  return { address };
}

/** The address as the person may see it. */
export function withoutProxyPassword(address: string): string {
  return address.replace(/^((?:[^/]*\/\/)?[^/:@]*):[^/]*@/, "$1@");
}

/** As it may be logged: some proxies take their key as the name. */
export const withoutProxyLogin = (address: string): string => address.replace(/^((?:[^/]*\/\/)?)[^/]*@/, "$1");

export function hasProxyPassword(address: string): boolean {
  return withoutProxyPassword(address) !== address;
}
