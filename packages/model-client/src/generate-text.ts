/** One question outside any conversation, whose answer may be long: it is read as it is written. */
import type { HttpClient } from "@riziro/desktop/network";
import { outputLimitField } from "@riziro/shared/providers";
import { clientFor, type OpenedModel } from "./model-access";
import { anthropicMessages } from "./protocols/anthropic-messages";
import { googleGenerativeAi } from "./protocols/google-generative-ai";
import { openAiResponses } from "./protocols/openai-responses";
import { streamReply } from "./stream/stream-reply";

export interface TextQuestion {
  prompt: string;
  system?: string | undefined;
  maxTokens: number;
  /** In characters. What says more than that fails. */
  mostText: number;
  signal: AbortSignal;
}

export async function generateText(http: HttpClient, model: OpenedModel, question: TextQuestion): Promise<string> {
  const { prompt, system, maxTokens, mostText, signal } = question;
  const { provider, adapter, apiKey } = model;
  const request = adapter.formRequest({
    ...model,
    messages: [{ role: "user", content: prompt, images: [] }],
    systemMessage: system,
    thinkingEnabled: false,
    tools: [],
    steps: [],
  });
  const tooLong = new AbortController();
  let text = "";
  await streamReply({
    http: clientFor(model, http),
    adapter,
    provider,
    apiKey,
    request: { ...request, body: JSON.stringify(limited(JSON.parse(request.body) as object, model, maxTokens)) },
    signal: AbortSignal.any([signal, tooLong.signal]),
    // Who asks has set a limit for the whole.
    answerTimeoutMs: 0,
    silenceTimeoutMs: 0,
    onEvent(event) {
      if (event.type === "text") text += event.delta;
      if (text.length > mostText) tooLong.abort(new Error("回答过长"));
    },
  });
  tooLong.signal.throwIfAborted();
  return text;
}

function limited(body: object, { adapter, baseUrl, modelId }: OpenedModel, maxTokens: number): object {
  if (adapter === googleGenerativeAi) {
    const { generationConfig } = body as { generationConfig?: object };
    return { ...body, generationConfig: { ...generationConfig, maxOutputTokens: maxTokens } };
  }
  if (adapter === openAiResponses) return { ...body, max_output_tokens: maxTokens };
  if (adapter === anthropicMessages) return { ...body, max_tokens: maxTokens };
  return { ...body, [outputLimitField(baseUrl, modelId)]: maxTokens };
}
