/** A small tea shop on this machine, made with React, in which people and agents can try the browser. */
import type { IncomingMessage, ServerResponse } from "node:http";
import path from "node:path";
import { text } from "node:stream/consumers";
import { build } from "esbuild";
import { projectFolder } from "../setup/project.mjs";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";
import { shopAccount } from "./account";

interface Shop {
  /**
   * The base address of the pages and of the API.
   */
  readonly url: string;
  /** What was ordered, and where it goes. */
  readonly orders: readonly Order[];
  close(): Promise<void>;
}

/**
 * Also the type given to parsed request bodies, which are read for only some of these fields.
 */
interface Order {
  customer: string;
  tea: string;
  recipient: string;
}

const teas = [
  { id: "longjing", name: "龙井", origin: "杭州", price: 128 },
  { id: "tieguanyin", name: "铁观音", origin: "安溪", price: 96 },
  { id: "puer", name: "普洱", origin: "勐海", price: 158 },
  { id: "baihao", name: "白毫银针", origin: "福鼎", price: 210 },
  { id: "dahongpao", name: "大红袍", origin: "武夷山", price: 188 },
];

/**
 * One name picks both the page and its bundle: "address" loads /address.js.
 */
const document = (script: string) =>
  `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>山间茶铺</title><div id="root"></div><script src="/${script}.js"></script>`;

export async function startShop({ port = 0 } = {}): Promise<Shop> {
  // Bundled before the server starts, so that the first request already finds the scripts.
  const scripts = await bundlePages();
  // The caller gets this same array, so orders placed later show up in it.
  const orders: Order[] = [];
  /** The recipient that the form in the frame has saved, by customer. */
  const recipients = new Map<string, string>();
  const { url, close } = await startLoopbackServer(answer, { port });

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A request carries only path and query; the shop's own address completes it to a URL that can
    // be parsed.
    const { pathname, searchParams } = new URL(request.url ?? "/", url);
    // An empty string stands for nobody signed in. The name is percent-encoded in the cookie
    // because a header cannot carry Chinese characters as they are.
    const customer = decodeURIComponent(/customer=([^;]+)/.exec(request.headers.cookie ?? "")?.[1] ?? "");
    const json = (value: unknown, status = 200) => sendJson(response, status, value);
    // The path "/shop.js" looks up "shop.js"; "/" looks up an empty name, finds nothing and goes
    // on to the routes.
    const script = scripts.get(pathname.slice(1));
    if (script !== undefined) return send(response, 200, "text/javascript", script);
    // The query is not part of the match, so "/api/teas?q=x" still reaches its case.
    switch (`${request.method} ${pathname}`) {
      case "GET /":
        return send(response, 200, "text/html", document("shop"));
      case "GET /address":
        return send(response, 200, "text/html", document("address"));
      case "GET /api/session":
        return json({ customer });
      case "POST /api/session": {
        const { name, password } = JSON.parse(await text(request)) as typeof shopAccount;
        if (name !== shopAccount.name || password !== shopAccount.password) return json({}, 401);
        // Scripts cannot read an HttpOnly cookie, so a page learns who is signed in from GET
        // /api/session.
        response.setHeader("set-cookie", `customer=${encodeURIComponent(name)}; Path=/; HttpOnly; Max-Age=86400`);
        return json({ customer: name });
      }
      case "GET /api/teas": {
        const wanted = searchParams.get("q") ?? "";
        // Every text includes the empty one, so no query lists all teas; "杭" finds 龙井 by its
        // origin.
        return json(teas.filter(({ name, origin }) => name.includes(wanted) || origin.includes(wanted)));
      }
      case "POST /api/recipient": {
        // Lets a page of another origin read the answer. The customer comes from the body here,
        // not from the cookie.
        response.setHeader("access-control-allow-origin", "*");
        const { customer, recipient } = JSON.parse(await text(request)) as Order;
        recipients.set(customer, recipient);
        return json({});
      }
      case "POST /api/orders": {
        const { tea } = JSON.parse(await text(request)) as Order;
        const recipient = recipients.get(customer);
        // An order needs a signed-in customer whose recipient was saved before; the recipient is
        // not taken from the order's own body.
        if (!customer || !recipient) return json({}, 400);
        orders.push({ customer, tea, recipient });
        // The first order is number 1; as orders are only appended, numbers do not repeat.
        return json({ number: orders.length });
      }
      case "GET /receipt": {
        // The `filename*` form takes percent-encoded UTF-8, which the Chinese file name needs.
        response.setHeader("content-disposition", `attachment; filename*=UTF-8''${encodeURIComponent("收据.txt")}`);
        const lines = orders.filter((order) => order.customer === customer).map(({ tea }) => tea);
        return send(response, customer ? 200 : 401, "text/plain", `山间茶铺\n${lines.join("\n")}\n`);
      }
    }
    // Each case above returns, so only an unmatched method and path get here.
    send(response, 404, "text/plain", "没有这个页面");
  }

  return { url, orders, close };
}

/**
 * Nothing is written to disk: `outdir` only gives the outputs their names. Defining NODE_ENV
 * selects React's production code and leaves no reference to `process`, which browsers lack.
 */
async function bundlePages(): Promise<Map<string, string>> {
  const { outputFiles } = await build({
    entryPoints: ["shop", "address"].map((name) => path.join(projectFolder, `tools/shop/page/${name}.tsx`)),
    outdir: "/",
    bundle: true,
    write: false,
    minify: true,
    jsx: "automatic",
    logLevel: "warning",
    define: { "process.env.NODE_ENV": '"production"' },
  });
  // Keyed by bare file name, such as "address.js", as the request handler looks them up.
  return new Map(outputFiles.map((file) => [path.basename(file.path), file.text]));
}

function send(response: ServerResponse, status: number, type: string, body: string): void {
  response.writeHead(status, { "content-type": `${type}; charset=utf-8` }).end(body);
}
