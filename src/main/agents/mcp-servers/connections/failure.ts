/** What went wrong between us and a server, as a kind and as a sentence for the person. */
import { HttpFailure } from "@riziro/desktop/network";
import { isRecord } from "@riziro/shared";
import type { McpFailureKind, McpServerEntry } from "@riziro/shared/messages";
import { withoutSecrets } from "./secrets";

/** A failure whose kind and words are known where it happens. */
export class McpFailure extends Error {
  /**
   * `describeMcpFailure` shows `message` unchanged, without masking secrets, so it must be fit for
   * the person as it stands.
   */
  constructor(
    readonly kind: McpFailureKind,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
  }
}

/** Whether a call was lost with its connection: before anybody took it, or perhaps after that. */
export function lossOf(error: unknown): "not-arrived" | "uncertain" | undefined {
  // Only an unreachable peer proves that nothing was delivered; every other kind counts as
  // uncertain.
  if (error instanceof HttpFailure) return error.kind === "unreachable" ? "not-arrived" : "uncertain";
  // The cast checks nothing: `null` or `undefined` would throw here, while other values without
  // these fields fall through to `undefined`.
  const { code, message = "" } = error as { code?: unknown; message?: string };
  // The last: a server that has been restarted does not know the session.
  if (message === "Not connected" || code === 404) return "not-arrived";
  // `undefined` means that the connection was not lost: `callTool` then rethrows the error and
  // keeps the slot.
  return /connection closed/i.test(message) || code === "EPIPE" ? "uncertain" : undefined;
}

/** The connection is as good as before: only this call has had no answer in its time. */
export function isUnanswered(error: unknown): boolean {
  const { code, message = "" } = error as { code?: unknown; message?: string };
  // Both must hold, so another error with the same code is not taken for a timeout.
  return code === -32001 && /timed out/i.test(message);
}

/**
 * Ends the walk even when a `cause` points back to its own error. Objects at depths 0 to 4 are
 * opened; at depth 5 only a bare string or number is still noted.
 */
const DEPTH = 4;

/**
 * Fills the arrays it is given, an error's own values before those nested in it, so `statuses[0]`
 * is the outermost status found.
 */
function gather(error: unknown, texts: string[], statuses: number[], depth = 0): void {
  if (typeof error === "string" || typeof error === "number") texts.push(String(error));
  if (typeof error !== "object" || error === null || depth > DEPTH) return;
  const { message, name, code, status, statusCode, cause, error: inner, data } = error as Record<string, unknown>;
  for (const text of [message, name, code]) if (["string", "number"].includes(typeof text)) texts.push(String(text));
  for (const number of [status, statusCode]) if (typeof number === "number") statuses.push(number);
  for (const next of [cause, inner, data]) gather(next, texts, statuses, depth + 1);
}

/**
 * The first match wins, so order matters: "spawn x ENOENT, timeout" is a missing command, not a
 * timeout. Patterns are in lower case because the text is lowered before the test.
 */
const RULES: readonly [McpFailureKind, RegExp, status?: number][] = [
  [
    "command-missing",
    /enoent|command not found|no such file or directory|not recognized as an internal or external command/,
  ],
  ["handshake-timeout", /etimedout|aborterror|timeout|timed out|aborted/],
  ["unauthorized", /\b401\b|unauthorized|unauthenticated|invalid[ _]token|invalid api key/, 401],
  ["forbidden", /\b403\b|forbidden|insufficient[ _]scope|permission denied/, 403],
  [
    "protocol-incompatible",
    /protocol version|unsupported protocol|protocol mismatch|json-?rpc|parse error|invalid message|unexpected token|initialize|<!doctype html|<html/,
    404,
  ],
  [
    "network",
    /econnrefused|econnreset|enotfound|ehostunreach|econnaborted|epipe|getaddrinfo|fetch failed|socket hang up|network error/,
  ],
];

export function classifyMcpFailure(error: unknown): McpFailureKind {
  if (error instanceof McpFailure) return error.kind;
  const [texts, statuses]: [string[], number[]] = [[], []];
  gather(error, texts, statuses);
  const text = texts.join(" | ").toLowerCase();
  // An error "no" whose cause has status 401 gives the text "no | error", which fits no pattern,
  // and the statuses [401], so the third rule decides by number.
  return (
    RULES.find(([, pattern, status]) => pattern.test(text) || (status && statuses[0] === status))?.[0] ?? "unknown"
  );
}

/**
 * Known kinds get a fixed sentence without the server's words; `unknown` also serves as the
 * lead-in to a detail.
 */
const SENTENCES: Record<McpFailureKind, string> = {
  "command-missing": "找不到启动命令。请确认它已经安装，或者填写完整路径",
  "handshake-timeout": "服务器没有及时响应。请确认它能正常启动，或调大启动超时",
  unauthorized: "服务器没有接受凭据（401）。请检查请求头里的令牌或密钥",
  forbidden: "服务器拒绝访问（403）。请检查凭据是否有足够的权限",
  "protocol-incompatible": "对方的回答不是可用的 MCP 协议。请检查地址和连接方式",
  network: "连不上服务器。请检查地址、端口和网络，并确认服务器正在运行",
  unknown: "连接失败",
};

const LONGEST_DETAIL = 200;

export function describeMcpFailure(error: unknown, entry: McpServerEntry): { reason: McpFailureKind; message: string } {
  const reason = classifyMcpFailure(error);
  if (error instanceof McpFailure) return { reason, message: error.message };
  if (reason !== "unknown") return { reason, message: SENTENCES[reason] };
  const said = isRecord(error) || error instanceof Error ? String((error as Error).message ?? "") : "";
  // Masking comes before cutting: a secret cut in half at the limit might no longer be recognised,
  // and its beginning would be shown.
  const detail = withoutSecrets(said, entry).slice(0, LONGEST_DETAIL);
  return { reason, message: detail ? `${SENTENCES.unknown}：${detail}` : SENTENCES.unknown };
}
