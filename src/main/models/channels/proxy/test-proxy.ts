import { connect } from "node:net";
import type { HttpClient } from "@riziro/desktop/network";

interface ProxyTestPorts {
  address(): Promise<string | undefined>;
  http: HttpClient;
  /** The service endpoint of a channel, if there is one: what the proxy is there for. */
  channelAddress(): string | undefined;
}

const TIME_LIMIT_MS = 10_000;
/** With these a proxy says that it cannot reach the other side. */
const GATEWAY_FAILURES = [502, 503, 504];

/** Goes the way that a request to a provider goes, without a key. */
export async function testProxy(ports: ProxyTestPorts): Promise<{ success: boolean; message: string }> {
  const timeLimit = AbortSignal.timeout(TIME_LIMIT_MS);
  try {
    const address = await ports.address();
    const way = address ? `经过代理 ${new URL(address).host} ` : "当前没有代理，直接连接";
    const target = ports.channelAddress();
    if (!target && !address) return { success: true, message: "当前没有代理，会直接连接" };
    if (!target) {
      await reach(new URL(address!), timeLimit);
      return { success: true, message: `代理 ${new URL(address!).host} 有响应；添加渠道后可以测试到供应商的连接` };
    }
    const { origin, host } = new URL(target);
    const answer = await ports.http.send({ url: origin, signal: timeLimit });
    await answer.readText(0);
    if (GATEWAY_FAILURES.includes(answer.status)) {
      return { success: false, message: `${way}无法到达 ${host} (${answer.status})` };
    }
    return { success: true, message: `${way}可以到达 ${host}` };
  } catch (error) {
    if (timeLimit.aborted) return { success: false, message: "测试超时（10 秒），请检查代理" };
    return { success: false, message: error instanceof Error ? error.message : "测试失败" };
  }
}

const usualPorts: Readonly<Record<string, number>> = { "http:": 80, "https:": 443, "socks5:": 1080 };

function reach({ protocol, hostname, port, host }: URL, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const target = { host: hostname.replace(/^\[|\]$/g, ""), port: Number(port) || usualPorts[protocol]! };
    const socket = connect({ ...target, signal });
    socket.once("connect", () => {
      socket.destroy();
      resolve();
    });
    socket.once("error", () => reject(new Error(`无法连接代理 ${host}，请确认它已启动`)));
  });
}
