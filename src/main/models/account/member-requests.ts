import type { AccountSession, MemberSession } from "./keeper";
import type { AccountAnswer, AccountRequest, AccountService } from "./service";

export type AskAsMember = ReturnType<typeof createMemberRequests>;

/**
 * Asks the service in the name of whoever is signed in. What it refuses for the token is asked once more with a new one.
 * Undefined when nobody is signed in, or somebody else by now: neither questions nor answers of one member are another's.
 * Rejects when the service does not answer.
 */
export function createMemberRequests({ service, session }: { service: AccountService; session: MemberSession }) {
  return async (
    request: Omit<AccountRequest, "token" | "baseUrl">,
    askedIn?: string | number,
  ): Promise<AccountAnswer | undefined> => {
    const send = ({ baseUrl, accessToken: token }: AccountSession) => service.ask({ ...request, baseUrl, token });
    const signedIn = await session.current();
    // Only now is it known for sure who is signed in.
    const generation = askedIn ?? session.generation();
    const isSame = () => generation === session.generation() && session.member() !== undefined;
    if (!signedIn || !isSame()) return undefined;
    let answer = await send(signedIn);
    if (answer.status === 401) {
      const renewed = await session.recover(signedIn);
      if (renewed && isSame()) answer = await send(renewed);
    }
    return isSame() ? answer : undefined;
  };
}
