/*
 * Binds the page's account and channel messages to the parts that do the work. Most handlers just
 * pass their arguments on to sign-in, devices, page requests or managed channels, and the rest are
 * answered from the session's state. Nothing is stored here: each call reads the session afresh,
 * so an answer reflects the moment it was asked.
 */
import type { PageMessages } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { createDevices } from "./devices";
import type { createManagedChannels } from "./managed-channels";
import type { createPageRequests } from "./page-requests";
import type { AccountService } from "./service";
import type { DeviceFields, Session } from "./session";
import type { createSignIn } from "./sign-in";

interface HandlerPorts {
  service: AccountService;
  session: Session;
  signIn: ReturnType<typeof createSignIn>;
  devices: ReturnType<typeof createDevices>;
  managed: ReturnType<typeof createManagedChannels>;
  askForPage: ReturnType<typeof createPageRequests>;
  device(): Promise<DeviceFields>;
  edition: "oss" | "commercial";
}

export function registerAccountHandlers(messages: PageMessages, ports: HandlerPorts): void {
  const { service, session, signIn, devices, managed, askForPage, device, edition } = ports;

  /** What the service says of itself, to anybody. */
  async function askOpenly(path: string): Promise<Record<string, unknown>> {
    // A blank base address means there is no service, so nothing is sent. That case, a failed
    // request and a refusal all end as an empty record, from which callers can destructure without
    // checks.
    const answer = service.baseUrl ? await service.ask({ path }).catch(() => undefined) : undefined;
    return answer?.isSuccess && isRecord(answer.data) ? answer.data : {};
  }
  const identity = async () => {
    const { deviceId, deviceName } = await device();
    // With no account kept, the machine stands in for the person: its device id and name are used.
    return { userId: session.kept()?.teamAccountId ?? deviceId, displayName: session.kept()?.teamEmail ?? deviceName };
  };

  messages.handle("auth:get-auth-status", () => {
    const isAvailable = service.baseUrl !== "";
    // Both must be there: a kept account without a current snapshot counts as signed out.
    const kept = session.snapshot() && session.kept();
    if (!kept) return { isAvailable, isLoggedIn: false };
    const { teamAccountId, teamEmail } = kept;
    return { isAvailable, isLoggedIn: true, teamAccountId, teamEmail };
  });
  // A session that cannot be renewed rejects, and the page then gets null, just as when nobody is
  // signed in.
  messages.handle("auth:get-team-auth", async () =>
    (await session.current().catch(() => undefined)) ? { baseUrl: service.baseUrl } : null,
  );
  messages.handle("auth:get-user-identity", identity);
  messages.handle("auth:update-profile", identity);
  messages.handle("auth:get-server-info", async () => {
    const { name, version } = await askOpenly("/v1/server-info");
    return { name, version };
  });
  // Anything but a literal true, including no answer at all, counts as no registration by code.
  messages.handle("auth:get-registration-options", async () => ({
    emailOtp: (await askOpenly("/v1/auth/registration-options")).emailOtp === true,
  }));

  messages.handle("auth:login", (_, credentials) => signIn.login(credentials));
  messages.handle("auth:register", (_, credentials) => signIn.register(credentials));
  messages.handle("auth:send-registration-otp", (_, email) => signIn.sendRegistrationOtp(email));
  messages.handle("auth:verify-registration-otp", (_, ...given) => signIn.verifyRegistrationOtp(...given));
  messages.handle("auth:logout", () => signIn.logout());
  messages.handle("auth:list-devices", () => devices.list());
  messages.handle("auth:revoke-device", (_, slotId) => devices.revoke(slotId));
  messages.handle("auth:request", (_, request) => askForPage(request));

  // The result of the sync is dropped, but the page still waits for it and hears of a rejection.
  messages.handle("channel:sync-from-server", async () => void (await managed.sync()));
  messages.handle("channel:get-official-health", () => managed.health());
  messages.handle("channel:get-build-target", () => edition);
  messages.handle("channel:get-commercial-mode", () => Boolean(session.snapshot() && session.kept()?.commercialMode));
  messages.handle("channel:get-account-capabilities", async (_, isForced) => {
    // Renewing comes first so that the rights read next are the new ones. If it rejects, the page
    // gets the error, not the old rights.
    if (isForced) await session.renew();
    const { commercialMode = false, canSelfConfigApi = true, membershipTier = "free" } = session.kept() ?? {};
    return { commercialMode, canSelfConfig: canSelfConfigApi, membershipTier };
  });
}
