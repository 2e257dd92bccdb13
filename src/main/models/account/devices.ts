/*
 * Asks the account service for the member's signed-in machines, signs one of them out, and fetches
 * tickets for the relay. Requests go through ask, and answerOr turns a missing session or a failed
 * connection into a sentence. The device calls hand such a sentence back as an error field, while
 * the ticket call throws it. A ticket needs the device list first, because the service knows this
 * machine by a slot id that only the list tells.
 */
import { isRecord } from "@riziro/shared";
import { ACCOUNT_UNREACHABLE } from "@riziro/shared/account";
import type { AccountKeeper } from "./keeper";
import type { AskAsMember } from "./member-requests";
import type { AccountAnswer } from "./service";
import type { DeviceFields } from "./session";
import { readDevices } from "./sign-in";

const SIGNED_OUT = "未登录团队账号";

/** A sentence when there is no answer. */
const answerOr = (asked: ReturnType<AskAsMember>): Promise<AccountAnswer | string> =>
  asked.then(
    (answer) => answer ?? SIGNED_OUT,
    () => ACCOUNT_UNREACHABLE,
  );

interface Ports {
  ask: AskAsMember;
  device(): Promise<DeviceFields>;
}

/** The machines that the account is signed in on. */
export function createDevices({ ask, device }: Ports): Pick<AccountKeeper, "listDevices" | "revokeDevice"> {
  // Undefined means success, so callers must compare with undefined and may read the answer's data
  // only after that.
  const refusalOf = (answer: AccountAnswer | string) =>
    typeof answer === "string" ? answer : answer.isSuccess ? undefined : `服务器错误 (${answer.status})`;
  return {
    async listDevices() {
      // Asked before the request, so that failures can name this machine too.
      const { deviceId: currentDeviceId } = await device();
      const answer = await answerOr(ask({ path: "/v1/auth/devices" }));
      const error = refusalOf(answer);
      if (error !== undefined) return { ok: false, error, currentDeviceId };
      const { data } = answer as AccountAnswer;
      if (!isRecord(data) || !Array.isArray(data.devices)) {
        return { ok: false, error: "登录设备响应无效", currentDeviceId };
      }
      return { ok: true, devices: readDevices(data.devices), currentDeviceId };
    },
    async revokeDevice(slotId) {
      // Encoded, so that a slash or question mark in the id cannot change the path.
      const path = `/v1/auth/devices/${encodeURIComponent(slotId)}`;
      const error = refusalOf(await answerOr(ask({ method: "DELETE", path })));
      return error === undefined ? { ok: true } : { ok: false, error };
    },
  };
}

interface TicketPorts {
  ask: AskAsMember;
  listDevices: AccountKeeper["listDevices"];
}

/** With which this machine proves to the relay whose it is. Throws a sentence. */
export async function askForRelayTicket(
  { ask, listDevices }: TicketPorts,
  role: string,
): Promise<{ ticket: string; expiresAt: number }> {
  const listed = await listDevices();
  if (!listed.ok) throw new Error(listed.error);
  // Matches the local device id and takes the service's id of that entry.
  const deviceSlotId = listed.devices.find(({ deviceId }) => deviceId === listed.currentDeviceId)?.id;
  if (!deviceSlotId) throw new Error("当前设备尚未注册团队账号");
  const body = { deviceSlotId, role };
  const answer = await answerOr(ask({ method: "POST", path: "/v1/account/remote-relay/tickets", body }));
  if (typeof answer === "string") throw new Error(answer);
  if (!answer.isSuccess) throw new Error(`远程中继授权失败 (${answer.status})`);
  const { ticket, expiresAt } = Object(answer.data) as { ticket?: unknown; expiresAt?: unknown };
  // Number.isFinite also refuses numeric strings, which the subtraction below relies on.
  if (typeof ticket !== "string" || !ticket || !Number.isFinite(expiresAt)) {
    throw new Error("远程中继授权响应无效");
  }
  // Moves the expiry to the local clock: if the service is 7,200,000 ms ahead, its 14:00 becomes
  // 12:00 here.
  return { ticket, expiresAt: (expiresAt as number) - answer.clockAheadMs };
}
