/** One question outside any conversation, whose answer may be long: it is read as it is written. */
import type { HttpClient } from "@riziro/desktop/network";
import { clientFor, type OpenedModel } from "./model-access";
import { streamReply } from "./stream/stream-reply";

interface TextQuestion {
  prompt: string;
  system?: string | undefined;
  maxTokens: number;
  /** In characters. What says more than that fails. */
  mostText: number;
  signal: AbortSignal;
}

export async function generateText(http: HttpClient, model: OpenedModel, question: TextQuestion): Promise<string> {
  const { prompt, system, maxTokens, mostText, signal } = question;
  const request = model.adapter.formRequest({
    ...model,
    messages: [{ role: "user", content: prompt, images: [] }],
    system,
    maxTokens,
    thinkingEnabled: false,
    tools: [],
    steps: [],
  });
  const tooLong = new AbortController();
  let text = "";
  await streamReply({
    http: clientFor(model, http),
    model,
    request,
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
