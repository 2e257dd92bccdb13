/**
 * Releases of the tunnel program on this machine. The program itself stands in for the real one: what comes to the
 * public port, it forwards to the desktop, without a server in between.
 */
import { createHash } from "node:crypto";
import { gzipSync } from "node:zlib";
import { addressesFile } from "../testing/addresses-file";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

const program = (version: string) => `#!${process.execPath}
const { createServer, connect } = require("node:net");
if (process.argv[2] === "--version") return void console.log("${version}");
const config = require("node:fs").readFileSync(process.argv[3], "utf8");
const port = (name) => Number(new RegExp("^" + name + " = (\\\\d+)$", "m").exec(config)[1]);
createServer((from) => {
  const to = connect(port("localPort"), "127.0.0.1");
  for (const socket of [from, to]) socket.on("error", () => {}).on("close", () => (from.destroy(), to.destroy()));
  from.pipe(to).pipe(from);
}).listen(port("remotePort"), "127.0.0.1");
`;

/** One file in the form of tar archives. */
function tarOf(path: string, content: string): Buffer {
  const data = Buffer.from(content);
  const header = Buffer.alloc(512);
  const octal = (value: number, length: number) => `${value.toString(8).padStart(length - 1, "0")}\0`;
  header.write(path, 0);
  header.write(octal(0o755, 8) + octal(0, 8) + octal(0, 8) + octal(data.length, 12) + octal(0, 12), 100);
  header.write("        0", 148);
  header.write("ustar\x0000", 257);
  header.write(
    `${octal(
      header.reduce((sum, byte) => sum + byte, 0),
      7,
    )} `,
    148,
  );
  return Buffer.concat([header, data, Buffer.alloc(((512 - (data.length % 512)) % 512) + 1024)]);
}

/** With `isForged` the files are others than their digests say. */
export async function startTunnelReleases(version: string, { isForged = false } = {}) {
  const root = `frp_${version}_linux_${process.arch === "x64" ? "amd64" : process.arch}`;
  const name = `${root}.tar.gz`;
  const archive = gzipSync(tarOf(`${root}/frpc`, program(version)));
  const { url: address, close } = await startLoopbackServer(({ url = "" }, response) => {
    if (url.startsWith("/download/")) return void response.end(isForged ? archive.fill(0, 20, 40) : archive);
    const asset = {
      name,
      size: archive.length,
      digest: `sha256:${createHash("sha256").update(archive).digest("hex")}`,
      browser_download_url: `${address}/download/v${version}/${name}`,
    };
    const release = { tag_name: `v${version}`, draft: false, prerelease: false, assets: [asset] };
    sendJson(response, 200, url.startsWith("/releases/tags/") ? release : [release]);
  });
  const tunnelReleases = { list: `${address}/releases`, downloads: `${address}/download` };
  /** For `RIZIRO_ADDRESSES`. */
  return { addresses: addressesFile({ tunnelReleases }), close };
}
