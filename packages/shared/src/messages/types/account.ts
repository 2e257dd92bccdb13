export interface DeviceIdentity {
  deviceId: string;
  deviceName: string;
  registeredAt: number;
}

export interface AccountCredentials {
  email: string;
  password: string;
  /** A device to sign out so that this one has room. */
  revokeSlotId?: string;
}

export interface RegistrationCredentials {
  email: string;
  password: string;
  displayName: string;
  inviteCode?: string;
  otpToken?: string;
  emailOtp?: string;
}

interface SignedInAccount {
  success: true;
  teamAccountId: string;
  teamEmail: string;
  displayName: string;
  membershipTier: string;
  commercialMode: boolean;
  isAdmin: boolean;
}

export type LoginResult =
  | (SignedInAccount & { channelRestore: { restored: unknown; warning?: string } })
  | { success: false; error: string; deviceLimit?: { maxDevices: number; devices: TeamDevice[] } };
export type RegistrationResult = (SignedInAccount & { joinedWorkspace?: unknown }) | { success: false; error: string };

export interface TeamDevice {
  /** The slot that the device takes. */
  id: string;
  deviceId: string;
  deviceName: string;
  platform: string;
  appVersion: string;
  lastUsedAt: unknown;
}

export interface AccountPageRequest {
  method: "GET" | "POST" | "PATCH" | "DELETE";
  path: string;
  body?: unknown;
  /** Orders once more what the person has ordered before and not paid yet. */
  isAnotherOrder?: boolean;
}

export interface AccountPageAnswer {
  ok: boolean;
  status: number;
  /** What the answer's JSON says, or its text. */
  data: unknown;
  /** Nothing new was ordered: the same order still waits to be paid. */
  isEarlierOrder?: boolean;
}

export interface AccountStatus {
  /** There is a service to sign in to. */
  isAvailable: boolean;
  isLoggedIn: boolean;
  /** The service has ended the sign-in: from another machine, for example. */
  wasRefused?: boolean;
  /** Also known while a session's time is up, and the service that could renew it does not answer. */
  teamAccountId?: string;
  teamEmail?: string;
}

export interface UserProfile {
  userName: string;
  /** An emoji or the address of an image. */
  avatar: string;
}

export interface ProfileAccessState {
  supported: boolean;
  configured: boolean;
  updatedAt?: number;
  reason?: "legacy" | "unsupported" | "restricted";
}
