/*
 * Answers the pages' messages about the account and its models, mostly by handing them on to the
 * keeper, the managed channels or the page requests. `keeper()` is called again for each message
 * that needs it, because the sign-in may pass between this desktop and a Core while the handlers
 * stay registered. The answers formed here carry flags, rights, the member's id and email or a
 * base URL, but no tokens.
 */
import type { PageMessages } from "@riziro/desktop";
import type { AccountKeeper } from "./keeper";
import type { createManagedChannels } from "./managed-channels";
import type { createPageRequests } from "./page-requests";
import type { AccountService } from "./service";

interface HandlerPorts {
  service: AccountService;
  keeper(): AccountKeeper;
  managed: ReturnType<typeof createManagedChannels>;
  askForPage: ReturnType<typeof createPageRequests>;
  /** Whether the service has ended the last sign-in, and not the person. */
  wasRefused(): boolean;
}

export function registerAccountHandlers(messages: PageMessages, ports: HandlerPorts): void {
  const { service, keeper, managed, askForPage, wasRefused } = ports;
  messages.handle("auth:get-auth-status", () => {
    const { session } = keeper();
    // `snapshot()` holds only while the session does, but `member()` outlasts it: an expired
    // session gives `isLoggedIn: false` together with the team fields below.
    const status = { isAvailable: service.baseUrl !== "", isLoggedIn: session.snapshot() !== undefined };
    const member = session.member();
    if (!member) return { ...status, ...(wasRefused() && { wasRefused: true }) };
    return { ...status, teamAccountId: member.teamAccountId, teamEmail: member.teamEmail };
  });
  messages.handle("auth:get-team-auth", async () => {
    // May renew the session first. A failed renewal becomes null, just as when nobody is signed
    // in.
    const signedIn = await keeper()
      .session.current()
      .catch(() => undefined);
    return signedIn ? { baseUrl: signedIn.baseUrl } : null;
  });
  messages.handle("auth:get-registration-options", async () => ({
    emailOtp: (await service.describe("/v1/auth/registration-options")).emailOtp === true,
  }));

  messages.handle("auth:login", (_, credentials) => keeper().login(credentials));
  messages.handle("auth:register", (_, credentials) => keeper().register(credentials));
  messages.handle("auth:send-registration-otp", (_, email) => keeper().sendRegistrationOtp(email));
  messages.handle("auth:verify-registration-otp", (_, ...given) => keeper().verifyRegistrationOtp(...given));
  messages.handle("auth:logout", () => keeper().logout());
  messages.handle("auth:list-devices", () => keeper().listDevices());
  messages.handle("auth:revoke-device", (_, slotId) => keeper().revokeDevice(slotId));
  messages.handle("auth:request", (_, request) => askForPage(request));

  messages.handle("channel:get-official-health", () => managed.health());
  messages.handle("channel:get-commercial-mode", () => {
    const { session } = keeper();
    return session.snapshot() !== undefined && session.member()?.commercialMode === true;
  });
  messages.handle("channel:get-account-capabilities", async (_, isForced) => {
    const { session } = keeper();
    // Must come before `member()` is read, or the answer would show the rights from before the
    // renewal.
    if (isForced) await session.renew();
    // With nobody signed in the defaults apply: not commercial, own API allowed, tier "free".
    const { commercialMode = false, canSelfConfigApi = true, membershipTier = "free" } = session.member() ?? {};
    return { commercialMode, canSelfConfig: canSelfConfigApi, membershipTier };
  });
}
