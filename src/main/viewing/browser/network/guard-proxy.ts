/**
 * The only way out for the pages of the web: a proxy on this machine that goes nowhere unchecked. It serves our browser
 * alone, since it also shows the person's proxy their password.
 */
import { randomBytes } from "node:crypto";
import {
  Agent,
  createServer,
  request,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
} from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline, type Duplex } from "node:stream";
import type { ProxyLogin } from "@riziro/desktop";
import { createStrangers, isSameSecret } from "@riziro/desktop/network";
import { readFirstWords, TLS_HANDSHAKE } from "./first-words";
import {
  authorizationFor,
  bare,
  basicAuthorization,
  isTunnelRefused,
  hostAndPort,
  takesWholeAddresses,
  type Route,
  type Target,
} from "./routes";

/** What these throw ends the request: no page may go there, or nobody is there. */
interface GuardProxyPorts {
  /** Somebody came without the login. Resolves when our browsers know it again. */
  logInAgain(): Promise<void>;
  routeTo(target: Target, isEncrypted: boolean): Promise<Route>;
  checkRequest(target: Target, address: string, headers: IncomingHttpHeaders): void;
  connect(route: Route, target: Target, isEncrypted: boolean): Promise<Duplex>;
  /** Judges who is at the end of a tunnel. */
  checkSite(route: Route, target: Target): Promise<void>;
  /** The person's proxy wants another login than the one that it got. */
  loginRefused(route: Route, target: Target): void;
  /** Judges what the browser first says in a tunnel. Absent for places where every tunnel may go. */
  tunnelCheckFor(target: Target): ((first: Buffer) => Promise<void>) | undefined;
}

const PROXY_LOGIN_NEEDED = 407;
const whichLogin = { "proxy-authenticate": 'Basic realm="Riziro"', "content-length": 0 };
const tunnelRefusal = [
  `HTTP/1.1 ${PROXY_LOGIN_NEEDED} Login needed`,
  ...Object.entries(whichLogin).map(([name, value]) => `${name}: ${value}`),
  "connection: close\r\n\r\n",
].join("\r\n");

export interface GuardProxy {
  readonly address: string;
  readonly login: ProxyLogin;
  end(): Promise<void>;
}

