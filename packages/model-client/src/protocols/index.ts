import { chatProtocolOf, type ChannelApiProtocol, type ProtocolName } from "@riziro/shared/protocols";
import { isProviderId, PROVIDER_DIRECTORY } from "@riziro/shared/providers";
import type { ProtocolAdapter } from "./adapter";
import { anthropicMessages } from "./anthropic-messages";
import { googleGenerativeAi } from "./google-generative-ai";
import { openAiCompletions } from "./openai-completions";
import { openAiResponses } from "./openai-responses";

export type * from "./adapter";

/** A row for each protocol that Chat, titles and tests speak. */
export const protocolAdapters: Readonly<Record<ProtocolName, ProtocolAdapter>> = {
  "anthropic-messages": anthropicMessages,
  "google-generative-ai": googleGenerativeAi,
  "openai-completions": openAiCompletions,
  "openai-responses": openAiResponses,
};

export interface ChosenProtocol {
  adapter: ProtocolAdapter;
  /** Whose habits the adapter follows. */
  provider: string;
}

export function chooseProtocol(
  provider: string,
  baseUrl: string,
  apiProtocol: ChannelApiProtocol | undefined,
): ChosenProtocol {
  if (!isProviderId(provider) || PROVIDER_DIRECTORY[provider].login === "always") {
    throw new Error(`不支持的供应商: ${provider}。当前版本不支持该供应商，请更新到支持它的版本。`);
  }
  const { protocol, provider: habits } = chatProtocolOf(provider, baseUrl, apiProtocol);
  return { adapter: protocolAdapters[protocol], provider: habits };
}
