import type { HttpClient, HttpRequest } from "@riziro/desktop/network";
import { protocolAdapters, serviceLine } from "@riziro/model-client";
import { ServiceRefusal, type ServiceFailure } from "@riziro/shared/failures";
import type { ProbeTarget } from "./target";

export interface ProviderAnswer {
  text: string;
  /** In the place of an answer. */
  refusal?: ServiceFailure;
  /** The address that was asked, as it may be shown. */
  address: string;
}

/** A line to one provider with one key. The key goes out in requests, and never comes back. */
export interface ProviderLine {
  readonly target: ProbeTarget;
  ask(url: string, body?: object): Promise<ProviderAnswer>;
}

/** More than any provider's list of models has. */
const MAXIMUM_BYTES = 8 * 1024 * 1024;

export function openProviderLine(
  http: HttpClient,
  target: ProbeTarget,
  key: string,
  signal: AbortSignal,
): ProviderLine {
  // People copy more than the key, and a header takes only plain characters.
  if (/[^ -~]/.test(key.trim())) throw new Error("API Key 含有无法使用的字符，请重新复制");
  const { withKey } = protocolAdapters[target.protocol];
  return {
    target,
    async ask(url, body) {
      const request: HttpRequest = {
        ...withKey(url, { provider: target.provider, apiKey: key }),
        signal,
        ...(body && { method: "POST", body: JSON.stringify(body) }),
      };
      const address = url.replace(/[?#].*$/, "");
      try {
        const answer = await serviceLine(http).send(request);
        const { text, isComplete } = await answer.readText(MAXIMUM_BYTES);
        if (!isComplete) throw new Error("供应商的回答过大，已停止接收");
        return { text, address };
      } catch (error) {
        if (error instanceof ServiceRefusal) return { text: "", refusal: error.failure, address };
        throw error;
      }
    },
  };
}
