/** Goes the way of a phone, from the public address to the answer of this desktop. */
import { isRecord, parseJson } from "@riziro/shared";
import { PHONE_PROTOCOL, PHONE_PROTOCOL_VERSION } from "@riziro/shared/phone";
import { WebSocket } from "ws";

interface PublicPlace {
  url: string;
  /** The only certificate to trust there; the system's authorities when absent. */
  cert?: string | undefined;
}

/**
 * Walks through three frames in order: the desktop's greeting, the answer to the credential, and
 * the pong. Both greetings must name this device, and the credential is sent only after the first
 * has done so.
 */
export function probe({ url, cert }: PublicPlace, deviceId: string, credential: string): Promise<string> {
  const { promise, resolve, reject } = Promise.withResolvers<string>();
  const socket = new WebSocket(url, PHONE_PROTOCOL, { handshakeTimeout: 8000, ...(cert && { ca: [cert] }) });
  const say = (frame: object) => socket.send(JSON.stringify(frame));
  // A promise settles once, so the first reason stays. An error is followed by `close`, whose own
  // message then changes nothing.
  const fail = (reason: string) => reject(new Error(reason));
  const timer = setTimeout(fail, 10_000, "公网应用协议探测超时");
  let step: "remote_hello" | "hello" | "pong" = "remote_hello";

  socket.on("message", (data: Buffer) => {
    const frame = parseJson(data.toString());
    if (frame === undefined) return fail("公网协议无效");
    // Frames of another kind are passed over, not refused; if the awaited one never comes, the
    // timer ends the wait after ten seconds.
    if (!isRecord(frame) || frame.kind !== step) return;
    if (step === "remote_hello") {
      if (frame.deviceId !== deviceId || frame.protocolVersion !== PHONE_PROTOCOL_VERSION) {
        return fail("公网端点设备身份不匹配");
      }
      step = "hello";
      say({ type: "authenticate", deviceId, credential });
    } else if (step === "hello") {
      if (frame.deviceId !== deviceId) return fail("鉴权设备身份不匹配");
      step = "pong";
      say({ type: "ping" });
    } else resolve("应用 hello、设备身份、鉴权与 ping/pong 均通过；完整业务消息待实测");
  });
  socket.on("error", () => fail("公网 TLS/连接验证失败"));
  socket.on("close", () => fail("公网应用鉴权失败"));
  // Runs after success and failure alike, so neither timer nor socket outlives the probe.
  return promise.finally(() => {
    clearTimeout(timer);
    socket.terminate();
  });
}
