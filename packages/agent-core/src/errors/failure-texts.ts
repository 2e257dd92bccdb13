/** What the text of a failed request tells. Providers, gateways and libraries all have wordings of their own. */

const STREAM_INTERRUPTED =
  /HTTP\/2 stream failed|stream was interrupted|stream (?:closed|ended|disconnected) prematurely|premature close|incomplete chunked read|stream ended (?:before|without)|peer closed connection/i;

const CONNECTION_FAILED =
  /terminated|socket hang up|ECONNRESET|ETIMEDOUT|ECONNABORTED|EPIPE|ENOTFOUND|EAI_AGAIN|ECONNREFUSED|fetch failed|network error|connection (?:error|closed|reset)|other side closed|AbortError|(?:operation|request) was aborted|timed out/i;

const NETWORK_ERROR_PATTERN = new RegExp(`${CONNECTION_FAILED.source}|${STREAM_INTERRUPTED.source}`, "i");

const NETWORK_FAILURES = [
  [
    "parse_error",
    /JSON Parse error|Unable to parse JSON|Unexpected end of JSON input|Unexpected token.*JSON|is not valid JSON/i,
  ],
  ["stream_interrupted", STREAM_INTERRUPTED],
  ["timeout", /ETIMEDOUT|timed out/i],
  ["dns", /ENOTFOUND|EAI_AGAIN/i],
  ["connection_refused", /ECONNREFUSED/i],
  ["connection_reset", /ECONNRESET|ECONNABORTED|EPIPE|socket hang up/i],
] as const;

export type NetworkFailureKind = (typeof NETWORK_FAILURES)[number][0] | "unknown";

const STATUS_FORMS = [
  /API Error:\s*(\d{3})/i,
  /API error[^:]*:\s+(\d{3})/i,
  /\b(?:HTTP|status|statusCode)\s*[:=]?\s*(\d{3})\b/i,
  /\b(\d{3})\s+\{[^}]*"error"/i,
  /^[ \t]*(\d{3})\s*[:-]/m,
  /\b(\d{3})\s+status code/i,
  // The OpenAI protocols' client writes the status and then the provider's words, in whatever language.
  /^(\d{3}) \S/m,
];

export const isNetworkFailureText = (text: string): boolean => NETWORK_ERROR_PATTERN.test(text);

export function classifyNetworkFailure(text: string): NetworkFailureKind {
  return NETWORK_FAILURES.find(([, pattern]) => pattern.test(text))?.[0] ?? "unknown";
}

/** From 400 to 599; null when it names none. */
export function extractHttpStatus(text: string): number | null {
  return STATUS_FORMS.map((form) => Number(form.exec(text)?.[1])).find((code) => code >= 400 && code <= 599) ?? null;
}
