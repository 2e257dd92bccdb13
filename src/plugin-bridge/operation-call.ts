import type { InputOf, PluginOperationName, ResultOf, RiziroPluginError } from "@riziro/plugin-api";
import { PLUGIN_PROTOCOL, type PluginFailure } from "@riziro/shared/plugins";
import type { FrameLine } from "./frame-line";

type OperationCall = <Name extends PluginOperationName>(name: Name, payload?: InputOf<Name>) => Promise<ResultOf<Name>>;

/** As much of it as is said: some questions, such as one with a function in it, never reach the host. */
type Answer =
  { ok: true; value?: unknown } | { ok: false; requestId?: string; operation?: string; error: Partial<PluginFailure> };

/** Puts an operation into its envelope. What the host refuses is thrown as a plain record. */
export const createOperationCall =
  (line: FrameLine): OperationCall =>
  async (operation, payload) => {
    const own = (payload as { requestId?: unknown } | undefined)?.requestId;
    const requestId = typeof own === "string" ? own : crypto.randomUUID().replaceAll("-", "_");
    const request = { protocol: PLUGIN_PROTOCOL, requestId, operation, payload };
    const answer = await (line.ask("plugin-host:call", request) as Promise<Answer | undefined>).catch(
      ({ message }: Error): Answer => ({ ok: false, error: { message } }),
    );
    if (answer?.ok === true) return answer.value as never;
    const { error } = answer ?? {};
    throw {
      name: "RiziroPluginError",
      code: error?.code ?? "PLUGIN_INTERNAL_ERROR",
      message: error?.message ?? "插件宿主操作失败",
      retryable: error?.retryable ?? false,
      requestId: answer?.requestId ?? "unknown",
      operation: answer?.operation ?? operation,
      ...(error?.details && { details: error.details }),
    } satisfies RiziroPluginError;
  };
