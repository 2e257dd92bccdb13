/** What people can read of the answers that were not meant for them. */
import { isRecord, parseJson } from "@riziro/shared";

export const WRONG_PROTOCOL = "供应商的回答不是所选协议的格式，请检查供应商类型和服务端点";

/** The part of an error's body that a person can read. */
export function excerpt(body: string, length: number): string {
  return (isPage(body) ? describePage(body) : (ownMessage(body) ?? body)).replace(/\s+/g, " ").trim().slice(0, length);
}

/** Some networks answer with nothing but the script that leads to where one signs in. */
export const isPage = (body: string): boolean =>
  /^\s*(?:<(?:!--|\?)[^>]*>\s*)*<(?:!doctype|html|head|body|meta|script)\b/i.test(body);

export function describePage(body: string): string {
  const title = /<title[^>]*>([^<]{1,80})/i.exec(body)?.[1]?.trim();
  return `返回的是网页${title ? `「${title}」` : ""}，不是 API`;
}

/** Every protocol puts its sentence into "error", most of them one level deeper; gateways have places of their own. */
function ownMessage(body: string): string | undefined {
  const said = parseJson(body);
  if (!isRecord(said)) return undefined;
  const { error, message, msg, detail } = said;
  const places = [isRecord(error) ? error["message"] : error, message, msg, detail];
  return places.find((text): text is string => typeof text === "string" && text !== "");
}
