import { push, request } from "./row";

export const accountMessages = {
  "auth:get-device-identity": request().as("auth.getDeviceIdentity"),
  "auth:get-user-identity": request().as("auth.getUserIdentity"),
  "auth:update-profile": request<[updates: unknown]>().as("auth.updateProfile"),
  "auth:login": request<[credentials: unknown]>().as("auth.login"),
  "auth:logout": request().as("auth.logout"),
  "auth:get-auth-status": request().as("auth.getAuthStatus"),
  "auth:register": request<[credentials: unknown]>().as("auth.register"),
  "auth:get-server-info": request().as("auth.getServerInfo"),
  "auth:get-team-auth": request().as("auth.getTeamAuth"),
  "auth:list-devices": request().as("auth.listDevices"),
  "auth:revoke-device": request<[slotId: string]>().as("auth.revokeDevice"),
  "auth:get-registration-options": request().as("auth.getRegistrationOptions"),
  "auth:send-registration-otp": request<[email: string]>().as("auth.sendRegistrationOtp"),
  "auth:verify-registration-otp":
    request<[email: string, otpToken: string, code: string]>().as("auth.verifyRegistrationOtp"),

  "user-profile:get": request().scoped("getUserProfile"),
  "user-profile:update": request<[updates: unknown]>().scoped("updateUserProfile"),
  "user-profile:get-access-state": request().scoped("getProfileAccessState"),
  "user-profile:set-access-password": request<[password: string | null]>().scoped("setProfileAccessPassword"),
  "user-profile:unlock": request<[password: string]>().scoped("unlockUserProfile"),

  "team:auth-restored": push(),
};
