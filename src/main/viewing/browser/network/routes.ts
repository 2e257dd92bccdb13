/** Connections to where a page wants to go: straight, or through the proxy of the person. */
import type { LookupAddress } from "node:dns";
import { request } from "node:http";
import { request as secureRequest } from "node:https";
import { connect, isIP, type LookupFunction } from "node:net";
import type { Duplex } from "node:stream";
import type { ProxyLogin } from "@riziro/desktop";
import { messageOf } from "@riziro/shared";

export interface Target {
  host: string;
  port: number;
}

export interface Route {
  /** The proxy of the person; without one the route leads to these addresses, whatever the name means by now. */
  proxy?: URL | undefined;
  addresses: readonly LookupAddress[];
}

/**
 * At the end of an encrypted connection somebody proves to have the name. An unencrypted one leads to the address that was
 * checked: to the proxy, the same name can mean the machine on which it runs.
 */
export function connectAlong({ proxy, addresses }: Route, target: Target, isEncrypted = true): Promise<Duplex> {
  if (!proxy) return connectTo(addresses, target);
  // Fewer proxies reach those of the newer kind.
  const checked = isEncrypted ? undefined : (addresses.find(({ family }) => family === 4) ?? addresses[0]);
  const goal = { ...target, ...(checked && { host: checked.address }) };
  return takesWholeAddresses(proxy) ? openTunnel(proxy, goal) : connectThroughSocks(proxy, goal);
}

function connectTo(addresses: readonly LookupAddress[], { host, port }: Target): Promise<Duplex> {
  const lookup: LookupFunction = (_, { all }, callback) => {
    const [first] = addresses;
    if (all) callback(null, [...addresses]);
    else callback(null, first!.address, first!.family);
  };
  return new Promise((resolve, reject) => {
    const socket = connect({ host, port, lookup, noDelay: true });
    socket.once("error", reject).once("connect", () => {
      socket.off("error", reject);
      resolve(socket);
    });
  });
}

async function connectThroughSocks(proxy: URL, { host, port }: Target): Promise<Duplex> {
  const { SocksClient } = await import("socks");
  const { username, password } = loginOf(proxy);
  const { socket } = await SocksClient.createConnection({
    command: "connect",
    destination: { host, port },
    proxy: { ...hostAndPort(proxy), type: 5, ...(username && { userId: username, password }) },
  });
  return socket;
}

function openTunnel(proxy: URL, { host, port }: Target): Promise<Duplex> {
  const path = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`;
  const ask = proxy.protocol === "https:" ? secureRequest : request;
  return new Promise((resolve, reject) => {
    const refused = (status: number | undefined) => reject(proxyRefusal(status));
    ask({ ...hostAndPort(proxy), method: "CONNECT", path, headers: { host: path, ...authorizationFor(proxy) } })
      .once("connect", (answer, socket, head) => {
        if (answer.statusCode !== 200) {
          socket.destroy();
          return refused(answer.statusCode);
        }
        if (head.length > 0) socket.unshift(head);
        resolve(socket);
      })
      .once("response", (answer) => {
        answer.destroy();
        refused(answer.statusCode);
      })
      .once("error", reject)
      .end();
  });
}

/** As the HTTP client of the desktop names it. */
export const proxyRefusal = (status = 0) => new Error(`Proxy refuses (${status})`);

/** Some proxies only open tunnels for encrypted connections. */
export const isTunnelRefused = (error: unknown) => /^Proxy refuses \((?!407)/.test(messageOf(error));

/** HTTP's proxies do; those of SOCKS only join connections. */
export const takesWholeAddresses = (proxy: URL) => proxy.protocol !== "socks5:";

export const bare = (hostname: string) => hostname.replace(/^\[|\]$/g, "");

const usualPorts: Readonly<Record<string, number>> = { "http:": 80, "https:": 443, "socks5:": 1080 };

export const hostAndPort = ({ protocol, hostname, port }: URL) => ({
  host: bare(hostname),
  port: Number(port || usualPorts[protocol]),
});

const loginOf = ({ username, password }: URL): ProxyLogin => ({
  username: decodeURIComponent(username),
  password: decodeURIComponent(password),
});

export function authorizationFor(proxy: URL): Record<string, string> {
  const { username, password } = loginOf(proxy);
  if (!username) return {};
  return { "proxy-authorization": basicAuthorization({ username, password }) };
}

export const basicAuthorization = ({ username, password }: ProxyLogin) =>
  `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
