/** The ports on which this process serves: the pages of its windows, tools of agents, other programs of the person. */
import { subscribe } from "node:diagnostics_channel";
import type { Server } from "node:net";

const servers = new Set<Server>();

/** Before the first of them listens. */
export function noteOwnServers(): void {
  subscribe("tracing:net.server.listen:asyncEnd", (message) => {
    const { server } = message as { server: Server };
    servers.add(server);
    server.once("close", () => servers.delete(server));
  });
}

const otherPorts = new Set<number>();

/** A program of ours listens there: the browser of the windows, when people attach to it. */
export const noteOwnPort = (port: number) => void otherPorts.add(port);

export function isOwnPort(port: number): boolean {
  if (otherPorts.has(port)) return true;
  return [...servers].some((server) => {
    const address = server.address();
    return typeof address === "object" && address?.port === port;
  });
}