export async function startGuardProxy(ports: GuardProxyPorts): Promise<GuardProxy> {
  const { logInAgain, routeTo, checkRequest, connect, checkSite, loginRefused, tunnelCheckFor } = ports;
  const sockets = new Set<Duplex>();
  /** Keeps connections open for the next request. */
  const agent = new Agent({ keepAlive: true });
  agent.createConnection = ({ host, port }, connected) => {
    const target = { host: host!, port: Number(port) };
    routeTo(target, false)
      .then((route) => connect(route, target, false))
      .then(
        (socket) => connected!(null, socket),
        (error: Error) => connected!(error, undefined as never),
      );
    return undefined;
  };

  const login = { username: "riziro", password: randomBytes(32).toString("hex") };
  const proof = basicAuthorization(login);
  const strangers = createStrangers();

  function isFromOurs({ headers, socket }: IncomingMessage): boolean {
    if (!isSameSecret(headers["proxy-authorization"] ?? "", proof)) return false;
    strangers.trust(socket);
    return true;
  }

  /**
   * A site can make our browser forget its logins. It hears only when it has ours again that it needs one, and then shows
   * it by itself: nobody answers for most of what a page loads.
   */
  async function refuse(socket: Duplex): Promise<void> {
    await logInAgain().catch(() => {});
    socket.end(tunnelRefusal);
  }

  const server = createServer((asked, answer) => {
    if (!isFromOurs(asked)) return void answer.writeHead(PROXY_LOGIN_NEEDED, whichLogin).end();
    forward(asked, answer).catch(() => asked.socket.destroy());
  });
  server.on("connection", (socket) => {
    keep(socket);
    strangers.arrive(socket);
  });
  server.on("connect", (asked: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on("error", () => socket.destroy());
    if (!isFromOurs(asked)) return void refuse(socket);
    openTunnel(asked.url ?? "", socket, head).catch(() => socket.destroy());
  });
  server.keepAliveTimeout = 0;
  server.requestTimeout = 0;

  function keep(socket: Duplex): void {
    sockets.add(socket);
    socket.once("close", () => sockets.delete(socket));
  }

  async function forward(asked: IncomingMessage, answer: ServerResponse): Promise<void> {
    const url = URL.parse(asked.url ?? "");
    if (url?.protocol !== "http:") return void answer.writeHead(400, { connection: "close" }).end();
    const target = { host: bare(url.hostname), port: Number(url.port || 80) };
    if (target.host.endsWith(".invalid")) {
      // Nobody has such a name: the browser has only shown its login.
      return void answer.writeHead(404, { "content-length": 0 }).end();
    }
    checkRequest(target, url.href, asked.headers);
    const route = await routeTo(target, false);
    const { proxy, addresses } = route;
    const straight = { ...target, path: url.pathname + url.search, agent };
    const byName = proxy &&
      takesWholeAddresses(proxy) && { ...hostAndPort(proxy), path: url.href, headers: authorizationFor(proxy) };
    if (byName && addresses.length === 0) send(byName);
    else send(straight, byName);

    function send(way: typeof straight | Exclude<typeof byName, false | undefined>, otherwise?: typeof byName): void {
      const onward = request({
        ...way,
        method: asked.method,
        headers: { ...passedOn(asked), host: url!.host, ...("headers" in way && way.headers) },
      });
      onward.on("response", (given) => {
        if (given.statusCode === PROXY_LOGIN_NEEDED) {
          // The browser would take it for a demand of ours.
          loginRefused(route, target);
          return void onward.destroy(new Error("no login"));
        }
        answer.writeHead(given.statusCode!, given.statusMessage, passedOn(given));
        pipeline(given, answer, () => {});
      });
      onward.on("error", (error) => {
        if (otherwise && isTunnelRefused(error)) send(otherwise);
        else asked.socket.destroy();
      });
      answer.on("close", () => onward.destroy());
      // Not before there is a way, so that another one can be tried.
      onward.once("socket", () => asked.pipe(onward));
    }
  }

  async function openTunnel(authority: string, socket: Duplex, head: Buffer): Promise<void> {
    const url = URL.parse(`http://${authority}`);
    if (!url) throw new Error("no target");
    const target = { host: bare(url.hostname), port: Number(url.port || 80) };
    const check = tunnelCheckFor(target);
    const welcome = () => socket.write("HTTP/1.1 200 OK\r\n\r\n");
    // Web sockets come this way without encryption, too.
    const isHeard = check !== undefined || (target.port !== 443 && (await routeTo(target, true)).proxy !== undefined);
    let first = head;
    if (isHeard) {
      welcome();
      first = await readFirstWords(socket, head);
      await check?.(first);
    }
    const isEncrypted = !isHeard || first[0] === TLS_HANDSHAKE;
    const route = await routeTo(target, isEncrypted);
    if (isEncrypted) await checkSite(route, target);
    const onward = await connect(route, target, isEncrypted);
    keep(onward);
    if (!isHeard) welcome();
    if (first.length > 0) onward.write(first);
    pipeline(socket, onward, socket, () => {});
  }

  await new Promise<void>((resolve, reject) => {
    server.once("error", reject).listen(0, "127.0.0.1", resolve);
  });
  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    login,
    async end() {
      agent.destroy();
      for (const socket of sockets) socket.destroy();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

const ownHeaders = ["connection", "keep-alive", "proxy-authorization", "proxy-connection", "te", "trailer", "upgrade"];

/** What concerns this connection alone stays here. */
function passedOn({ headers }: IncomingMessage) {
  const dropped = new Set([...ownHeaders, ...(headers.connection ?? "").toLowerCase().split(/, ?/)]);
  return Object.fromEntries(Object.entries(headers).filter(([name]) => !dropped.has(name)));
}
