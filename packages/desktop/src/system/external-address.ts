import { unescape } from "node:querystring";

const openableProtocols = new Set(["http:", "https:", "mailto:"]);

/** The address in its normal form, when the system's browser or mail program may get it. */
export function externalAddress(address: string): string {
  if (!URL.canParse(address)) throw new Error("链接地址无效，无法打开");
  const url = new URL(address);
  if (!openableProtocols.has(url.protocol)) {
    throw new Error(`只能打开网页和邮件链接，不支持“${url.protocol}”开头的地址`);
  }
  return url.protocol === "mailto:" ? mailAddress(url) : url.href;
}

/** Mail programs know more fields, such as one that attaches any file. */
const mailFields = new Set(["to", "cc", "bcc", "subject", "body"]);

/** Written anew from what it means: some systems paste the address into a command line. */
function mailAddress({ pathname, search }: URL): string {
  const fields = search
    .slice(1)
    .split("&")
    .map((field) => /^([^=]*)=(.*)$/s.exec(field) ?? [])
    .filter(([, name = ""]) => mailFields.has(name.toLowerCase()))
    .map(([, name = "", value = ""]) => `${name.toLowerCase()}=${reencoded(value)}`);
  const recipients = reencoded(pathname);
  if (!/^[^\s'"?&=\\]*$/.test(unescape(pathname))) throw new Error("邮件地址无效，无法打开");
  return `mailto:${recipients}${fields.length > 0 ? `?${fields.join("&")}` : ""}`;
}

const reencoded = (text: string) =>
  encodeURIComponent(unescape(text))
    .replace(/[!'()*]/g, (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`)
    .replaceAll("%40", "@")
    .replaceAll("%2C", ",");
