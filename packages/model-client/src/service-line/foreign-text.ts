/** What people can read of the answers that were not meant for them. */

export const WRONG_PROTOCOL = "供应商的回答不是所选协议的格式，请检查供应商类型和服务端点";

/** Some networks answer with nothing but the script that leads to where one signs in. */
export const isPage = (body: string): boolean =>
  /^\s*(?:<(?:!--|\?)[^>]*>\s*)*<(?:!doctype|html|head|body|meta|script)\b/i.test(body);

export function describePage(body: string): string {
  const title = /<title[^>]*>([^<]{1,80})/i.exec(body)?.[1]?.trim();
  return `返回的是网页${title ? `「${title}」` : ""}，不是 API`;
}
