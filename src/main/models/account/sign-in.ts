/*
 * Signs members in and out and registers them with the account service, turning refusals and lost
 * answers into result objects instead of exceptions. Login and registration take the same path:
 * note the session's generation, post the fields, then let the session accept the answer if that
 * generation still holds. An answer it does not accept is given back to the service with a logout.
 * Those logouts and the ones of a real sign-out gather in one shared promise, which each post
 * awaits first. Signing out ends the session locally before the service hears of it.
 */
import { isRecord, messageOf } from "@riziro/shared";
import type { TeamDevice } from "@riziro/shared/messages";
import type { AccountKeeper } from "./keeper";
import type { KeptSession } from "./kept-session";
import type { AccountAnswer, AccountService } from "./service";
import type { DeviceFields, Session } from "./session";

interface Ports {
  service: AccountService;
  session: Session;
  device(): Promise<DeviceFields>;
  /** Somebody has signed in. */
  begun(): void;
  /** The person's own channels that an earlier sign-out has put away. */
  restoreChannels(accountId: string): { restored: number; error?: string };
  pruneChannels(): { removed: number; error?: string };
}

const UNREACHABLE = "无法连接到团队服务器";
const REGISTRATION_REFUSALS: Readonly<Record<number, string>> = {
  400: "请求参数无效",
  403: "邀请码无效或已过期",
  409: "该邮箱已注册",
  410: "邀请码无效或已过期",
  429: "请求过于频繁，请稍后再试",
};
/** Nobody waits longer to be signed out. */
const FAREWELL_MS = 4_000;

/**
 * The service's answer may be plain text when it is no JSON; an empty record lets callers
 * destructure it all the same.
 */
const fieldsOf = (data: unknown): Record<string, unknown> => (isRecord(data) ? data : {});
/**
 * Blank text counts as absent, but other text is returned untrimmed.
 */
const textIn = (value: unknown): string | undefined => (typeof value === "string" && value.trim() ? value : undefined);
const statusText = ({ status }: AccountAnswer) => `服务器错误 (${status})`;

type SignIn = Omit<AccountKeeper, "session" | "listDevices" | "revokeDevice">;

