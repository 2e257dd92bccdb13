import type { HttpAnswer, HttpClient, HttpRequest } from "./http-client";

const MOST_REDIRECTS = 5;

/** For requests without a key. Each address on the way has to pass, the first one too. */
export async function followRedirects(
  http: Pick<HttpClient, "send">,
  request: HttpRequest,
  mayAsk: (url: URL) => boolean = () => true,
): Promise<HttpAnswer> {
  let url = new URL(request.url);
  for (let redirects = 0; ; redirects++) {
    if (!mayAsk(url)) throw new Error(`地址不安全，已拒绝：${url.origin}`);
    const answer = await http.send({ ...request, url: url.href });
    const { location } = answer.headers;
    if (answer.status < 300 || answer.status > 399 || typeof location !== "string") return answer;
    await answer.readText(0).catch(() => {});
    if (redirects === MOST_REDIRECTS) throw new Error("重定向次数过多");
    url = new URL(location, url);
  }
}
