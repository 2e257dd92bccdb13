import { asText, isRecord } from "@riziro/shared";
import { protocolAdapters } from "../../protocols";

/** Whether an answer, or one event of it, says that the request has failed. Many say so in one that calls itself a success. */
export function isFailure(said: unknown): boolean {
  if (!isRecord(said)) return false;
  if (said["error"]) return true;
  if (Object.values(protocolAdapters).some(({ hasFailed }) => hasFailed?.(said))) return true;
  const { base_resp: outcome, header, Response: answered, status } = said;
  if (isRecord(outcome) && outcome["status_code"]) return true;
  if (isRecord(header) && header["code"]) return true;
  if (isRecord(answered) && answered["Error"]) return true;
  // Gateways have a form of their own for all that they answer.
  const { success, data, choices } = said;
  const code = told(said, /^(?:err(?:or)?_?)?code$/i) ?? (typeof status === "number" && status >= 400);
  const hasFailed = success === false || (Boolean(code) && Number(code) !== 200 && !data && !choices);
  return hasFailed && asText(told(said, /^(?:err(?:or)?_?)?(?:message|msg)$/i)) !== "";
}

/** Under whichever of these names a gateway says it. */
const told = (said: Record<string, unknown>, name: RegExp): unknown =>
  Object.entries(said).find(([key, value]) => value && name.test(key))?.[1];

/** How a service ends a stream for which it lacked the means. */
const GAVE_UP = /^(?:insufficient_system_resource|network_error|server_error|error)$/;

/** The service has ended its reply before it had said anything, for a reason of its own. */
export function hasGivenUp(said: unknown): boolean {
  const choice: unknown = isRecord(said) && Array.isArray(said["choices"]) ? said["choices"][0] : undefined;
  return isRecord(choice) && GAVE_UP.test(asText(choice["finish_reason"]));
}
