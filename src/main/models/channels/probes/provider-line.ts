import type { HttpAnswer, HttpClient, HttpRequest } from "@riziro/desktop/network";
import { protocolAdapters, serviceLine } from "@riziro/model-client";
import { withoutKey } from "@riziro/shared/providers";
import type { ProbeTarget } from "./target";

export interface ProviderAnswer {
  status: number;
  /** Wherever the provider repeated the key, stars stand in its place. */
  text: string;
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
      const answer = await serviceLine(http).send(request);
      refuseRedirect(answer, url);
      const { text, isComplete } = await answer.readText(MAXIMUM_BYTES);
      if (!isComplete) throw new Error("供应商的回答过大，已停止接收");
      return { status: answer.status, text: withoutKey(text, key), address: url.replace(/[?#].*$/, "") };
    },
  };
}

/** Followed, it would carry the key to an address that nobody has typed. */
function refuseRedirect({ status, headers }: HttpAnswer, url: string): void {
  if (status < 300 || status > 399) return;
  const location = String(headers["location"] ?? "");
  const place = URL.canParse(location, url) ? new URL(location, url) : undefined;
  throw new Error(
    place
      ? `服务端点转到了 ${place.origin}${place.pathname}，为保护密钥没有跟随；如果这是正确的地址，请直接填写`
      : "服务端点转到了别处，为保护密钥没有跟随",
  );
}
