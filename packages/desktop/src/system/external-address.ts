const openableProtocols = new Set(["http:", "https:", "mailto:"]);

/** The address in its normal form, when the system's browser or mail program may get it. */
export function externalAddress(address: string): string {
  if (!URL.canParse(address)) throw new Error("链接地址无效，无法打开");
  const url = new URL(address);
  if (!openableProtocols.has(url.protocol)) {
    throw new Error(`只能打开网页和邮件链接，不支持“${url.protocol}”开头的地址`);
  }
  return url.href;
}