export function createSignIn(ports: Ports): SignIn {
  const { service, session, device, begun, restoreChannels, pruneChannels } = ports;
  /** A sign-out that the service hears late would end the session that follows it. */
  let farewells: Promise<unknown> = Promise.resolve();

  // Undefined means that no whole answer came. A refusal such as 401 is still an answer, and
  // callers tell it by isSuccess.
  async function post(path: string, body: object): Promise<AccountAnswer | undefined> {
    await farewells;
    try {
      return await service.ask({ method: "POST", path, body });
    } catch (error) {
      console.warn(`[认证] 请求失败 (${path}):`, messageOf(error));
      return undefined;
    }
  }

  // The address is passed in because a session that has ended may belong to another service than
  // the one set up now.
  function bidFarewell(baseUrl: string, token: string): Promise<unknown> {
    const farewell = device()
      .then(({ deviceId }) =>
        service.ask({
          method: "POST",
          path: "/v1/auth/logout",
          baseUrl,
          token,
          body: { deviceId },
          timeLimitMs: FAREWELL_MS,
        }),
      )
      .catch(() => {}); // signed out here, whatever the service says
    // Joined with the earlier ones, so that a post waits for all of them. The catch above keeps a
    // failed logout from rejecting this promise, which would otherwise make every later post
    // throw.
    farewells = Promise.all([farewells, farewell]);
    return farewell;
  }

  /** Takes the session that the service has given, unless the person has signed in or out meanwhile. */
  async function enter(answer: AccountAnswer, askedIn: number | string): Promise<KeptSession | string> {
    // Must be read before begin, which replaces the member; afterwards a change of member could no
    // longer be seen.
    const before = session.member()?.teamAccountId;
    const kept = session.begin(answer, askedIn);
    if (!kept) {
      // The service may have opened a session that nobody here will use. If a token can be found
      // in the answer, that session is ended, without making the caller wait.
      const token = textIn(fieldsOf(answer.data).accessToken);
      if (!token) return UNREACHABLE;
      void bidFarewell(service.baseUrl, token);
      // An unchanged generation means that the answer could not be read. If login began in
      // generation 3 and a sign-out made it 4, the person has cancelled it.
      return askedIn === session.generation() ? UNREACHABLE : "登录已取消";
    }
    // Channels that are still there belong to another member, or to a time when this one had some.
    if (!kept.commercialMode || before !== kept.teamAccountId) pruneChannels();
    console.info(
      `[认证] 登录成功: ${kept.teamEmail} (${kept.teamAccountId}) effectiveCommercialMode=${kept.commercialMode}`,
    );
    // Comes after the session is kept and old channels are pruned; login restores the member's own
    // channels only after this.
    begun();
    return kept;
  }

  // Rights and tier come from the kept session, where defaults are already filled in. The display
  // name is not kept there, so it is read from the answer.
  const describe = (kept: KeptSession, { data }: AccountAnswer) => ({
    success: true as const,
    teamAccountId: kept.teamAccountId,
    teamEmail: kept.teamEmail,
    displayName: textIn(fieldsOf(data).displayName) ?? "",
    membershipTier: kept.membershipTier,
    commercialMode: kept.commercialMode,
    isAdmin: kept.isAdmin,
  });
  const failed = (error: string) => ({ success: false as const, error });

  return {
    async login({ email, password, revokeSlotId }) {
      // Taken before the first await, so that a sign-out or another sign-in during the wait is
      // noticed by enter.
      const askedIn = session.generation();
      // Without a revokeSlotId the field is undefined, and JSON.stringify leaves it out of the
      // body.
      const answer = await post("/v1/auth/login", { email, password, revokeSlotId, ...(await device()) });
      if (!answer) return failed(UNREACHABLE);
      if (!answer.isSuccess) {
        const { code, error, maxDevices, devices } = fieldsOf(answer.data);
        // Both are needed: a 409 with another code falls through to the general status text. The
        // devices go back with the failure.
        if (answer.status === 409 && code === "device_limit") {
          const deviceLimit = {
            maxDevices: typeof maxDevices === "number" ? maxDevices : 0,
            devices: readDevices(devices),
          };
          return { ...failed(textIn(error) ?? "已达设备上限"), deviceLimit };
        }
        return failed(answer.status === 401 ? "邮箱或密码错误" : statusText(answer));
      }
      const kept = await enter(answer, askedIn);
      if (typeof kept === "string") return failed(kept);
      // A backup that cannot be restored does not undo the login; the result is still a success
      // and carries the warning.
      const { restored, error: warning } = restoreChannels(kept.teamAccountId);
      if (warning) console.warn("[认证] 渠道备份恢复失败（保留备份）:", warning);
      return { ...describe(kept, answer), channelRestore: { restored, ...(warning && { warning }) } };
    },

    async register(given) {
      const { email, password, displayName, inviteCode, otpToken, emailOtp } = given;
      const askedIn = session.generation();
      const fields = { email, password, displayName, inviteCode, otpToken, emailOtp };
      const answer = await post("/v1/auth/register", { ...fields, ...(await device()) });
      if (!answer) return failed(UNREACHABLE);
      const { error, message, joinedWorkspace } = fieldsOf(answer.data);
      if (!answer.isSuccess) {
        // The service's own words come first, then the table, then the bare status. A 409 without
        // text gives the table's line for 409; a 500 without text gives "服务器错误 (500)".
        return failed(textIn(error) ?? textIn(message) ?? REGISTRATION_REFUSALS[answer.status] ?? statusText(answer));
      }
      const kept = await enter(answer, askedIn);
      if (typeof kept === "string") return failed(kept);
      return { ...describe(kept, answer), ...(textIn(joinedWorkspace) && { joinedWorkspace }) };
    },

    async sendRegistrationOtp(email) {
      const answer = await post("/v1/auth/register-otp/send", { email });
      // Stricter than the other calls: an answer that is no record counts as unreachable, whatever
      // its status.
      if (!answer || !isRecord(answer.data)) return failed(UNREACHABLE);
      const { otpToken, resendAfterSec, error } = answer.data;
      // Zero is a valid wait. A negative or missing number adds no field, and a valid one goes
      // along with a failure too.
      const again = typeof resendAfterSec === "number" && resendAfterSec >= 0 ? { resendAfterSec } : {};
      if (!answer.isSuccess) return { ...failed(textIn(error) ?? statusText(answer)), ...again };
      return { success: true, ...(textIn(otpToken) && { otpToken: textIn(otpToken)! }), ...again };
    },

    async verifyRegistrationOtp(email, otpToken, code) {
      const answer = await post("/v1/auth/register-otp/verify", { email, otpToken, code });
      if (!answer) return failed(UNREACHABLE);
      const { verified, error } = fieldsOf(answer.data);
      // The status alone is not enough: a 200 whose verified is missing, or is the text "true",
      // still fails.
      return answer.isSuccess && verified === true ? { success: true } : failed(textIn(error) ?? "验证码校验失败");
    },

    /** Always ends signed out here. The person's own channels stay. */
    async logout() {
      // Ending first raises the generation, so a login still under way cannot sign anybody in
      // afterwards.
      const ended = session.end();
      const { removed, error } = pruneChannels();
      // The farewells run side by side and swallow their failures, so several sessions do not add
      // up their time limits and none can make the logout fail.
      await Promise.all(ended.map(({ baseUrl, accessToken }) => bidFarewell(baseUrl, accessToken)));
      console.info("[认证] 已注销（自配渠道已保留在本地）");
      const warning = error && `登出时未能清理官方渠道：${error}（你的自配渠道未受影响）`;
      if (warning) console.warn("[认证]", warning);
      return { channelsCleared: removed > 0, channelsBackedUp: false as const, ...(warning && { warning }) };
    },
  };
}

/** What cannot be shown, or named to the service, is left out. */
export function readDevices(devices: unknown): TeamDevice[] {
  // Anything but an array gives an empty list, so a device limit without devices can still be
  // reported.
  if (!Array.isArray(devices)) return [];
  return devices.filter(isRecord).flatMap(({ id, deviceId, deviceName, platform, appVersion, lastUsedAt }) => {
    // Only a missing or blank id drops a device; other unusable fields get a substitute, or
    // undefined for lastUsedAt.
    if (!textIn(id)) return [];
    return [
      {
        id: id as string,
        deviceId: textIn(deviceId) ?? "",
        deviceName: textIn(deviceName) ?? "未命名设备",
        platform: textIn(platform) ?? "",
        appVersion: textIn(appVersion) ?? "",
        lastUsedAt: typeof lastUsedAt === "number" ? lastUsedAt : undefined,
      },
    ];
  });
}
