import type { HttpAnswer, HttpClient, HttpRequest } from "./http-client";

const MOST_REDIRECTS = 5;

/** Each address on the way has to pass, the first one too. `authorization` stays with the site that it is meant for. */
export async function followRedirects(
  http: Pick<HttpClient, "send">,
  request: HttpRequest,
  mayAsk: (url: URL) => boolean = () => true,
): Promise<HttpAnswer> {
  let url = new URL(request.url);
  const { origin } = url;
  const { authorization: _, ...headersForOthers } = request.headers ?? {};
  for (let redirects = 0; ; redirects++) {
    if (!mayAsk(url)) throw new Error(`地址不安全，已拒绝：${url.origin}`);
    const headers = url.origin === origin ? request.headers : headersForOthers;
    const answer = await http.send({ ...request, url: url.href, ...(headers && { headers }) });
    const { location } = answer.headers;
    if (answer.status < 300 || answer.status > 399 || typeof location !== "string") return answer;
    await answer.readText(0).catch(() => {});
    if (redirects === MOST_REDIRECTS) throw new Error("重定向次数过多");
    url = new URL(location, url);
  }
}
