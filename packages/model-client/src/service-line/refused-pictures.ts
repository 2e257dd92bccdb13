/**
 * Most models cannot see, and nobody lists all of them. Their services refuse a request with a picture, and so every
 * later one too, since the picture stays in the conversation. They are then asked without it.
 */
import { formAnswer, type HttpAnswer, type HttpRequest } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import { isPromptTooLong } from "@riziro/shared/failures";
import { protocolAdapters } from "../protocols";
import { parseObject } from "./failure-in";
import { modelAsked, sentText, sentWords } from "./sent-text";

/** A header of ours: the person is to know that the model has not seen their picture. */
export const PICTURES_LEFT_OUT = "x-riziro-pictures-left-out";

const kinds = Object.values(protocolAdapters).map(({ pictures }) => pictures);
const SIGNS = kinds.flatMap(({ sign }) => [sign, sign.replace(":", ": ")]);
const NOTE = "[这里有一张图片，但你所用的模型服务不接受图片，所以没有发送。需要看图时请告诉用户换一个能看图的模型。]";

const REFUSED = new Set([400, 404, 415, 422]);
const ABOUT_PICTURES = /image|picture|vision|multi-?modal|mmproj|图[片像]/i;
/** Another picture would be taken. */
const ABOUT_ONE_PICTURE = /too large|exceed|dimension|process image|corrupt|format|base64|download|media.?type/i;

/** Models that have said it, or have twice answered only without pictures. They do not learn to see while the program runs. */
const blind = new Set<string>();
/**
 * Models that have done so once: a relay may have refused for a reason of its own, and have found another road since.
 */
const suspected = new Set<string>();

/** `ask` gives refusals that can be read more than once. */
export async function askWithPictures(
  request: HttpRequest,
  ask: (request: HttpRequest) => Promise<HttpAnswer>,
): Promise<HttpAnswer> {
  const sent = sentWords(request);
  const body = SIGNS.some((sign) => sent.includes(sign)) ? parseObject(sentText(request)) : undefined;
  if (!body) return ask(request);
  const model = modelAsked(request);
  async function askBlind(): Promise<HttpAnswer> {
    const answer = await ask({ ...request, body: JSON.stringify(withoutPictures(body)) });
    return answer.status >= 400
      ? answer
      : formAnswer({ ...answer, headers: { ...answer.headers, [PICTURES_LEFT_OUT]: "1" } }, answer.body);
  }
  if (blind.has(model)) return askBlind();

  const answer = await ask(request);
  if (answer.status < 400) {
    suspected.delete(model);
    return answer;
  }
  const { text: refusal } = await answer.readText(Infinity);
  const mayBePictures = REFUSED.has(answer.status) || (answer.status >= 500 && ABOUT_PICTURES.test(refusal));
  if (!mayBePictures || isPromptTooLong(refusal)) return answer;
  const second = await askBlind();
  if (second.status >= 400) return answer;
  if (ABOUT_ONE_PICTURE.test(refusal)) return second;
  if (ABOUT_PICTURES.test(refusal) || suspected.has(model)) blind.add(model);
  else suspected.add(model);
  return second;
}

/** In every protocol, and inside the results of tools. */
function withoutPictures(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutPictures);
  if (!isRecord(value)) return value;
  for (const { replace } of kinds) {
    const words = replace(value, NOTE);
    if (words) return words;
  }
  const record = Object.fromEntries(Object.entries(value).map(([name, part]) => [name, withoutPictures(part)]));
  const { role, content } = record;
  // Some services take a list of contents only where pictures are taken.
  return role && Array.isArray(content) && content.every(isPlainText)
    ? { ...record, content: content.map(({ text }) => text).join("\n\n") }
    : record;
}

const isPlainText = (part: unknown): part is { text: string } =>
  isRecord(part) && part["type"] === "text" && Object.keys(part).length === 2;
