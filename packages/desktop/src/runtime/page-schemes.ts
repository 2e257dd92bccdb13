import type { Release } from "./release";

/**
 * A scheme is one site of its own: its pages share no cookies with those of another. The rest of the code says
 * "riziro-file"; only `addressOf` knows how it is served.
 */
export type PageScheme =
  | "app"
  | "riziro-file"
  | "riziro-online-file"
  | "riziro-skin"
  | "riziro-visualization"
  | "riziro-plugin"
  | "riziro-browser-dialog";

export interface SchemeRequest {
  readonly method: "GET" | "HEAD";
  /** Host part of the scheme's own address, for example the skin id in "riziro-skin://<skin id>/<path>". */
  readonly host: string;
  /** Decoded path without the leading slash. */
  readonly path: string;
  readonly query: URLSearchParams;
  readonly range: string | undefined;
}

export interface SchemeResponse {
  status: number;
  headers?: Record<string, string>;
  body?: string | Uint8Array | NodeJS.ReadableStream;
}

export interface PageSchemes {
  serve(scheme: PageScheme, answer: (request: SchemeRequest) => SchemeResponse | Promise<SchemeResponse>): Release;
  /** The address under which a page loads it. The same at every start. */
  addressOf(scheme: PageScheme, path: string, host?: string): string;
  /** What a content policy names to let a page load every address of the scheme. */
  policySourceOf(scheme: PageScheme): string;
  /** How pages of the web reach them, when their own proxy wants that. */
  routeTo(...schemes: PageScheme[]): SchemeRoute;
}

export interface SchemeRoute {
  /** A proxy on this machine that knows our addresses and no others. */
  readonly proxyAddress: string;
  /** Whether the host belongs to the scheme. */
  serves(hostName: string): boolean;
}
