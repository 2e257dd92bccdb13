/**
 * Stands in for the login, model and quota services of ChatGPT and xAI. The library knows only their real addresses, so
 * this is a proxy that ends every tunnel at itself, with a certificate of its own.
 */
import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request as httpRequest, type IncomingMessage, type ServerResponse } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { zstdDecompressSync } from "node:zlib";
import { createCertificate, createKey } from "@riziro/desktop/certificates";
import { startLoopbackProxy } from "../loopback-proxy";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

const HOSTS = ["auth.openai.com", "chatgpt.com", "auth.x.ai", "api.x.ai"];

/** What is asked of a model goes on to this provider. */
export async function startSubscriptionService(models: { url: string; key: string }) {
  const folder = mkdtempSync(join(tmpdir(), "riziro-subscription-"));
  const key = createKey();
  const cert = createCertificate({ commonName: "stand-in", days: 2, key, addresses: HOSTS });
  const certificatePath = join(folder, "certificate.pem");
  writeFileSync(certificatePath, cert);

  const state = {
    /** Of the tokens that are given out next. */
    lifetimeSeconds: 3600,
    isDeviceApproved: false,
    /** As after a login that was ended elsewhere. */
    refusesTokens: false,
    /** Each refresh token serves once. */
    usable: new Set<string>(),
    issued: [] as { access: string; refresh: string }[],
    /** `token` counts the issued ones; -1 for none of them. */
    requests: [] as { address: string; token: number; text: string }[],
  };

  function issue(): [number, object] {
    const claims = { "https://api.openai.com/auth": { chatgpt_account_id: "account-1" }, id: randomUUID() };
    const [access, refresh] = [`e30.${btoa(JSON.stringify(claims))}.signed`, `refresh-${randomUUID()}`];
    state.issued.push({ access, refresh });
    state.usable.add(refresh);
    return [200, { access_token: access, refresh_token: refresh, expires_in: state.lifetimeSeconds }];
  }

  function answerLogin(path: string, form: URLSearchParams): [number, object] {
    const [grant, refresh] = [form.get("grant_type"), form.get("refresh_token") ?? ""];
    if (path.endsWith("/device/code")) {
      const page = { verification_uri: "https://auth.x.ai/device", user_code: "WXYZ-1234" };
      return [200, { ...page, device_code: "device", expires_in: 600, interval: 1 }];
    }
    if (grant === "refresh_token") return state.usable.delete(refresh) ? issue() : [400, { error: `used: ${refresh}` }];
    if (grant === "authorization_code")
      return form.get("code") === "agreed" ? issue() : [400, { error: "invalid_grant" }];
    return state.isDeviceApproved ? issue() : [400, { error: "authorization_pending" }];
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<unknown> {
    const { headers, url: path = "" } = request;
    const bytes = await buffer(request);
    const body = String(headers["content-encoding"] === "zstd" ? zstdDecompressSync(bytes) : bytes);
    const token = state.issued.findIndex(({ access }) => headers.authorization === `Bearer ${access}`);
    state.requests.push({ address: `${headers.host}${path}`, token, text: JSON.stringify(headers) + body });
    const send = (status: number, json: object) => sendJson(response, status, json);

    if (headers.host?.startsWith("auth.")) return send(...answerLogin(path, new URLSearchParams(body)));
    if (token < 0 || state.refusesTokens) return send(401, { error: { message: "unknown token" } });
    if (path.endsWith("/wham/usage")) {
      const primary_window = { used_percent: 85, limit_window_seconds: 18_000, reset_after_seconds: 5400 };
      const secondary_window = { used_percent: 32, limit_window_seconds: 604_800, reset_after_seconds: 200_000 };
      return send(200, { plan_type: "plus", rate_limit: { primary_window, secondary_window } });
    }
    const options = { method: "POST", headers: { authorization: `Bearer ${models.key}` } };
    return httpRequest(`${models.url}/v1/responses`, options, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode!, reply.headers)),
    )
      .on("error", () => response.destroy())
      .end(JSON.stringify({ ...(JSON.parse(body) as object), model: "riziro-small" }));
  }

  const server = await startLoopbackServer(answer, { identity: { key, cert } });
  const proxy = await startLoopbackProxy({ tunnelsTo: server.host });
  // ChatGPT's way back has a fixed port, so each test has an address of its own for it.
  const callbackHost =
    process.platform === "linux" ? `127.7.${(process.pid >> 7) % 256}.${(process.pid % 128) + 1}` : "127.0.0.1";

  return Object.assign(state, {
    proxyUrl: `http://${proxy.address}`,
    /** For the host. */
    environment: { NODE_EXTRA_CA_CERTS: certificatePath, PI_OAUTH_CALLBACK_HOST: callbackHost },
    /** Does what the person's browser does when they agree on ChatGPT's page. */
    async agree(address: string): Promise<void> {
      const query = new URLSearchParams({ code: "agreed", state: new URL(address).searchParams.get("state")! });
      // The host may close the line before its page has been read.
      await fetch(`http://${callbackHost}:1455/auth/callback?${query}`).catch(() => {});
    },
    close(): void {
      proxy.close();
      void server.close();
      rmSync(folder, { recursive: true });
    },
  });
}
