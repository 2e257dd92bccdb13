/*
 * Answers addresses of the application's own schemes from a map, without a network. `serve` stores
 * one function for a scheme, and `load` takes an address apart, finds the function by its scheme
 * and passes it the parts.
 */
import type { PageScheme, PageSchemes, SchemeRequest, SchemeResponse } from "../runtime";

export interface MemorySchemes extends PageSchemes {
  /** Loads one of our own addresses as a page would. */
  load(address: string, options?: Partial<Pick<SchemeRequest, "method" | "range">>): Promise<SchemeResponse>;
}

export function createMemorySchemes(): MemorySchemes {
  const servers = new Map<string, Parameters<PageSchemes["serve"]>[1]>();
  return {
    serve(scheme, answer) {
      if (servers.has(scheme)) throw new Error(`"${scheme}" is already served`);
      servers.set(scheme, answer);
      return () => {
        // Compares first, so that a late release does not remove a different function that has
        // taken over the scheme since.
        if (servers.get(scheme) === answer) servers.delete(scheme);
      };
    },
    addressOf(scheme: PageScheme, path: string, host = "") {
      // Encodes each segment alone to keep the slashes as separators: `a b/c` becomes `a%20b/c`.
      return `${scheme}://${host}/${path.split("/").map(encodeURIComponent).join("/")}`;
    },
    policySourceOf: (scheme) => `${scheme}:`,
    routeTo: () => ({ proxyAddress: "127.0.0.1:1", serves: () => false }),
    async load(address, options = {}) {
      const url = new URL(address);
      // `protocol` ends with a colon, which the keys of the map do not have.
      const answer = servers.get(url.protocol.slice(0, -1));
      if (!answer) return { status: 404 };
      return answer({
        method: options.method ?? "GET",
        host: url.host,
        path: decodeURIComponent(url.pathname.slice(1)),
        query: url.searchParams,
        range: options.range,
      });
    },
  };
}
