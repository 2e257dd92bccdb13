/**
 * The team account while the Core on this machine keeps the sign-in: this desktop asks it, one thing after the other, and
 * remembers who is signed in until the Core tells of a change.
 */
import type { AccountKeeper, AccountSession, Member } from "../../models/account";
import type { CoreClient } from "./selection";

interface Snapshot {
  client: CoreClient;
  status: Partial<Member> & { isLoggedIn: boolean };
  auth: AccountSession | null;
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
  let chain: Promise<unknown> = Promise.resolve();
  let isRefreshQueued = false;
  let isOperating = false;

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
  function inOrder<Answer>(work: () => Promise<Answer>): Promise<Answer> {
    const answer = chain.then(work);
    chain = answer.catch(() => {});
    return answer;
  }

  async function load(core: CoreClient): Promise<Snapshot> {
    const before = known && JSON.stringify([known.status, known.auth]);
    for (let reading = 0; reading < MOST_READINGS; reading++) {
      const begun = generation;
      const status = (await ask(core, "status")) as Snapshot["status"];
      if (client() !== core) throw new Error(SWITCHED);
      if (begun !== generation) continue;
      const auth = (await ask(core, "teamAuth")) as AccountSession | null;
      if (client() !== core) throw new Error(SWITCHED);
      if (begun !== generation) continue;
      known = { client: core, status, auth };
      if (before !== JSON.stringify([status, auth])) changed();
      return known;
    }
    throw new Error("本机 Core 账号状态正在变化，请重试");
  }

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
  const current = async () => atHand() ?? inOrder(async () => known ?? load(present()));

  async function operation<Answer>(name: string, ...args: readonly unknown[]): Promise<Answer> {
    const core = present();
    return inOrder(async () => {
      if (client() !== core) throw new Error(SWITCHED);
      const own = ++generation;
      isOperating = true;
      try {
        const answer = await ask(core, name, args).finally(() => (isOperating = false));
        if (client() !== core) throw new Error(SWITCHED);
        await load(core);
        return answer as Answer;
      } catch (error) {
        if (generation === own) known = undefined;
        throw error;
      }
    });
  }

  const keeper: AccountKeeper = {
    session: {
      member() {
        const { isLoggedIn, ...member } = atHand()?.status ?? { isLoggedIn: false };
        return isLoggedIn ? (member as Member) : undefined;
      },
      generation: () => `core ${atHand()?.auth?.accountId ?? ""}`,
      snapshot: () => atHand()?.auth ?? undefined,
      current: async () => (await current()).auth ?? undefined,
      async recover(refused) {
        const { auth } = await current();
        if (auth && auth.accountId !== refused.accountId) return undefined;
        if (auth && auth.accessToken !== refused.accessToken) return auth;
        await operation("refresh");
        return known?.auth ?? undefined;
      },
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
