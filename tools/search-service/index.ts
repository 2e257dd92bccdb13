/** A search service on this machine. It finds the same few pages for every query, and remembers what it was asked. */
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

interface FoundPage {
  title: string;
  url: string;
  content: string;
  score?: number;
}

interface ServiceRequest {
  readonly method: string;
  /** With its query. */
  readonly path: string;
  readonly isKeyRight: boolean;
  readonly body: string;
  /** The client went away before the answer. */
  isAbandoned: boolean;
}

interface SearchService {
  /**
   * `/search` searches and `/extract` reads a page. For trying tools of one's own, `/echo/…` answers with what it was
   * sent, and `/silence/…` never answers.
   */
  readonly url: string;
  readonly requests: readonly ServiceRequest[];
  close(): Promise<void>;
}

const PAGES: readonly FoundPage[] = [
  {
    title: "二十四节气与农事安排",
    url: "https://example.com/solar-terms",
    content: "清明前后，种瓜点豆。各地的物候不同，播种的日子要按当地的地温来定，不能只看日历。",
    score: 0.93,
  },
  {
    title: "阳台种菜入门：从一盆小葱开始",
    url: "https://example.org/balcony/first-steps",
    content: "每天有四个小时以上的日照，就可以种大多数叶菜。盆要深，土要松，浇水见干见湿。",
    score: 0.81,
  },
  {
    title: "常见蔬菜的轮作表",
    url: "https://example.net/rotation",
    content: "同一块地不要连年种同一科的作物。豆类之后种叶菜，叶菜之后种根菜。",
    score: 0.64,
  },
];

export async function startSearchService(options: {
  /** The only key that is right. */
  key: string;
  port?: number;
  pages?: readonly FoundPage[];
}): Promise<SearchService> {
  const { key, port = 0, pages = PAGES } = options;
  const requests: ServiceRequest[] = [];
  const explain = () => ({ detail: { error: "Bad request" } });
  const { url, close } = await startLoopbackServer(answer, { port, explain });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "", url: path = "" } = request;
    const sentKey = request.headers.authorization?.replace(/^Bearer /, "");
    const record = { method, path, isKeyRight: sentKey === key, body: await text(request), isAbandoned: false };
    requests.push(record);
    response.on("close", () => (record.isAbandoned = !response.writableFinished));

    if (path.startsWith("/silence")) return;
    // Some services repeat the key that they refuse.
    if (!record.isKeyRight) return sendJson(response, 401, { detail: { error: `Invalid API key: ${sentKey}` } });
    if (path.startsWith("/echo")) return sendJson(response, 200, { received: { method, path, body: record.body } });
    if (method === "POST" && path === "/extract") {
      const { urls: url } = JSON.parse(record.body) as { urls: string };
      const results = pages.filter((page) => page.url === url).map(({ content }) => ({ url, raw_content: content }));
      return sendJson(response, 200, {
        results,
        failed_results: results.length > 0 ? [] : [{ url, error: "Not found" }],
      });
    }
    if (method !== "POST" || path !== "/search") return sendJson(response, 404, { detail: { error: "Not found" } });
    const { query, max_results: most } = JSON.parse(record.body) as { query: string; max_results: number };
    sendJson(response, 200, { query, answer: `这是本机演示服务对“${query}”的回答。`, results: pages.slice(0, most) });
  }

  return {
    url,
    requests,
    close,
  };
}
