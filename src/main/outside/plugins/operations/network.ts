/** Requests of plugins to the sites that the person has allowed them. */
import { decodeText, HttpFailure, readWhole, type HttpClient } from "@riziro/desktop/network";
import type { NetworkFetchRequest, PluginResponseHeader } from "@riziro/shared/plugins";
import * as z from "zod";
import type { Credentials } from "../credentials";
import { isContributionId } from "../packages";
import { requestId } from "./inputs";
import type { OperationFamily } from "./operation";
import { failedBecause, PluginHostError } from "./plugin-host-error";

export interface NetworkPorts {
  http: Pick<HttpClient, "send">;
  credentials: Pick<Credentials, "headerFor">;
}

const MOST_BYTES = 2 * 1024 * 1024;
const MOST_HEADERS = 30;
/**
 * The names are lower case because they are looked up directly in the headers of the answer.
 * Headers that are not listed, such as set-cookie, do not reach the plugin.
 */
const TOLD: readonly PluginResponseHeader[] = ["content-type", "etag", "last-modified", "retry-after"];
/** These headers belong to the connection, which is ours. */
const OURS = /^(host|cookie|connection|upgrade|content-length|transfer-encoding|te|trailer|proxy-.*)$/i;
/**
 * Matches whole names in any case. It applies only when a credential is used.
 */
const KEYS = /^(authorization|x-api-key)$/i;

export function networkOperations({ http, credentials }: NetworkPorts): OperationFamily<"network.fetch"> {
  return {
    "network.fetch": {
      permission: "network.fetch",
      input: z.object({
        requestId,
        credentialId: z.string().refine(isContributionId).optional(),
        url: z.url().max(4000),
        method: z.enum(["GET", "POST"]).optional(),
        headers: z.record(z.string().max(100), z.string().max(8000)).optional(),
        body: z.string().max(1_000_000).optional(),
      }),
      async run({ url: address, credentialId, method = "GET", headers: given = {}, body }, { plugin, grant, signal }) {
        const url = new URL(address);
        if (url.protocol !== "https:" || url.username || url.password) {
          throw failedBecause("插件仅支持不含凭据的 HTTPS 地址");
        }
        if (!grant.origins.includes(url.origin)) {
          throw new PluginHostError("PLUGIN_PERMISSION_DENIED", `插件未获准访问该网络地址：${url.origin}`);
        }
        // With a credential, key headers from the plugin are removed in any spelling, since
        // "Authorization" and "authorization" would otherwise be two entries side by side. The
        // stored one is spread last and so wins over an equal name. Without a credential the
        // headers of the plugin go out as given.
        const headers: NetworkFetchRequest["headers"] = credentialId
          ? {
              ...Object.fromEntries(Object.entries(given).filter(([name]) => !KEYS.test(name))),
              ...credentials.headerFor(plugin.manifest, credentialId, url.origin),
            }
          : given;
        // Counted after merging, so what the credential adds counts too: 30 headers pass, 31 do
        // not.
        const names = Object.keys(headers);
        if (names.length > MOST_HEADERS || names.some((name) => OURS.test(name))) {
          throw failedBecause("请求头包含不支持的字段");
        }
        // A controller of its own, because `signal` belongs to the caller and can't be aborted
        // from here.
        const done = new AbortController();
        try {
          const answer = await http.send({
            url: url.href,
            method,
            headers,
            staysOutside: true,
            // The request has a time limit as a whole, and the plugin learns that this has ended it.
            answerTimeoutMs: 0,
            silenceTimeoutMs: 0,
            ...(body !== undefined && { body }),
            signal: AbortSignal.any([signal, done.signal]),
          });
          // Thrown before the body is read; the `finally` then ends the open answer.
          if (answer.status >= 300 && answer.status <= 399) throw failedBecause("插件网络请求不自动跟随重定向");
          const bytes = await readWhole(answer, MOST_BYTES, "网络响应超过 2 MB");
          const told = TOLD.flatMap((name) => {
            const value = answer.headers[name];
            return typeof value === "string" ? [[name, value]] : [];
          });
          return { status: answer.status, headers: Object.fromEntries(told), body: decodeText(answer.headers, bytes) };
        } catch (error) {
          // Refusals from the `try` block pass unchanged instead of being wrapped a second time.
          // After an abort the caller's own reason counts, so the error is not turned into a
          // network failure.
          if (error instanceof PluginHostError || signal.aborted) throw error;
          // This kind of failure gets a fixed sentence; the others pass on their message.
          const isInside = error instanceof HttpFailure && error.kind === "inside";
          throw failedBecause(isInside ? "插件不能请求本地、内网或保留地址" : (error as Error).message);
        } finally {
          // Of an answer that was not read to its end.
          done.abort();
        }
      },
    },
  };
}
