/**
 * Most models cannot see, and nobody lists all of them. Their services refuse a request with a picture, and so every
 * later one too, since the picture stays in the conversation. They are then asked without it.
 */
import { createHash } from "node:crypto";
import { formAnswer, type HttpRequest } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import { protocolAdapters } from "../protocols";
import type { LineAnswer } from ".";
import { parseObject } from "./parse-object";
import { modelAsked, sentText, sentWords } from "./sent-text";

/** A header of ours: the person is to know that the model has not seen their picture. */
export const PICTURES_LEFT_OUT = "x-riziro-pictures-left-out";

const kinds = Object.values(protocolAdapters).map(({ pictures }) => pictures);
const SIGNS = kinds.flatMap(({ sign }) => [sign, sign.replace(":", ": ")]);
const NOTE =
  "[这里有一张图片，但模型服务没有接受，所以你看不到它。需要看图时，请告诉用户换一个能看图的模型，或换一张图片。]";

const REFUSED = new Set([400, 404, 415, 422]);
const ABOUT_PICTURES = /image|picture|vision|multi-?modal|mmproj|图[片像]|视觉|多模态/i;
const TAKES_NONE = [
  /unknown variant .?(?:input_)?image|expected .?text\b|mmproj|at most 0 image|required for image input/i,
  /no endpoints found that support image|not an? (?:\w+ )?(?:vision|multi-?modal)\b/i,
  /(?:not|n't|cannot) (?:\w+ ){0,2}(?:support|accept|take)\w* (?:\w+ ){0,2}(?:images?|image_url|vision|multi-?modal)\b/i,
  /(?:images|image_url|image (?:inputs?|content|modality)|vision|multi-?modal)(?: \w+){0,3} (?:not (?:\w+ )?(?:supported|enabled)|only supported)/i,
  /不(?:支持|接受|具备)(?:输入|上传|处理|识别|理解)?(?:图[片像]|视觉|多模态)/,
  /(?:图[片像]|视觉|多模态)(?:输入|识别|理解|内容)暂?不(?:被|受)?支持/,
];
/** Another picture would be taken. */
const ABOUT_ONE_PICTURE =
  /too large|larger|exceed|dimension|resolution|corrupt|\bformat|base64|download|(?:media|mime|image).?type|multiple|more images|animated|\bgif\b|webp|\b(?:tool|system|assistant)\b|格式|大小|尺寸|过大|超过/i;

/** Models that take no pictures. They do not learn to see while the program runs. */
const blind = new Set<string>();
/**
 * Models that have refused a picture without a reason. Who does so with a second one cannot see; but a relay may have had
 * a reason of its own, and have found another road since.
 */
const suspected = new Set<string>();
/** By model. They stay in their conversations, where they are refused with every question. */
const refusedPictures = new Map<string, Set<string>>();

/** `ask` gives refusals that can be read more than once. */
export async function askWithPictures(
  request: HttpRequest,
  ask: (request: HttpRequest) => Promise<LineAnswer>,
): Promise<LineAnswer> {
  const sent = sentWords(request);
  const body = SIGNS.some((sign) => sent.includes(sign)) ? parseObject(sentText(request)) : undefined;
  if (!body) return ask(request);
  const model = modelAsked(request);
  const askWithout = (pictures?: ReadonlySet<string>) =>
    ask({ ...request, body: JSON.stringify(withoutPictures(body, pictures)) });
  async function askBlind(): Promise<LineAnswer> {
    const answer = await askWithout();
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
  const kind = answer.refusal?.kind;
  if (!mayBePictures || kind === "too-long") return answer;
  const isAboutOne = ABOUT_ONE_PICTURE.test(refusal);
  const takesNone = !isAboutOne && TAKES_NONE.some((words) => words.test(refusal));
  const pictures = picturesIn(body);
  const refused = refusedPictures.get(model) ?? new Set();
  refusedPictures.set(model, refused);
  const isNew = (picture: string) => !refused.has(picture);
  if (!takesNone && pictures.some(isNew) && !pictures.every(isNew)) {
    const seeing = await askWithout(refused);
    if (seeing.status < 400) return seeing;
  }
  const second = await askBlind();
  if (second.status >= 400) return answer;
  const isUnexplained = !isAboutOne && !ABOUT_PICTURES.test(refusal) && kind !== "refused-content";
  const isSuspicious = isUnexplained && pictures.some(isNew);
  if (takesNone || (isSuspicious && suspected.has(model))) blind.add(model);
  else if (isSuspicious) suspected.add(model);
  for (const picture of pictures) refused.add(picture);
  return second;
}

/** In every protocol, and inside the results of tools. */
function picturesIn(value: unknown): string[] {
  if (Array.isArray(value)) return value.flatMap(picturesIn);
  if (!isRecord(value)) return [];
  return wordsInstead(value) ? [fingerprintOf(value)] : Object.values(value).flatMap(picturesIn);
}

/** Undefined for a part that is no picture. */
function wordsInstead(part: Readonly<Record<string, unknown>>): object | undefined {
  for (const { replace } of kinds) {
    const words = replace(part, NOTE);
    if (words) return words;
  }
  return undefined;
}

/** The marks for a service's cache change from one request to the next. */
const fingerprintOf = ({ cache_control: _, ...picture }: Readonly<Record<string, unknown>>) =>
  createHash("sha256").update(JSON.stringify(picture)).digest("base64");

/** Without all of them where none are named. */
function withoutPictures(value: unknown, pictures?: ReadonlySet<string>): unknown {
  if (Array.isArray(value)) return value.map((part) => withoutPictures(part, pictures));
  if (!isRecord(value)) return value;
  const words = wordsInstead(value);
  if (words) return !pictures || pictures.has(fingerprintOf(value)) ? words : value;
  const record = Object.fromEntries(
    Object.entries(value).map(([name, part]) => [name, withoutPictures(part, pictures)]),
  );
  const { role, content } = record;
  // Some services take a list of contents only where pictures are taken.
  return role && Array.isArray(content) && content.every(isPlainText)
    ? { ...record, content: content.map(({ text }) => text).join("\n\n") }
    : record;
}

const isPlainText = (part: unknown): part is { text: string } =>
  isRecord(part) && part["type"] === "text" && Object.keys(part).length === 2;
