/**
 * Who is signed in. The tokens never leave the host: others get a bearer token for one request at a time. A renewal uses
 * up the refresh token, so there is one at a time, and its answer counts at once. Whatever comes late, after somebody
 * has signed out or in, is dropped.
 */
import { messageOf, timerMs, withoutAbsent } from "@riziro/shared";
import { createSingleFlight } from "@riziro/storage/work";
import { ACCOUNT_UNREACHABLE } from "@riziro/shared/account";
import { withoutKey } from "@riziro/shared/providers";
import * as z from "zod";
import type { AccountSession, Member, MemberSession } from "./keeper";
import type { KeptSession, SessionKeeping } from "./kept-session";
import type { AccountAnswer, AccountService } from "./service";

const text = z.string().trim().min(1);
const lenient = <Schema extends z.ZodType>(schema: Schema) => schema.optional().catch(undefined);

const tokensSchema = z.object({
  accessToken: text,
  refreshToken: lenient(text),
  relayToken: lenient(text),
  membershipTier: lenient(text),
  canSelfConfigApi: lenient(z.boolean()),
  expiresAt: z.number(),
  commercialMode: lenient(z.boolean()),
  isAdmin: lenient(z.boolean()),
  /** A renewal need not say whose it is. */
  userId: lenient(text),
});
const signInSchema = tokensSchema.extend({ refreshToken: text, userId: text, email: text });

export interface DeviceFields {
  deviceId: string;
  deviceName: string;
  platform: string;
  appVersion: string;
}

interface SessionPorts {
  service: AccountService;
  keeping: SessionKeeping;
  device(): Promise<DeviceFields>;
  /** False while somebody else keeps the sign-in: then nothing is renewed here. */
  isKeptHere(): boolean;
  /** Somebody is signed in or out, or has other rights. */
  changed(): void;
  /** The service knows this sign-in no more. */
  refused(): void;
}

export interface Session extends MemberSession {
  /**
   * What the service has given to somebody who signs in. Undefined when it cannot be read, or when somebody has
   * signed in or out since the `generation` in which they were asked.
   */
  begin(answer: AccountAnswer, askedIn: number | string): KeptSession | undefined;
  /** From now on nobody is signed in. Answers what the services have to be told. */
  end(): { baseUrl: string; accessToken: string }[];
  /** At start, and after the machine has slept. */
  restore(): Promise<boolean>;
  /** A renewal that is cut off has used up the sign-in, and has kept nothing. */
  close(): Promise<void>;
}

/** A request that begins now must not outlast its token. */
const LEAST_REST_MS = 60_000;
const RENEWAL_MARGIN_MS = 5 * 60_000;
const SHORTEST_WAIT_MS = 30_000;
const RETRY_MINUTES = [1, 2, 5, 10];

