/**
 * Who keeps the sign-in. Usually this desktop does. A Core that works on this machine with this desktop's own folder has
 * the same tokens, and a refresh token serves once: then the Core keeps them alone, and this desktop asks it. Which of them
 * it is, `createAccount` decides in one place for all that the account does.
 */
import type { AnswerOf, ArgumentsOf, RequestName } from "@riziro/shared/messages";

/** Who is signed in, as it is known here: also while their time is up, until the service refuses to renew it. */
export interface Member {
  teamAccountId: string;
  teamEmail: string;
  membershipTier: string;
  commercialMode: boolean;
  canSelfConfigApi: boolean;
}

/** What is asked in a member's name, for as long as it holds. */
export interface AccountSession {
  baseUrl: string;
  /** What the account's models are asked with. */
  bearer: string;
  accessToken: string;
  accountId: string;
}

export interface MemberSession {
  member(): Member | undefined;
  /** Another one for another person, for the same who has signed in anew, and for another keeper. */
  generation(): string | number;
  /** As long as it holds, without a request. */
  snapshot(): AccountSession | undefined;
  /** Renewed when its time is up; rejects when the service does not do that. Undefined when nobody is signed in. */
  current(): Promise<AccountSession | undefined>;
  /** After the service has refused its tokens. Undefined when they cannot be renewed, and once somebody else is signed in. */
  recover(refused: AccountSession): Promise<AccountSession | undefined>;
  renew(): Promise<boolean>;
}

type Answering<Name extends RequestName> = (...args: ArgumentsOf<Name>) => Promise<AnswerOf<Name>>;

export interface AccountKeeper {
  session: MemberSession;
  login: Answering<"auth:login">;
  register: Answering<"auth:register">;
  sendRegistrationOtp: Answering<"auth:send-registration-otp">;
  verifyRegistrationOtp: Answering<"auth:verify-registration-otp">;
  logout: Answering<"auth:logout">;
  listDevices: Answering<"auth:list-devices">;
  revokeDevice: Answering<"auth:revoke-device">;
}

/** Asks whoever keeps the sign-in at that moment. */
export const sessionOf = (keeper: () => AccountKeeper): MemberSession => ({
  member: () => keeper().session.member(),
  generation: () => keeper().session.generation(),
  snapshot: () => keeper().session.snapshot(),
  current: () => keeper().session.current(),
  recover: (refused) => keeper().session.recover(refused),
  renew: () => keeper().session.renew(),
});
