/** The team account that the Core keeps, for the desktop of its owner. */
import type { MemoryPage } from "@riziro/desktop/memory";
import type { AccountSession } from "../../src/main/models/account";

/**
 * Most operations just pass their arguments on to the desktop's own handlers through page; session
 * supplies the tokens that those calls do not return.
 */
export function createAccountOperations(page: MemoryPage, session: () => Promise<AccountSession | undefined>) {
  return {
    async status() {
      const { isLoggedIn, teamAccountId, teamEmail } = await page.call("auth:get-auth-status");
      // Picks three fields by name, so whatever else the handler returns stays here.
      return { isLoggedIn, teamAccountId, teamEmail };
    },
    async teamAuth() {
      // A session that fails to load counts as none: both end in null instead of an error.
      const given = await session().catch(() => undefined);
      if (!given) return null;
      const { baseUrl, accessToken: token, bearer } = given;
      const { teamAccountId, teamEmail } = await page.call("auth:get-auth-status");
      const { membershipTier } = await page.call("channel:get-account-capabilities", false);
      // Set only when the bearer differs from the access token. With token "a" and bearer "a" the
      // result has no proxyToken; with bearer "b" it has proxyToken "b".
      const proxyToken = bearer === token ? undefined : bearer;
      return { baseUrl, token, ...(proxyToken && { proxyToken }), membershipTier, teamEmail, teamAccountId };
    },
    async refresh() {
      // Awaited first, so that the login state is read after this call is through. If it fails,
      // refresh fails too.
      await page.call("channel:get-account-capabilities", true);
      return (await page.call("auth:get-auth-status")).isLoggedIn;
    },
    login: (email: string, password: string, revokeSlotId?: string) =>
      page.call("auth:login", { email, password, ...(revokeSlotId && { revokeSlotId }) }),
    // Arguments come by position. The fifth and sixth are skipped by the two gaps, so otpToken is
    // the seventh and emailOtp the eighth; closing the gaps would shift both.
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
