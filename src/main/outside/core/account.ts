/**
 * The team account while the Core on this machine keeps the sign-in: this desktop asks it, one thing after the other, and
 * remembers who is signed in until the Core tells of a change.
 */
import { readThrough } from "@riziro/shared";
import * as z from "zod";
import type { AccountKeeper, AccountSession, Member } from "../../models/account";
import type { CoreClient } from "./selection";

interface Snapshot {
  client: CoreClient;
  member: Member | undefined;
  auth: AccountSession | undefined;
}

const text = z.string().min(1);
const answersSchema = z.object({
  status: z.object({
    isLoggedIn: z.boolean(),
    teamAccountId: z.string().nullish(),
    teamEmail: z.string().nullish(),
    commercialMode: z.boolean().optional(),
    canSelfConfigApi: z.boolean().optional(),
  }),
  session: z
    .object({
      baseUrl: text,
      token: text,
      /** What the account's models are asked with. */
      proxyToken: text.nullish(),
      membershipTier: text.nullish(),
      teamAccountId: text.nullish(),
    })
    .nullish(),
});

/** A Core need not say which rights somebody has: then the tokens that it gives tell them. */
function readSnapshot(client: CoreClient, answers: { status: unknown; session: unknown }): Snapshot {
  // The session's account id goes before the one in the status. With token "t" and proxyToken "p",
  // models are asked with "p", accessToken stays "t", and commercialMode is true unless the status
  // says otherwise. Without a proxyToken, "t" serves for both.
  const { status, session } = readThrough(answersSchema, answers, "本机 Core 的账号状态无法读取");
  const { isLoggedIn, teamEmail, canSelfConfigApi = true } = status;
  const teamAccountId = session?.teamAccountId ?? status.teamAccountId ?? "";
  const membershipTier = session?.membershipTier ?? "free";
  const commercialMode = status.commercialMode ?? Boolean(session?.proxyToken);
  return {
    client,
    member: isLoggedIn
      ? { teamAccountId, teamEmail: teamEmail ?? "", membershipTier, commercialMode, canSelfConfigApi }
      : undefined,
    auth: session
      ? {
          baseUrl: session.baseUrl,
          bearer: session.proxyToken ?? session.token,
          accessToken: session.token,
          accountId: teamAccountId,
        }
      : undefined,
  };
}

interface CoreAccountPorts {
  /** Of the Core that has this desktop's data, while it answers. */
  client(): CoreClient | undefined;
  /** Somebody else may be signed in. */
  changed(): void;
}

const AWAY = "本机 Core 账号服务未连接";
const SWITCHED = "本机 Core 账号会话已切换，请重试";
const MOST_READINGS = 3;

