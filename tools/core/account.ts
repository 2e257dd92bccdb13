/** The team account that the Core keeps, for the desktop of its owner. */
import type { MemoryPage } from "@riziro/desktop/memory";
import type { AccountSession } from "../../src/main/models/account";

export function createAccountOperations(page: MemoryPage, session: () => Promise<AccountSession | undefined>) {
  const capabilities = (isRenewed: boolean) => page.call("channel:get-account-capabilities", isRenewed);
  return {
    async status() {
      const { isLoggedIn, teamAccountId, teamEmail } = await page.call("auth:get-auth-status");
      const { commercialMode, canSelfConfig: canSelfConfigApi, membershipTier } = await capabilities(false);
      return { isLoggedIn, teamAccountId, teamEmail, commercialMode, canSelfConfigApi, membershipTier };
    },
    teamAuth: async () => (await session().catch(() => undefined)) ?? null,
    async refresh() {
      await capabilities(true);
      return (await page.call("auth:get-auth-status")).isLoggedIn;
    },
    login: (email: string, password: string, revokeSlotId?: string) =>
      page.call("auth:login", { email, password, ...(revokeSlotId && { revokeSlotId }) }),
    register(...[email, password, displayName, inviteCode, , , otpToken, emailOtp]: (string | undefined)[]) {
      return page.call("auth:register", {
        email: email!,
        password: password!,
        displayName: displayName!,
        inviteCode,
        otpToken,
        emailOtp,
      } as never);
    },
    sendRegistrationOtp: (email: string) => page.call("auth:send-registration-otp", email),
    verifyRegistrationOtp: (email: string, otpToken: string, code: string) =>
      page.call("auth:verify-registration-otp", email, otpToken, code),
    logout: () => page.call("auth:logout"),
    listDevices: () => page.call("auth:list-devices"),
    revokeDevice: (slotId: string) => page.call("auth:revoke-device", slotId),
  };
}
