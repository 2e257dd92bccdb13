import { request } from "./row";
import type {
  AccountCredentials,
  AccountPageAnswer,
  AccountPageRequest,
  AccountStatus,
  LoginResult,
  ProfileAccessState,
  RegistrationCredentials,
  RegistrationResult,
  TeamDevice,
  UserProfile,
} from "./types/account";

/** The hosted account, its devices, and the user's own profile. */
export const accountMessages = {
  "auth:login": request<[credentials: AccountCredentials], LoginResult>().as("auth.login"),
  "auth:logout": request<[], { channelsCleared: unknown; channelsBackedUp: false; warning?: string }>().as(
    "auth.logout",
  ),
  "auth:get-auth-status": request<[], AccountStatus>().as("auth.getAuthStatus"),
  "auth:register": request<[credentials: RegistrationCredentials], RegistrationResult>().as("auth.register"),
  "auth:get-team-auth": request<[], { baseUrl: string } | null>().as("auth.getTeamAuth"),
  /** To the account's service, with a token that no page gets. Null when nobody is signed in. */
  "auth:request": request<[request: AccountPageRequest], AccountPageAnswer | null>().as("auth.request"),
  "auth:list-devices": request<
    [],
    { ok: true; devices: TeamDevice[]; currentDeviceId: string } | { ok: false; error: string; currentDeviceId: string }
  >().as("auth.listDevices"),
  "auth:revoke-device": request<[slotId: string], { ok: true } | { ok: false; error: string }>().as(
    "auth.revokeDevice",
  ),
  "auth:get-registration-options": request<[], { emailOtp: boolean }>().as("auth.getRegistrationOptions"),
  "auth:send-registration-otp": request<
    [email: string],
    { success: boolean; otpToken?: string; resendAfterSec?: number; error?: string }
  >().as("auth.sendRegistrationOtp"),
  "auth:verify-registration-otp": request<
    [email: string, otpToken: string, code: string],
    { success: boolean; error?: string }
  >().as("auth.verifyRegistrationOtp"),

  "user-profile:get": request<[], UserProfile>().servedByCore("profile", "getUserProfile").as("getUserProfile"),
  "user-profile:update": request<[updates: Partial<UserProfile>], UserProfile>()
    .servedByCore("profile", "updateUserProfile")
    .as("updateUserProfile"),
  "user-profile:get-access-state": request<[], ProfileAccessState>()
    .servedByCore("profile")
    .as("getProfileAccessState"),
  "user-profile:set-access-password": request<[password: string | null]>()
    .servedByCore("profile")
    .as("setProfileAccessPassword"),
  "user-profile:unlock": request<[password: string], UserProfile>().servedByCore("profile").as("unlockUserProfile"),
};
