import { X509Certificate } from "node:crypto";
import { isIP } from "node:net";
import type { buildConnector } from "undici";
import { isValidAt, pinOf } from "../certificates";
import { HttpFailure } from "./http-failure";

const HANDSHAKE_MS = 5000;

/**
 * Connections to one key. Each makes a handshake of its own: a resumed session would show no certificate. An idle
 * handshake ends, and whatever ends first decides.
 */
export function connectPinned(pinnedKey: string): buildConnector.connector {
  return ({ hostname, port, protocol }, done) => {
    if (protocol !== "https:") return done(new HttpFailure("insecure", "Core 请求地址与配对地址不一致"), null);
    // An `import` reads every export, and most starts need none of them.
    const socket = process.getBuiltinModule("node:tls").connect({
      host: hostname.replace(/^\[|\]$/g, ""),
      port: Number(port) || 443,
      ...(!isIP(hostname) && { servername: hostname }),
      rejectUnauthorized: false,
      ALPNProtocols: ["http/1.1"],
    });
    let isOver = false;
    function end(error?: Error): void {
      if (isOver) return;
      isOver = true;
      socket.setTimeout(0);
      if (!error) return done(null, socket);
      socket.destroy();
      done(error, null);
    }
    socket.setTimeout(HANDSHAKE_MS, () => end(new HttpFailure("insecure", "Core TLS 握手超时")));
    socket.once("error", end);
    socket.once("secureConnect", () => end(faultOf(socket.getPeerCertificate().raw, pinnedKey)));
  };
}

function faultOf(raw: Buffer | undefined, pinnedKey: string): Error | undefined {
  if (!raw || pinOf(raw) !== pinnedKey) return new HttpFailure("insecure", "Core 身份与配对记录不一致，请重新配对");
  if (isValidAt(new X509Certificate(raw), Date.now())) return undefined;
  return new HttpFailure("insecure", "Core 身份证书已过期或尚未生效");
}
