/*
 * Checks the outer form of what a page sends and copies the known fields into a new object, so
 * anything else in the request is dropped. The tests run in a fixed order and the first that fails
 * decides the message. What the payload holds is not looked at here.
 */
import { isRecord } from "@riziro/shared";
import { PLUGIN_PROTOCOL, type PluginHostRequest } from "@riziro/shared/plugins";
import { PluginHostError } from "./plugin-host-error";

export const LONGEST_MS = 10 * 60_000;

export const isRequestId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,100}$/.test(value);

export function readEnvelope(value: unknown): PluginHostRequest {
  if (!isRecord(value)) throw refusal("RPC 请求必须是对象");
  const { protocol, requestId, operation, payload, timeoutMs } = value;
  if (protocol !== PLUGIN_PROTOCOL) throw refusal("不支持的插件 RPC 协议");
  if (!isRequestId(requestId)) throw refusal("requestId 非法");
  if (typeof operation !== "string" || !/^[a-z][a-z0-9._-]{0,100}$/.test(operation)) throw refusal("operation 非法");
  // The key has to be there, but its value may be undefined, which is what operations without
  // input expect.
  if (!Object.hasOwn(value, "payload")) throw refusal("RPC payload 缺失");
  if (timeoutMs === undefined) return { protocol, requestId, operation, payload };
  const isTime = Number.isSafeInteger(timeoutMs) && (timeoutMs as number) >= 1 && (timeoutMs as number) <= LONGEST_MS;
  if (!isTime) throw refusal("timeoutMs 超出宿主限制");
  return { protocol, requestId, operation, payload, timeoutMs: timeoutMs as number };
}

const refusal = (message: string) => new PluginHostError("PLUGIN_INVALID_ARGUMENT", message);
