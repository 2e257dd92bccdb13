/*
 * Gets a title from a model with one request, or two when the first brings none. The model's
 * adapter forms the request, askPlainly sends it, and readTitle takes the words out of either one
 * JSON object or a stream of events. Before the second try plainerBody drops the fields about
 * thinking and asks for a stream. Failures in sending and reading come back as a reason beside a
 * null title instead of being thrown.
 */
import type { HttpClient } from "@riziro/desktop/network";
import { messageOf } from "@riziro/shared";
import { withoutKey } from "@riziro/shared/providers";
import { clientFor, type OpenedModel } from "./model-access";
import type { ProviderRequest } from "./protocols";
import { parseObject } from "./service-line/failure-in";

/**
 * The status is missing when sending or reading threw.
 */
export type TitleAnswer = { title: string } | { title: null; status?: number; reason: string };

const TIME_LIMIT_MS = 30_000;
const MAXIMUM_BYTES = 256 * 1024;

/** Asks for a title at once. A provider that refuses the usual request gets a plainer one. */
export async function askForTitle(http: HttpClient, model: OpenedModel, prompt: string): Promise<TitleAnswer> {
  const request = model.adapter.formTitleRequest({ ...model, prompt });
  const first = await askPlainly(http, model, request);
  // Another body would not help against a refused key or an unknown address. A missing status
  // counts as 0, so a timeout or a broken connection does get the second try.
  if (first.title !== null || model.provider === "google" || [401, 403, 404].includes(first.status ?? 0)) return first;
  const body = plainerBody(request.body);
  // When the body already had the plainer form, the same question is not sent twice.
  if (body === request.body) return first;
  console.info("[fetchTitle] 首次未取得标题，使用兼容参数重试一次");
  const second = await askPlainly(http, model, { ...request, body });
  if (second.title !== null) return second;
  const status = second.status ?? first.status;
  const reason = `首次失败: ${first.reason}；兼容重试失败: ${second.reason}`;
  return { title: null, ...(status && { status }), reason };
}

function plainerBody(text: string): string {
  const { thinking: _, reasoning: _1, reasoning_effort: _2, ...body } = JSON.parse(text) as Record<string, unknown>;
  body["stream"] = true;
  // Only a limit that the request already names is changed, so no field is added that the protocol
  // may not know: max_tokens 128 becomes 512.
  for (const limit of ["max_tokens", "max_completion_tokens", "max_output_tokens"])
    if (limit in body) body[limit] = 512;
  return JSON.stringify(body);
}

/**
 * The default signal is made anew for each call, so two tries may take 30 seconds each. A caller's
 * own signal takes its place, and then that limit is gone.
 */
export async function askPlainly(
  http: HttpClient,
  model: OpenedModel,
  request: ProviderRequest,
  signal = AbortSignal.timeout(TIME_LIMIT_MS),
): Promise<TitleAnswer> {
  try {
    const answer = await clientFor(model, http).send({ ...request, method: "POST", signal, answerTimeoutMs: 0 });
    const { status } = answer;
    const { text } = await answer.readText(MAXIMUM_BYTES);
    // The key is taken out before the cut: a cut through the middle of it would leave a piece that
    // no longer matches.
    const excerpt = withoutKey(text.trim(), model.apiKey).slice(0, 300);
    const withExcerpt = (reason: string) => (excerpt ? `${reason}: ${excerpt}` : reason);
    if (status < 200 || status > 299) return { title: null, status, reason: withExcerpt(`HTTP ${status}`) };
    const title = readTitle(model, text);
    return title ? { title } : { title: null, status, reason: withExcerpt("响应中没有可用的标题文本") };
  } catch (error) {
    return { title: null, reason: messageOf(error) };
  }
}

/** Some providers stream whatever they are asked for. */
function readTitle({ adapter }: OpenedModel, text: string): string | null {
  // Text that is one object is a whole answer. Anything else is read line by line as a stream,
  // where only the text parts count and thoughts are passed over.
  const answer = parseObject(text);
  if (answer) return adapter.readTitle(answer);
  const read = adapter.openReader();
  let title = "";
  for (const line of text.split(/\r?\n/)) {
    const event = line.startsWith("data:") ? parseObject(line.slice(5)) : undefined;
    if (event) for (const part of read(event)) if (part.type === "text") title += part.delta;
  }
  return title.trim() || null;
}
