/*
 * Serves the files of a folder over loopback, whole or from a given byte on, and can be told to be
 * slow or to break off. Each request is noted before it is answered, refused ones too. `behaviour`
 * is read anew for each piece, so a change also reaches an answer under way.
 */
import { createReadStream, statSync } from "node:fs";
import type { ServerResponse } from "node:http";
import path from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { startLoopbackServer } from "../testing/loopback-server";

export interface UpdateServer {
  url: string;
  /** What was asked for, with the place from which on. */
  readonly requests: string[];
  /** May be changed at any time. */
  behaviour: {
    bytesPerSecond?: number | undefined;
    /** Each answer breaks off after so much. */
    breaksAfter?: number | undefined;
  };
  close(): Promise<void>;
}

/** An update server on this machine, over a folder that `npm run release` has written. */
export async function startUpdateServer(folder: string): Promise<UpdateServer> {
  const requests: string[] = [];
  const behaviour: UpdateServer["behaviour"] = {};

  async function send(file: string, start: number, response: ServerResponse): Promise<void> {
    let sent = 0;
    for await (const piece of createReadStream(file, { start }) as AsyncIterable<Buffer>) {
      if (response.destroyed) return;
      response.write(piece);
      sent += piece.length;
      // Counted per answer and in whole pieces: with pieces of 65536 bytes and a limit of 100000,
      // it breaks off after 131072.
      if (behaviour.breaksAfter !== undefined && sent >= behaviour.breaksAfter) return void response.destroy();
      if (behaviour.bytesPerSecond) await wait((piece.length / behaviour.bytesPerSecond) * 1000);
    }
    response.end();
  }

  const { url, close } = await startLoopbackServer((request, response) => {
    const file = path.join(folder, path.normalize(decodeURIComponent(request.url ?? "/")));
    const size = statSync(file, { throwIfNoEntry: false })?.size;
    // Only the form `bytes=400-` is understood; any other range starts at 0 and gets the whole
    // file.
    const start = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? "")?.[1] ?? 0);
    requests.push(`${request.url}${start ? ` from ${start}` : ""}`);
    if (size === undefined || start >= size) return void response.writeHead(size === undefined ? 404 : 416).end();
    // For 1000 bytes from 400 on: status 206, length 600, range `bytes 400-999/1000`. A start of 0
    // spreads to nothing, so no range is sent.
    response.writeHead(start ? 206 : 200, {
      "content-length": size - start,
      ...(start && { "content-range": `bytes ${start}-${size - 1}/${size}` }),
    });
    return send(file, start, response);
  });
  return {
    url: `${url}/`,
    requests,
    behaviour,
    close,
  };
}
