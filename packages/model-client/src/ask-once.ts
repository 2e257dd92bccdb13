/** One short question outside any conversation, in the plain form in which a title is asked for. */
import type { HttpClient } from "@riziro/desktop/network";
import { outputLimitField } from "@riziro/shared/providers";
import { askPlainly } from "./ask-for-title";
import type { OpenedModel } from "./model-access";
import { googleGenerativeAi } from "./protocols/google-generative-ai";
import { openAiCompletions } from "./protocols/openai-completions";
import { openAiResponses } from "./protocols/openai-responses";

export interface OneShotQuestion {
  system: string;
  user: string;
  maxTokens: number;
  /** Only where the protocol can ask for it. */
  wantsJson: boolean;
  /**
   * The only time limit there is: given to askPlainly, it takes the place of its default of 30
   * seconds.
   */
  signal: AbortSignal;
}

/** Throws a sentence when no words come. */
export async function askOnce(http: HttpClient, model: OpenedModel, question: OneShotQuestion): Promise<string> {
  // The title request lends its address, its headers and the frame of its body. What makes it a
  // title request is then overwritten.
  const request = model.adapter.formTitleRequest({ ...model, prompt: question.user });
  const body = shapeOneShotRequestBody(JSON.parse(request.body) as object, model, question);
  const ask = (sent: object) => askPlainly(http, model, { ...request, body: JSON.stringify(sent) }, question.signal);
  let answer = await ask(body);
  // Models that think take no temperature.
  if (answer.title === null && answer.status === 400 && /temperature/i.test(answer.reason)) {
    // JSON.stringify leaves out a field that is undefined, so the temperature at the top of the
    // body is not sent as null but not at all. This happens once, and a second refusal is thrown
    // below.
    answer = await ask({ ...body, temperature: undefined });
  }
  // An answer that succeeded but held no text ends here too, with the reason that askPlainly gave.
  if (answer.title === null) throw new Error(answer.reason);
  return answer.title;
}

/**
 * What stands after ...body wins over the fields of the title request, and fields not named here
 * are kept. The protocol is told by the identity of the adapter object, so a copy of an adapter
 * would fall to the default form.
 */
function shapeOneShotRequestBody(body: object, model: OpenedModel, question: OneShotQuestion): object {
  const { system, user, maxTokens, wantsJson } = question;
  const messages = [{ role: "user", content: user }];
  switch (model.adapter) {
    // The user's words are already in the body, from the prompt above. The generationConfig is
    // replaced as a whole, so nothing of the title's settings in it remains. Without wantsJson,
    // format is false, and spreading false adds nothing.
    case googleGenerativeAi: {
      const format = wantsJson && { responseMimeType: "application/json" };
      const generationConfig = { maxOutputTokens: maxTokens, temperature: 0, ...format };
      return { ...body, generationConfig, systemInstruction: { parts: [{ text: system }] } };
    }
    case openAiResponses:
      return { ...body, instructions: system, input: messages, max_output_tokens: maxTokens, temperature: 0 };
    // The name of the limit field depends on the address and the model, so it is computed.
    case openAiCompletions:
      return {
        ...body,
        messages: [{ role: "system", content: system }, ...messages],
        [outputLimitField(model.baseUrl, model.modelId)]: maxTokens,
        temperature: 0,
        ...(wantsJson && { response_format: { type: "json_object" } }),
      };
    default:
      return { ...body, system, messages, max_tokens: maxTokens, temperature: 0 };
  }
}
