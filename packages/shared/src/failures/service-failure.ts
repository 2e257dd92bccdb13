/**
 * A model's service has not answered, or not to the end. What that means is read once, where its answer comes in
 * (`model-client`'s service line), and everybody else looks only at this.
 */
import type { ReplyFailureCode, AgentErrorCode } from "./codes";

export interface ServiceFailure {
  kind: FailureKind;
  /** 0 where none is known. */
  status: number;
  /** The service's own sentence. Empty when it has none. */
  words: string;
  /** How long the service wants to be left alone. 0 when it does not say so. */
  restMs: number;
}

interface Consequences {
  /** Its name in Chat. */
  reply: ReplyFailureCode;
  /** Its name in an agent's turn. */
  turn: AgentErrorCode;
  /**
   * Whether the same request is sent again without a word of the person: for some minutes where nobody has begun with it,
   * a few times where it may have to be paid again.
   */
  again: "for-minutes" | "a-few-times" | "never";
  /** Work that nobody watches, such as a goal, goes on after a while. */
  passes: boolean;
}

export type FailureKind = keyof typeof FAILURES;

/** All that follows from each. Agents compact the conversation after "too-long", and after nothing else. */
export const FAILURES = {
  /** More was asked in a moment than the service allows. */
  "too-fast": { reply: "rate_limited", turn: "rate_limited", again: "for-minutes", passes: true },
  /** What a plan allows in some hours or days is used up. */
  "used-up": { reply: "rate_limited", turn: "rate_limited", again: "never", passes: true },
  busy: { reply: "upstream_unavailable", turn: "provider_error", again: "for-minutes", passes: true },
  unavailable: { reply: "upstream_unavailable", turn: "service_unavailable", again: "for-minutes", passes: true },
  /** Something has broken there while it worked on the request. */
  failing: { reply: "upstream_unavailable", turn: "service_error", again: "a-few-times", passes: true },
  /** A gateway has not waited for the model, which had begun all the same: each repetition may have to be paid. */
  "given-up": { reply: "upstream_unavailable", turn: "service_error", again: "never", passes: true },
  "no-money": { reply: "billing_error", turn: "billing_error", again: "never", passes: false },
  "wrong-key": { reply: "invalid_api_key", turn: "invalid_api_key", again: "never", passes: false },
  /** For want of a right, in this region, or because the person has to switch something on there. */
  "not-allowed": { reply: "forbidden", turn: "forbidden", again: "never", passes: false },
  /** There is no such model, or no such address. */
  "not-found": { reply: "not_found", turn: "invalid_model", again: "never", passes: false },
  "too-long": { reply: "prompt_too_long", turn: "prompt_too_long", again: "never", passes: false },
  "refused-content": { reply: "content_refused", turn: "content_refused", again: "never", passes: false },
  /** The conversation holds thoughts that another model has signed. */
  "foreign-thoughts": { reply: "invalid_request", turn: "thinking_signature_invalid", again: "never", passes: false },
  "bad-request": { reply: "invalid_request", turn: "invalid_request", again: "never", passes: false },
  /** Of a subscription that has no key. */
  "login-expired": { reply: "invalid_api_key", turn: "login_expired", again: "never", passes: false },
  /** Of the team account. */
  "signed-out": { reply: "account_signed_out", turn: "account_signed_out", again: "never", passes: false },
  "no-credits": { reply: "insufficient_credits", turn: "insufficient_credits", again: "never", passes: false },
} as const satisfies Record<string, Consequences>;

/** Nobody waits longer for a service that says when it will answer again. */
export const LONGEST_REST_MS = 120_000;

/** Whether the same request may succeed in a moment. */
export const mayPassSoon = ({ kind, restMs }: ServiceFailure): boolean =>
  FAILURES[kind].again !== "never" && restMs <= LONGEST_REST_MS;

/** In the place of an answer, or in the midst of one. */
export class ServiceRefusal extends Error {
  override name = "ServiceRefusal";
  /** How often it was asked before it was given up. */
  attempts = 1;
  constructor(readonly failure: ServiceFailure) {
    super(writeFailure(failure));
  }
}

/**
 * For those who can pass on only a text: "HTTP 429 (too-fast, 20 s): Rate limit reached". It may get words around it on its
 * way, and is understood all the same.
 */
export function writeFailure({ kind, status, words, restMs }: ServiceFailure): string {
  const rest = restMs > 0 ? `, ${restMs / 1000} s` : "";
  return `HTTP ${status || 200} (${kind}${rest})${words && `: ${words}`}`;
}

const WRITTEN = /HTTP (\d{3}) \(([a-z-]+)(?:, ([\d.]+) s)?\)(?:: ([^]*))?/;

export function writtenFailureIn(text: string): ServiceFailure | undefined {
  const [, status, kind = "", rest = 0, words = ""] = WRITTEN.exec(text) ?? [];
  if (!Object.hasOwn(FAILURES, kind)) return undefined;
  const known = Number(status);
  return { kind: kind as FailureKind, status: known < 400 ? 0 : known, words, restMs: Number(rest) * 1000 };
}
