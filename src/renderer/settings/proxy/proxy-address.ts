/** What somebody typed as the address of a proxy: the address in full, or what is wrong with it. */
export function readProxyAddress(typed: string): { address: string } | { fault: string } {
  const text = typed.trim();
  if (text === "") return { fault: "请填写代理地址" };
  // People copy "127.0.0.1:7890" from their proxy program.
  const address = text.includes("://") ? text : `http://${text}`;
  const { protocol } = URL.canParse(address) ? new URL(address) : { protocol: null };
  if (protocol === "http:" || protocol === "https:") return { address };
  if (protocol?.startsWith("socks")) return { fault: "不支持 SOCKS 代理，请填写 HTTP 代理的地址" };
  return { fault: "请填写完整的地址，例如 http://127.0.0.1:7890" };
}
