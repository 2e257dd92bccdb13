/*
 * Runs a loopback HTTP server that the browser uses as its proxy and that carries requests and
 * WebSockets of pages to the host. Plain requests go through answer, which picks the bridge or a
 * scheme's server by host name. WebSockets come through a CONNECT tunnel, or directly once that is
 * allowed, and end in openLine. Both ways find their window by ticket in the shared map of lines,
 * which admit fills and which pushes to all windows walk through.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Duplex } from "node:stream";
import { text } from "node:stream/consumers";
import { linePath, lineProtocol, parcelPath, synchronousPath, ticketHeader } from "@riziro/shared/wire";
import { viewPath, viewProtocol } from "@riziro/shared/web-view";
import { WebSocketServer, type WebSocket } from "ws";
import { createMessageRegistry } from "../../messages";
import { isSameSecret } from "../../network/same-secret";
import { createStrangers } from "../../network/strangers";
import type { PageMessages, PageScheme } from "../../runtime";
import { createAppAccess } from "./access";
import { appHost, createAddresses, readAddressKey, startAddress } from "./addresses";
import type { PageServer, PageServerPorts } from "./contract";
import { refuse, respond, type SchemeServer } from "./scheme-response";
import { createViewTickets } from "./view-tickets";
import { createWindowLine, toHostMessages, type WindowLine } from "./window-line";

const largestMessage = 1024 ** 3;

export async function createPageServer(ports: PageServerPorts): Promise<PageServer> {
  const addresses = createAddresses(await readAddressKey(ports.folder));
  const access = createAppAccess();
  // sendTo is a const set further down, after the server listens, so the registry may call back
  // only once that line has run; earlier it would throw.
  const registry = createMessageRegistry((names) => sendTo(undefined, "window:answers-outdated", [names]));
  const schemeServers = new Map<PageScheme, SchemeServer>();
  const lines = new Map<string, WindowLine>();
  const strangers = createStrangers();
  let acceptsDirect = false;

  const lineOf = (ticket: unknown) =>
    typeof ticket === "string" ? [...lines.values()].find((line) => isSameSecret(ticket, line.ticket)) : undefined;

  /** A proxy is asked for whole addresses. Whoever comes directly, like a page of another browser, is not ours. */
  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = addressAskedFor(request, acceptsDirect);
    // Answered before access is checked, because startProvenBrowser loads this page before it sets
    // the cookies.
    if (url?.href === startAddress) {
      response.writeHead(200, { "cache-control": "no-store", "content-type": "text/html; charset=utf-8" });
      return void response.end(ports.startPage());
    }
    const place = url && addresses.schemePlaceOf(url.hostname);
    if (!place || (place.scheme === "app" && !access.mayLoad(request.headers))) return refuse(response, 403);
    strangers.trust(request.socket);

    // On the app host these paths belong to the bridge and need a window's ticket on top of
    // mayLoad.
    if (place.scheme === "app" && url.pathname.startsWith("/-/")) {
      const line = lineOf(request.headers[ticketHeader]);
      return line ? answerBridge(line, url.pathname, request, response) : refuse(response, 403);
    }
    return respond(place, url, request, response, schemeServers.get(place.scheme));
  }

  async function answerBridge(
    line: WindowLine,
    path: string,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    response.setHeader("cache-control", "no-store");
    if (path === synchronousPath && request.method === "POST" && access.maySpeak(request.headers)) {
      response.setHeader("content-type", "text/plain; charset=utf-8");
      // The line turns errors into a failure record, so the page reads the outcome from the text,
      // not from the status.
      return void response.end(await line.answerSynchronously(await text(request)));
    }
    // The rest of the path is the parcel's number: "7" after the prefix asks for parcel 7. Without
    // a connected page there is none, which gives 404.
    const parcel = path.startsWith(parcelPath) && line.takeParcel(Number(path.slice(parcelPath.length)));
    if (!parcel) return refuse(response, 404);
    response.end(parcel);
  }

  const proxy = createServer((request, response) => {
    answer(request, response).catch((error: NodeJS.ErrnoException) => {
      // The page may drop what it has asked for at any time.
      if (!error.code?.startsWith("ERR_STREAM_")) console.error(`[页面服务] ${request.url}`, error);
      // Once headers are out the status cannot change, so the connection is cut and the page does
      // not take a partial body for a whole one.
      if (response.headersSent) response.destroy();
      else refuse(response, 500);
    });
  });
  proxy.on("connection", strangers.arrive);
  // Our browser closes idle connections itself; if we did, it could meet a message on its way.
  proxy.keepAliveTimeout = 0;
  proxy.requestTimeout = 0;

  // Browsers ask a proxy for a tunnel before they open a WebSocket in it.
  const tunnelled = createServer((_, response) => refuse(response, 403));
  proxy.on("connect", (request: IncomingMessage, socket: Duplex) => {
    // Node hands over the bare socket without an error listener; an unhandled error event would
    // end the process.
    socket.on("error", () => socket.destroy());
    if (request.url !== `${appHost}:80`) return refuseSocket(socket);
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    // This second server never listens. It is given the socket as if it had accepted it, parses
    // the HTTP inside the tunnel and emits the upgrade that openLine waits for.
    tunnelled.emit("connection", socket);
  });

  const views = createViewTickets();
  const sockets = new Set<Duplex>();
  const webSockets = new WebSocketServer({
    noServer: true,
    maxPayload: largestMessage,
    perMessageDeflate: false,
    skipUTF8Validation: true,
    // The client offers the protocol and then the ticket; only the first is sent back, which
    // completes the handshake without repeating the ticket.
    handleProtocols: ([protocol = ""]) => protocol,
  });
  tunnelled.on("upgrade", openLine);
  function openLine(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on("error", () => socket.destroy());
    const [path, query] = request.url!.split("?");
    const [protocol, ticket] = (request.headers["sec-websocket-protocol"] ?? "").split(/, ?/);
    const connect = access.maySpeak(request.headers) && connectionFor(`${protocol} ${path}`, ticket ?? "", query);
    if (!connect) return refuseSocket(socket);
    strangers.trust(socket);
    // An upgraded socket is no longer closed by closeAllConnections, so close needs this set to
    // find it.
    sockets.add(socket);
    socket.on("close", () => sockets.delete(socket));
    webSockets.handleUpgrade(request, socket, head, connect);
  }

  function connectionFor(route: string, ticket: string, query?: string): ((socket: WebSocket) => void) | undefined {
    if (route === `${viewProtocol} ${viewPath}`) return views.connectionFor(ticket);
    const line = route === `${lineProtocol} ${linePath}` ? lineOf(ticket) : undefined;
    const page = new URLSearchParams(query);
    // A missing count gives Number(null), which is 0, and a missing page gives an empty name.
    return line && ((socket) => line.connect(socket, page.get("page") ?? "", Number(page.get("received"))));
  }

  await new Promise<void>((resolve, reject) => {
    // Port 0 lets the system choose a free one. A failure to bind rejects, so createPageServer
    // fails too.
    proxy.once("error", reject).listen(0, "127.0.0.1", resolve);
  });

  const sendTo = (except: string | undefined, name: string, payload: readonly unknown[]) => {
    // Encoded once and shared by all lines that receive it.
    const messages = toHostMessages(["push", name, payload]);
    for (const [id, line] of lines) {
      if (id !== except && !line.isHidden && registry.mayHear(id, name, payload)) line.push(messages);
    }
  };
  const messages: PageMessages = {
    ...registry,
    sendToAll: (name, ...payload) => sendTo(undefined, name, payload),
    sendToOthers: (except, name, ...payload) => sendTo(except.id, name, payload),
  };

  // reachesServer compares this text with the address and port that the browser reports, so it
  // must stay in the form ip:port.
  const proxyAddress = `127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  return {
    proxyAddress,
    cookies: access.cookies,
    acceptDirectRequests() {
      // A second call must not add the listener again, or each upgrade would be handled twice.
      if (!acceptsDirect) proxy.on("upgrade", openLine);
      acceptsDirect = true;
    },
    schemes: {
      addressOf: addresses.addressOf,
      policySourceOf: addresses.policySourceOf,
      routeTo: (...schemes) => ({
        proxyAddress,
        serves: (name) => schemes.some((scheme) => addresses.schemePlaceOf(name)?.scheme === scheme),
      }),
      serve(scheme, server) {
        if (schemeServers.has(scheme)) throw new Error(`"${scheme}" is already served`);
        schemeServers.set(scheme, server);
        return () => {
          // A late call must not remove a server that has since been registered for the same
          // scheme.
          if (schemeServers.get(scheme) === server) schemeServers.delete(scheme);
        };
      },
    },
    messages,
    admitView: views.admit,

    admit(request) {
      const line = createWindowLine(request, registry, ports);
      const { id } = "window" in request ? request.window : request.page;
      lines.set(id, line);
      return {
        ...line,
        send: (name, payload) => void (registry.mayHear(id, name, payload) && line.send(name, payload)),
        end() {
          // If the same id was admitted again, the newer line stays in the map; this one is
          // disconnected either way.
          if (lines.get(id) === line) lines.delete(id);
          line.disconnect();
        },
      };
    },

    close() {
      for (const line of lines.values()) line.disconnect();
      lines.clear();
      for (const socket of sockets) socket.destroy();
      strangers.dismissAll();
      return new Promise((resolve) => {
        proxy.close(() => resolve());
        // close calls back only when the connections are gone, and idle ones have no timeout here,
        // so they are ended at once.
        proxy.closeAllConnections();
      });
    },
  };
}

function refuseSocket(socket: Duplex): void {
  socket.end("HTTP/1.1 403 Forbidden\r\ncontent-length: 0\r\n\r\n");
}

function addressAskedFor({ url = "", headers: { host } }: IncomingMessage, acceptsDirect: boolean): URL | undefined {
  const whole = acceptsDirect && url.startsWith("/") ? `http://${host}${url}` : url;
  const address = whole.startsWith("http://") ? URL.parse(whole) : null;
  // Another browser would have to name our port.
  return address && address.host === host && address.port === "" ? address : undefined;
}
