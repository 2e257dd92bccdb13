/**
 * What the pages of plugins can ask for. A request is admitted (`limiter`), its plugin must be permitted (`../grants`),
 * then its row of the table runs. Every end of it is an answer.
 */
import { createHash } from "node:crypto";
import { PLUGIN_PROTOCOL, type PluginHostRequest, type PluginHostResponse } from "@riziro/shared/plugins";
import * as z from "zod";
import type { Grants } from "../grants";
import type { PluginPageView } from "../pages/views";
import { LONGEST_MS, readEnvelope } from "./envelope";
import { isInOurWords, requestId as requestIdSchema } from "./inputs";
import type { RequestLimiter } from "./limiter";
import type { Operation, OperationTable } from "./operation";
import { failedBecause, failureOf, PluginHostError } from "./plugin-host-error";

export { createRequestLimiter, type RequestLimiter } from "./limiter";
export type { OperationTable } from "./operation";
export { findUsableModel, type PluginChannel } from "./models";
export type { HostPorts } from "./table";
export { failedBecause, PluginHostError, rightsRevoked } from "./plugin-host-error";

interface DispatcherPorts {
  grants: Pick<Grants, "permit">;
  limiter: RequestLimiter;
  table: Partial<OperationTable>;
}

export function createDispatcher({ grants, limiter, table }: DispatcherPorts) {
  // Only the table's own keys count. "constructor" matches the pattern of the envelope, and a
  // plain lookup would find the inherited function instead of a row.
  const rowOf = (operation: string) =>
    Object.hasOwn(table, operation) ? (table[operation as keyof OperationTable] as Operation<never>) : undefined;

  async function run({ operation, payload }: PluginHostRequest, view: PluginPageView, signal: AbortSignal) {
    const { pluginId } = view;
    // Handled ahead of the table because it has no row and needs no permission. The document goes
    // along so that a page can cancel only what it has asked itself.
    if (operation === "requests.cancel") {
      const requestId = readInput(requestIdSchema, payload);
      if (limiter.cancel(pluginId, requestId, view.document)) return { requestId, cancelled: true };
      throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", "请求不存在或不属于当前插件页面");
    }
    const row = rowOf(operation);
    if (!row) throw new PluginHostError("PLUGIN_OPERATION_NOT_SUPPORTED", "未知的插件宿主操作");
    // Comes before the input is read, so a plugin without the permission learns nothing about its
    // arguments.
    const permitted = await grants.permit(pluginId, row.permission);
    const input = readInput(row.input, payload);
    // The array is needed for operations without input: `JSON.stringify(undefined)` gives
    // undefined, which cannot be hashed, while `[undefined]` gives "[null]".
    const inputHash = createHash("sha256")
      .update(JSON.stringify([input]))
      .digest("base64");
    const result = await row.run(input, { ...permitted, view, inputHash, signal });
    // The permission may have been taken away meanwhile.
    await grants.permit(pluginId, row.permission);
    // Reached only when the second check has passed too; otherwise the result is dropped and the
    // page gets the refusal.
    return result;
  }

  /** Never rejects. */
  return async function answer(view: PluginPageView, raw: unknown): Promise<PluginHostResponse> {
    // These stand in the answer when the envelope cannot be read, since there is no checked id or
    // name to give back.
    let [requestId, operation] = ["invalid-request", "invalid.request"];
    try {
      const request = readEnvelope(raw);
      ({ requestId, operation } = request);
      // A limit in the request wins. Without one, an operation that asks the person gets 600,000
      // ms; for the others this stays undefined and the limiter uses its own 60,000 ms.
      const { timeoutMs = rowOf(operation)?.asksPerson && LONGEST_MS } = request;
      const { pluginId } = view;
      const value = await limiter.run({
        pluginId,
        requestId,
        owner: view.document,
        timeoutMs,
        run: (signal) => run(request, view, signal),
      });
      return { ok: true, value };
    } catch (error) {
      // A `PluginHostError` is an expected refusal and is not logged. Of any other error the
      // details go to the console.
      if (!(error instanceof PluginHostError)) console.warn(`[插件] ${view.pluginId} 的 ${operation} 失败:`, error);
      return { protocol: PLUGIN_PROTOCOL, ok: false, requestId, operation, error: failureOf(error) };
    }
  };
}

/**
 * An issue in our own words is reported alone, even when there are others. Otherwise all issues
 * are listed as "path: message", with "payload" in place of an empty path.
 */
function readInput<Input>(schema: z.ZodType<Input>, payload: unknown): Input {
  const parsed = schema.safeParse(payload);
  if (parsed.success) return parsed.data;
  const inOurWords = parsed.error.issues.find(({ message }) => isInOurWords(message));
  if (inOurWords) throw new PluginHostError("PLUGIN_INVALID_ARGUMENT", inOurWords.message);
  throw failedBecause(...parsed.error.issues.map(({ path, message }) => `${path.join(".") || "payload"}: ${message}`));
}