export function createCoreAccount({ client, changed }: CoreAccountPorts) {
  let known: Snapshot | undefined;
  /** Grows with all that may have changed who is signed in. */
  let generation = 0;
  // The end of the queue in which loads and operations run, one after the other.
  let chain: Promise<unknown> = Promise.resolve();
  // True only until the queued refresh begins, so a change heard while it is loading queues
  // another.
  let isRefreshQueued = false;
  let isOperating = false;

  // What one Core told is not valid for another: when the client is gone or has been replaced, the
  // snapshot is dropped before this throws or returns.
  function present(): CoreClient {
    const now = client();
    if (now && (!known || known.client === now)) return now;
    forget();
    if (!now) throw new Error(AWAY);
    return now;
  }
  function forget(): void {
    known = undefined;
    generation += 1;
  }
  const ask = (core: CoreClient, operation: string, args: readonly unknown[] = []) =>
    core.ask({ route: "operation", id: "account", body: { operation, args } });
  // The caller gets the failure, while the chain swallows it so that later work still runs. Work
  // in the queue must not await inOrder itself, as it would wait for its own end; that is why
  // operation calls load directly.
  function inOrder<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const answer = chain.then(work);
    chain = answer.catch(() => {});
    return answer;
  }

  // Status and session come from two questions and fit together only if the generation stood still
  // meanwhile. If it moved, both are read again, up to three times. Listeners are told when member
  // or auth differ from what was known at the start, which includes nothing being known.
  async function load(core: CoreClient): Promise<Snapshot> {
    const wordsOf = ({ member, auth }: Snapshot) => JSON.stringify([member, auth]);
    const before = known && wordsOf(known);
    for (let reading = 0; reading < MOST_READINGS; reading++) {
      const begun = generation;
      const status = await ask(core, "status");
      if (client() !== core) throw new Error(SWITCHED);
      if (begun !== generation) continue;
      const session = await ask(core, "teamAuth");
      if (client() !== core) throw new Error(SWITCHED);
      if (begun !== generation) continue;
      known = readSnapshot(core, { status, session });
      if (before !== wordsOf(known)) changed();
      return known;
    }
    throw new Error("本机 Core 账号状态正在变化，请重试");
  }

  // Forgetting comes first, even when a refresh is already queued: the higher generation makes a
  // load that is under way read again.
  function refreshSoon(): void {
    forget();
    if (isRefreshQueued) return;
    isRefreshQueued = true;
    inOrder(async () => {
      isRefreshQueued = false;
      const core = client();
      if (core) await load(core);
    }).catch((error: unknown) => console.warn("[Core] 账号状态没能读取:", error));
  }

  /** Throws while it is not known; then it soon is. */
  function snapshot(): Snapshot {
    const core = present();
    if (known?.client === core) return known;
    if (!isRefreshQueued) refreshSoon();
    throw new Error("本机 Core 账号状态尚未加载，正在恢复");
  }
  function atHand(): Snapshot | undefined {
    try {
      return snapshot();
    } catch {
      return undefined;
    }
  }
  // atHand may have just queued a refresh. This waits behind it and takes what it found, and loads
  // only if there is still nothing.
  const current = async () => atHand() ?? inOrder(async () => known ?? load(present()));

  // The Core is picked when the call is made and compared again when its turn comes and after the
  // answer, so an operation meant for one Core is never sent to its successor.
  async function operation<Answer>(name: string, ...args: readonly unknown[]): Promise<Answer> {
    const core = present();
    return inOrder(async () => {
      if (client() !== core) throw new Error(SWITCHED);
      const own = ++generation;
      isOperating = true;
      try {
        // Cleared before the load, so that a change heard during it is no longer ignored and leads
        // to another reading.
        const answer = await ask(core, name, args).finally(() => (isOperating = false));
        if (client() !== core) throw new Error(SWITCHED);
        await load(core);
        return answer as Answer;
      } catch (error) {
        // After a failure it is unclear what the Core did, so the snapshot goes. A generation that
        // has moved on belongs to a later change, whose result is left alone.
        if (generation === own) known = undefined;
        throw error;
      }
    });
  }

  const keeper: AccountKeeper = {
    session: {
      member: () => atHand()?.member,
      // Follows the account, not the counter above: "core a1" stays the same when only the tokens
      // of a1 are renewed.
      generation: () => `core ${atHand()?.auth?.accountId ?? ""}`,
      snapshot: () => atHand()?.auth,
      current: async () => (await current()).auth,
      // Another account gives undefined, so a request is not repeated under somebody else's name.
      // If the same account already has a newer access token, that is returned without asking.
      // Only when the refused token is still the current one, or there is no session, is the Core
      // told to refresh.
      async recover(refused) {
        const { auth } = await current();
        if (auth && auth.accountId !== refused.accountId) return undefined;
        if (auth && auth.accessToken !== refused.accessToken) return auth;
        await operation("refresh");
        return known?.auth;
      },
      // Any answer but true, null included, counts as not renewed, while a failed operation
      // rejects.
      renew: async () => (await operation<boolean | null>("refresh")) === true,
    },
    login: ({ email, password, revokeSlotId }) => operation("login", email, password, revokeSlotId),
    register({ email, password, displayName, inviteCode, otpToken, emailOtp }) {
      // Two places that this desktop leaves empty.
      const names = [email, password, displayName, inviteCode, undefined, undefined];
      return operation("register", ...names, otpToken, emailOtp);
    },
    sendRegistrationOtp: (email) => operation("sendRegistrationOtp", email),
    verifyRegistrationOtp: (...given) => operation("verifyRegistrationOtp", ...given),
    logout: () => operation("logout"),
    listDevices: () => operation("listDevices"),
    revokeDevice: (slotId) => operation("revokeDevice", slotId),
  };
  return {
    keeper,
    /** The Core tells of its account or workspaces. What an operation changes is read with it. */
    hearOfChange: () => void (isOperating || refreshSoon()),
  };
}
