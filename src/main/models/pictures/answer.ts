/*
 * Turns a picture service's answer into a picture's bytes, or into an error that says why there is
 * none. itemIn comes first: it refuses a failed answer or one without a usable item, and hands on
 * the first entry of "data". readPicture then decodes the base64 in that item or fetches from its
 * address, and lets through only non-empty bytes of a listed type. Its plain errors are reworded
 * by make in index.ts, while a PictureRefusal keeps its own words.
 */
import { fetchPicture, type HttpClient, type ServiceAnswer } from "@riziro/desktop/network";
import { readRefusal } from "@riziro/model-client";
import { isRecord, parseJson } from "@riziro/shared";
import { pictureTypeOf } from "@riziro/shared/conversations";
import type { FailureKind } from "@riziro/shared/failures";

export interface PictureFile {
  bytes: Uint8Array;
  mediaType: string;
}

/** What a service says of the one picture that it was asked for. */
type PictureItem = Record<string, unknown>;

/** The refusal says in its own words what the person and the model are told. */
export class PictureRefusal extends Error {}

const SLOW = "图片服务没有及时画完，请稍后重试";
const AWAY = "图片服务暂时不可用，请稍后重试";
const NO_MONEY = "图片服务的余额或额度不足";
const REFUSED = "图片服务没有接受这个请求";
const WRONG_KEY = "API Key 不正确或已失效，请在设置的“Chat 工具”里检查";

const MEANINGS: Record<FailureKind, string> = {
  "too-fast": "请求过于频繁，请稍后重试",
  "used-up": "图片服务的套餐用量已经用完",
  busy: AWAY,
  unavailable: AWAY,
  failing: AWAY,
  "given-up": SLOW,
  "no-money": NO_MONEY,
  "wrong-key": WRONG_KEY,
  "not-allowed": "这个账号没有生成图片的权限",
  "not-found": "找不到图片接口，请检查服务地址和模型名称",
  "too-long": "参考图太大，请换小一些的图片",
  "refused-content": "图片服务不接受这个内容，请换一种说法",
  "foreign-thoughts": REFUSED,
  "bad-request": REFUSED,
  "login-expired": WRONG_KEY,
  "signed-out": WRONG_KEY,
  "no-credits": NO_MONEY,
};

function refusalIn(answer: ServiceAnswer): string {
  const { kind, status, words } = readRefusal({ status: answer.status, headers: {} }, answer.text);
  // 408 is looked at before the kind, so it reads as slowness however readRefusal has classed it.
  const meaning = status === 408 ? SLOW : MEANINGS[kind];
  // Empty words leave out the colon as well: "（401）" against "（401：Incorrect API key）".
  return `${meaning}（${status}${words && `：${words}`}）`;
}

export function itemIn(given: ServiceAnswer): PictureItem {
  if (!given.isSuccess) throw new PictureRefusal(refusalIn(given));
  const answer = parseJson(given.text);
  const items = isRecord(answer) ? answer["data"] : undefined;
  // An empty list, or "data" that is no list, gives undefined here and ends in the refusal below.
  const item: unknown = Array.isArray(items) ? items[0] : undefined;
  if (!isRecord(item)) throw new PictureRefusal("图片服务未返回有效图片，本次不会扣积分。");
  return item;
}

interface PictureSource {
  http: HttpClient;
  /** The only site that gets the key. */
  trustedOrigin: string;
  /**
   * Left out by make for xAI and for the account route, so those pictures are fetched without it.
   */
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
  // An empty b64_json counts as none, and the address is used instead.
  const file = await (typeof data === "string" && data ? decoded(data, declared) : fetchPicture(http, url, source));
  // The match is exact, so a type must arrive in lower case and without parameters.
  if (file.bytes.length === 0 || !mediaTypes.includes(file.mediaType)) throw new Error(`不是图片: ${file.mediaType}`);
  return file;
}

function decoded(data: string, declared: unknown): PictureFile {
  const bytes = Buffer.from(data.replace(/^\s*data:image\/[\w.+-]+;base64,/, ""), "base64");
  // The type found in the bytes wins over the declared one. Failing that, "image/PNG; q=1" is
  // brought down to "image/png" for the list in readPicture.
  return { bytes, mediaType: pictureTypeOf(bytes) ?? String(declared).toLowerCase().split(";")[0]!.trim() };
}
