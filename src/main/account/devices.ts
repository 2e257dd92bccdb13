/*
 * Lists the machines of the signed-in account, revokes one, and fetches the ticket with which this
 * machine identifies itself to the relay. Requests go through one helper, which takes the token
 * from the session and turns failures into a sentence instead of throwing. Listing and revoking
 * hand that sentence on in their result, while fetching a ticket throws it.
 */
import { isRecord } from "@riziro/shared";
import { ACCOUNT_UNREACHABLE } from "@riziro/shared/account";
import type { AccountAnswer, AccountService } from "./service";
import type { DeviceFields, Session } from "./session";
import { readDevices } from "./sign-in";

interface Ports {
  service: AccountService;
  session: Session;
  device(): Promise<DeviceFields>;
}

const SIGNED_OUT = "未登录团队账号";

/** The machines that the account is signed in on. */
export function createDevices({ service, session, device }: Ports) {
  /** A sentence when there is no answer. What the service refuses for its token is asked once more with a new one. */
  async function ask(request: Parameters<AccountService["ask"]>[0]): Promise<AccountAnswer | string> {
    try {
      const signedIn = await session.current();
      if (!signedIn) return SIGNED_OUT;
      const answer = await service.ask({ ...request, token: signedIn.accessToken });
      if (answer.status !== 401) return answer;
      // The refused token goes along, so the session can tell which one failed. A second 401 is
      // returned as it is, so a request is sent at most twice.
      const renewed = await session.recover(signedIn.accessToken);
      return renewed ? await service.ask({ ...request, token: renewed.accessToken }) : answer;
    } catch {
      return ACCOUNT_UNREACHABLE;
    }
  }
  // Undefined means success, so callers compare with undefined before they treat the answer as a
  // record.
  const refusalOf = (answer: AccountAnswer | string) =>
    typeof answer === "string" ? answer : answer.isSuccess ? undefined : `服务器错误 (${answer.status})`;

  async function list() {
    const { deviceId: currentDeviceId } = await device();
    const answer = await ask({ path: "/v1/auth/devices" });
    const error = refusalOf(answer);
    if (error !== undefined) return { ok: false as const, error, currentDeviceId };
    const { data } = answer as AccountAnswer;
    return { ok: true as const, devices: readDevices(isRecord(data) && data.devices), currentDeviceId };
  }

  return {
    list,
    async revoke(slotId: string) {
      const answer = await ask({ method: "DELETE", path: `/v1/auth/devices/${encodeURIComponent(slotId)}` });
      const error = refusalOf(answer);
      return error === undefined ? { ok: true as const } : { ok: false as const, error };
    },

    /** With which this machine proves to the relay whose it is. Throws a sentence. */
    async relayTicket(role = "desktop", givenSlotId?: string): Promise<{ ticket: string; expiresAt: number }> {
      // The list is fetched just to find this machine's own slot, so a given slot id saves that
      // request.
      const listed = givenSlotId === undefined ? await list() : undefined;
      if (listed?.ok === false) throw new Error(listed.error);
      const deviceSlotId =
        givenSlotId ?? listed?.devices.find(({ deviceId }) => deviceId === listed.currentDeviceId)?.id;
      if (!deviceSlotId) throw new Error("当前设备尚未注册团队账号");
      const answer = await ask({
        method: "POST",
        path: "/v1/account/remote-relay/tickets",
        body: { deviceSlotId, role },
      });
      if (typeof answer === "string") throw new Error(answer);
      if (!answer.isSuccess) throw new Error(`远程中继授权失败 (${answer.status})`);
      const { ticket, expiresAt } = Object(answer.data) as { ticket?: unknown; expiresAt?: unknown };
      if (typeof ticket !== "string" || !ticket || !Number.isFinite(expiresAt)) {
        throw new Error("远程中继授权响应无效");
      }
      // The expiry is by the service's clock and is converted to this machine's. With expiresAt
      // 1,000,000 and a service 5,000 ms ahead, the result is 995,000.
      return { ticket, expiresAt: (expiresAt as number) - answer.clockAheadMs };
    },
  };
}
