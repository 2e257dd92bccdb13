/** Why a request got no whole answer, in a sentence for the user. Never holds a key, a path or a query. */
export class HttpFailure extends Error {
  constructor(
    readonly kind: FailureKind,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.name = "HttpFailure";
  }
}

/** "stranger": whoever answers is not the service that was meant. */
type FailureKind = "unreachable" | "timeout" | "cut-off" | "insecure" | "proxy" | "inside" | "stranger" | "other";

const explanations: readonly (readonly [codes: RegExp, kind: FailureKind, sentence: (place: string) => string])[] = [
  [/^ECONNREFUSED$/, "unreachable", (place) => `${place} 拒绝连接，请确认地址和端口正确，并且服务已启动`],
  [/^(ENOTFOUND|EAI_AGAIN|EAI_FAIL)$/, "unreachable", (place) => `找不到 ${place}，请检查地址是否正确、网络是否连通`],
  [/^E(HOST|NET)(UNREACH|DOWN)$/, "unreachable", (place) => `网络无法到达 ${place}，请检查网络连接`],
  [/^(ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT)$/, "unreachable", (place) => `连接 ${place} 超时，请检查地址和网络`],
  [/^UND_ERR_(HEADERS|BODY)_TIMEOUT$/, "timeout", (place) => `${place} 长时间没有回答`],
  [
    /^(ECONNRESET|EPIPE|UND_ERR_(SOCKET|PRX_CONN|RES_CONTENT_LENGTH_MISMATCH))$/,
    "cut-off",
    (place) => `与 ${place} 的连接在回答完成前中断了`,
  ],
  [/^(EPROTO|ERR_SSL_WRONG_VERSION_NUMBER)$/, "insecure", (place) => `${place} 不支持 https，请确认地址的开头`],
  [/CERT|^ERR_TLS|^UNABLE_TO/, "insecure", (place) => `${place} 的安全证书无效，为保护密钥已中止请求`],
  [/^HPE_|^HTTPParserError$/, "stranger", (place) => `${place} 的回答不是 HTTP，请检查地址和端口`],
];

export function explainFailure(error: unknown, url: string, proxy: string | undefined): HttpFailure {
  if (error instanceof HttpFailure) return error;
  const { code, name = "", message = "" } = error as { code?: string; name?: string; message?: string };
  const refusal = /^Proxy .*\((\d{3})\)/.exec(message)?.[1];
  if (refusal === "407") return new HttpFailure("proxy", "代理要求登录，请检查它的用户名和密码", { cause: error });
  if (refusal) return new HttpFailure("proxy", `代理拒绝转发到 ${hostOf(url)} (${refusal})`, { cause: error });

  // The client says "Invalid EOF state" when the connection ends within an answer that comes in chunks.
  const sign = message.includes("Invalid EOF state") ? "UND_ERR_SOCKET" : (code ?? name);
  const [, kind, sentence] = explanations.find(([codes]) => codes.test(sign)) ?? [];
  if (!kind || !sentence) return new HttpFailure("other", `请求 ${hostOf(url)} 失败`, { cause: error });
  // With a proxy nothing else is ever connected to.
  if (proxy && kind === "unreachable")
    return new HttpFailure("proxy", sentence(`代理 ${hostOf(proxy)}`), { cause: error });
  return new HttpFailure(kind, sentence(hostOf(url)), { cause: error });
}

function hostOf(address: string): string {
  return URL.canParse(address) ? new URL(address).host : "该地址";
}