export function createSession(ports: SessionPorts): Session {
  const { service, keeping, device, isKeptHere, changed, refused } = ports;
  const renewals = createSingleFlight<boolean>();
  const underWay = new Set<Promise<unknown>>();
  /** Only what the person does changes it: a session that is refused takes no new sign-in back. */
  let generation = 0;
  let timer: NodeJS.Timeout | undefined;
  let failures = 0;

  const hasTime = ({ tokenExpiresAt }: KeptSession, leastMs = 0) => tokenExpiresAt - Date.now() > leastMs;

  function snapshot(): AccountSession | undefined {
    const kept = keeping.current();
    if (!kept || !hasTime(kept)) return undefined;
    const { accessToken, relayToken, commercialMode, teamAccountId: accountId } = kept;
    const bearer = (commercialMode && relayToken) || accessToken;
    return { baseUrl: service.baseUrl, bearer, accessToken, accountId };
  }

  /** What others than the service see of it, as they have last been told. */
  let told = "";
  function tell(): void {
    const kept = keeping.current();
    const now = kept && hasTime(kept) ? `${generation} ${JSON.stringify(memberOf(kept))}` : "";
    if (now === told) return;
    told = now;
    changed();
  }

  function keep(session: KeptSession | undefined): void {
    keeping.keep(session);
    schedule();
    tell();
  }

  async function renewOnce(): Promise<boolean> {
    const kept = keeping.current();
    if (!kept?.refreshToken) return false;
    const begun = generation;
    const { refreshToken } = kept;
    let answer: AccountAnswer;
    try {
      const body = { refreshToken, ...(await device()) };
      answer = await service.ask({ method: "POST", path: "/v1/auth/refresh", body });
    } catch (error) {
      console.warn("[认证] 刷新请求异常:", messageOf(error));
      return false;
    }
    if (begun !== generation) {
      console.info("[认证] 已忽略登出前发起的 token 刷新结果");
      return false;
    }
    const { data } = tokensSchema.safeParse(answer.data);
    const isTheirs = (data?.userId ?? kept.teamAccountId) === kept.teamAccountId;
    if (answer.isSuccess && data && isTheirs) {
      const { expiresAt: _, userId: _1, ...given } = data;
      const tokenExpiresAt = endOf(data.expiresAt, answer);
      // Until now everybody who asked has heard that nobody is signed in.
      if (!hasTime(kept)) told = "";
      keep({ ...kept, ...withoutAbsent(given), tokenExpiresAt });
      console.info(`[认证] 刷新成功，新 token 过期时间: ${new Date(tokenExpiresAt).toISOString()}`);
      return true;
    }
    const words = typeof answer.data === "string" ? answer.data : JSON.stringify(answer.data);
    const lack = isTheirs ? "回答中没有可用的 token" : "回答属于另一个成员";
    const excerpt = answer.isSuccess ? lack : withoutKey(words, refreshToken).slice(0, 200);
    console.warn(`[认证] 刷新失败: HTTP ${answer.status} — ${excerpt}`);
    if (answer.status === 401) {
      keep(undefined);
      refused();
      console.warn(`[认证] 已清除服务器 ${service.baseUrl} 的失效 token，请重新登录`);
    }
    return false;
  }

  function renew(): Promise<boolean> {
    const renewal = renewals.run(String(generation), renewOnce);
    underWay.add(renewal);
    return renewal.finally(() => underWay.delete(renewal));
  }

  function arm(waitMs: number, then: () => void): void {
    clearTimeout(timer);
    timer = setTimeout(waitMs > timerMs(waitMs) ? schedule : then, timerMs(waitMs)).unref();
  }

  /** Renews the session some minutes before it ends; one that has ended too, since the network may come back. */
  function schedule(): void {
    clearTimeout(timer);
    const kept = keeping.current();
    if (!kept?.refreshToken || !isKeptHere()) return;
    arm(Math.max(SHORTEST_WAIT_MS, kept.tokenExpiresAt - Date.now() - RENEWAL_MARGIN_MS), () => void renewInTime());
  }

  async function renewInTime(): Promise<void> {
    if (!isKeptHere()) return;
    if (await renew()) {
      failures = 0;
      return;
    }
    tell();
    if (!keeping.current()) return;
    const minutes = RETRY_MINUTES[Math.min(failures++, RETRY_MINUTES.length - 1)]!;
    console.warn(`[认证] Token 自动续期失败（第 ${failures} 次），将在 ${minutes} 分钟后重试`);
    arm(minutes * 60_000, schedule);
  }

  return {
    generation: () => generation,
    member() {
      const kept = keeping.current();
      return kept && memberOf(kept);
    },
    snapshot,
    renew,
    async current() {
      keeping.save();
      const kept = keeping.current();
      if (kept && !hasTime(kept, LEAST_REST_MS)) await renew();
      const session = snapshot();
      if (!session && keeping.current()) throw new Error(ACCOUNT_UNREACHABLE);
      return session;
    },

    async recover(refused) {
      const now = snapshot();
      // Nobody pays for the questions of another member.
      if (now && now.accountId !== refused.accountId) return undefined;
      // Another request may have renewed them already.
      if (now && now.accessToken !== refused.accessToken) return now;
      return (await renew()) ? snapshot() : undefined;
    },

    begin(answer, askedIn) {
      const { data } = signInSchema.safeParse(answer.data);
      if (!data || askedIn !== generation) return undefined;
      const { expiresAt, userId: teamAccountId, email: teamEmail, ...given } = data;
      const { membershipTier = "free", canSelfConfigApi = false, commercialMode = false, isAdmin = false } = given;
      generation++;
      keep({
        accessToken: given.accessToken,
        refreshToken: given.refreshToken,
        relayToken: given.relayToken,
        membershipTier,
        canSelfConfigApi,
        commercialMode,
        isAdmin,
        teamAccountId,
        teamEmail,
        tokenExpiresAt: endOf(expiresAt, answer),
      });
      return keeping.current();
    },

    end() {
      generation++;
      const ended = keeping.takeAll();
      schedule();
      tell();
      return ended;
    },

    async restore() {
      const kept = keeping.current();
      if (kept && !hasTime(kept)) {
        console.info("[认证] accessToken 已过期，尝试用 refreshToken 恢复会话...");
        const isRestored = await renew();
        console.info(isRestored ? "[认证] 会话恢复成功" : "[认证] 会话恢复失败：refreshToken 可能已过期或网络不通");
      }
      schedule();
      tell();
      return snapshot() !== undefined;
    },

    async close() {
      clearTimeout(timer);
      await Promise.allSettled(underWay);
      keeping.save();
    },
  };
}

/** Field by field, so that no token can be among them. */
const memberOf = ({
  teamAccountId,
  teamEmail,
  membershipTier,
  commercialMode,
  canSelfConfigApi,
}: KeptSession): Member => ({ teamAccountId, teamEmail, membershipTier, commercialMode, canSelfConfigApi });

const FRESH_MS = 5 * 60_000;
const LONGEST_LIFE_MS = 366 * 24 * 3600_000;

/** The service speaks of its own time, and the clocks may be hours apart. What it has just given is good for a while. */
function endOf(expiresAt: number, { clockAheadMs }: AccountAnswer): number {
  const now = Date.now();
  const rest = [expiresAt - clockAheadMs - now, expiresAt - now].find((ms) => ms > 0) ?? FRESH_MS;
  return now + Math.min(rest, LONGEST_LIFE_MS);
}
