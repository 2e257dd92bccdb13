import { fetchPicture, type HttpClient, type ServiceAnswer } from "@riziro/desktop/network";
import { isRecord, parseJson } from "@riziro/shared";
import { pictureTypeOf } from "@riziro/shared/conversations";

export interface PictureFile {
  bytes: Uint8Array;
  mediaType: string;
}

/** What a service says of the one picture that it was asked for. */
type PictureItem = Record<string, unknown>;

/** The refusal says in its own words what the person and the model are told. */
export class PictureRefusal extends Error {}

/** Some refusals come under a status that says nothing. */
const knownReasons: readonly [RegExp, string][] = [
  [/safety|moderation|content.?policy|sensitive|违规|敏感/i, "图片服务不接受这个内容，请换一种说法"],
  [/billing|quota|credit|balance|余额|欠费/i, "图片服务的余额或额度不足"],
];
const meanings: Readonly<Record<number, string>> = {
  401: "API Key 不正确或已失效，请在设置的“Chat 工具”里检查",
  402: "图片服务的余额或额度不足",
  403: "这个账号没有生成图片的权限",
  404: "找不到图片接口，请检查服务地址和模型名称",
  408: "图片服务没有及时画完，请稍后重试",
  413: "参考图太大，请换小一些的图片",
  429: "请求过于频繁，请稍后重试",
  504: "图片服务没有及时画完，请稍后重试",
};

function refusalIn(status: number, reason: string): string {
  const known = knownReasons.find(([words]) => words.test(reason))?.[1] ?? meanings[status];
  const meaning = known ?? (status >= 500 ? "图片服务暂时不可用，请稍后重试" : "图片服务没有接受这个请求");
  return `${meaning}（${status}${reason && `：${reason}`}）`;
}

export function itemIn({ isSuccess, status, text }: ServiceAnswer): PictureItem {
  const answer = parseJson(text);
  if (!isSuccess) {
    const error = isRecord(answer) ? (answer["error"] ?? answer["message"]) : undefined;
    const said = isRecord(error) ? error["message"] : error;
    const reason = (typeof said === "string" ? said : text.replace(/<[^>]*>/g, " ")).trim().slice(0, 300);
    throw new PictureRefusal(refusalIn(status, reason));
  }
  const items = isRecord(answer) ? answer["data"] : undefined;
  const item: unknown = Array.isArray(items) ? items[0] : undefined;
  if (!isRecord(item)) throw new PictureRefusal("图片服务未返回有效图片，本次不会扣积分。");
  return item;
}

interface PictureSource {
  http: HttpClient;
  /** The only site that gets the key. */
  trustedOrigin: string;
  authorization?: string;
  signal: AbortSignal;
}

/** With its dot. */
export const extensionOf = (mediaType: string): string =>
  mediaType === "image/jpeg" ? ".jpg" : mediaType.replace("image/", ".");

const mediaTypes = ["image/png", "image/jpeg", "image/webp"];

/** The picture itself, or the address at which the service has left it. */
export async function readPicture(item: PictureItem, { http, ...source }: PictureSource): Promise<PictureFile> {
  const { b64_json: data, url, mime_type: declared = "image/png" } = item;
  const file = await (typeof data === "string" && data ? decoded(data, declared) : fetchPicture(http, url, source));
  if (file.bytes.length === 0 || !mediaTypes.includes(file.mediaType)) throw new Error(`不是图片: ${file.mediaType}`);
  return file;
}

function decoded(data: string, declared: unknown): PictureFile {
  const bytes = Buffer.from(data.replace(/^\s*data:image\/[\w.+-]+;base64,/, ""), "base64");
  return { bytes, mediaType: pictureTypeOf(bytes) ?? String(declared).toLowerCase().split(";")[0]!.trim() };
}
