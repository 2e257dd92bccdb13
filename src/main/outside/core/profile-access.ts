/**
 * A Core can guard the person's profile with a password. Its owner sets it; another device unlocks the profile with it, and
 * this desktop remembers it for as long as the connection lasts, in its memory only.
 */
import { isRecord } from "@riziro/shared";
import { checkProfilePassword } from "@riziro/shared/core";
import type { ProfileAccessState, ServedName, UserProfile } from "@riziro/shared/messages";
import type { DesktopAnswers } from "./answered-by-owner";
import { askCore } from "./ask-core";
import { CoreClientError } from "./connection";
import type { CoreTargets } from "./selection";

interface ProfileRequest {
  name: ServedName;
  operation: string;
  args?: readonly unknown[];
  windowId: string;
  password?: string | undefined;
}

/**
 * The requests for the profile share one map of passwords. Unlocking fills it, reading and
 * updating send what it holds, and a denial removes the entry. Nothing is stored elsewhere, so the
 * passwords end with the process.
 */
export function createProfileAccess(targets: CoreTargets): DesktopAnswers {
  /** By target and connection. */
  const unlocked = new Map<string, string>();
  // The generation is part of the key, so a new connection finds no password even for the same
  // target. Entries belong to the connection, not the window: two windows on one target share
  // them.
  function keyOf(windowId: string): string {
    const { targetId, generation } = targets.selection(windowId);
    return JSON.stringify([targetId, generation]);
  }

  async function ask({ operation, password, ...request }: ProfileRequest): Promise<unknown> {
    // Taken before the wait, since the window may have another selection by the time the Core
    // answers, and the denial concerns the connection that was asked.
    const key = keyOf(request.windowId);
    try {
      const service = { family: "profile", operation } as const;
      return await askCore(targets, { args: [], ...request, service, profilePassword: password });
    } catch (error) {
      // Only a denial of a password that was sent counts. This includes a failed unlock: a wrong
      // attempt also drops a password remembered earlier for this connection.
      if (password && codeOf(error) === "PROFILE_ACCESS_DENIED") unlocked.delete(key);
      throw inWordsOfPages(error);
    }
  }
  const remembered = (windowId: string) => unlocked.get(keyOf(windowId));

  return {
    "user-profile:get": async ({ window: { id: windowId } }) =>
      (await ask({
        name: "user-profile:get",
        operation: "getUserProfile",
        windowId,
        password: remembered(windowId),
      })) as UserProfile,
    "user-profile:update": async ({ window: { id: windowId } }, changes) =>
      (await ask({
        name: "user-profile:update",
        operation: "updateUserProfile",
        args: [changes],
        windowId,
        password: remembered(windowId),
      })) as UserProfile,
    // Asks the Core directly instead of through ask, because it sends no password and turns some
    // errors into a state.
    async "user-profile:get-access-state"({ window }): Promise<ProfileAccessState> {
      const name = "user-profile:get-access-state";
      const service = { family: "profile", operation: "getProfileAccessState" } as const;
      try {
        const state = await askCore(targets, { name, service, args: [], windowId: window.id });
        // An answer that is no record reads as neither owned nor configured, and so as restricted.
        const { owner, configured, updatedAt } = isRecord(state) ? state : {};
        return {
          supported: owner === true,
          configured: configured === true,
          ...(typeof updatedAt === "number" && { updatedAt }),
          ...(owner !== true && { reason: "restricted" }),
        };
      } catch (error) {
        // A Core that forbids or does not know the operation is reported as unsupported; other
        // failures, such as a lost connection, still reach the page.
        const isUnknown = error instanceof CoreClientError && (error.status === 403 || error.status === 404);
        if (isUnknown) return { supported: false, configured: false, reason: "unsupported" };
        throw error;
      }
    },
    "user-profile:set-access-password": ({ window }, password) => {
      // Null skips the check and goes to the Core as it is.
      if (password !== null) checkProfilePassword(password, "set");
      const name = "user-profile:set-access-password";
      return ask({ name, operation: "setProfileAccessPassword", args: [password], windowId: window.id });
    },
    async "user-profile:unlock"({ window: { id: windowId } }, password) {
      checkProfilePassword(password, "unlock");
      // Fixed before asking, so that the password is kept for the connection on which it was
      // tried, even if the selection changes meanwhile.
      const key = keyOf(windowId);
      const profile = await ask({ name: "user-profile:unlock", operation: "getUserProfile", windowId, password });
      // Reached only when the Core has answered with the profile, so a password that failed is not
      // remembered.
      unlocked.set(key, password);
      return profile as UserProfile;
    },
  };
}

const codeOf = (error: unknown) => (error instanceof CoreClientError ? error.code : undefined);

/** A page tells the cases apart by the beginning. */
function inWordsOfPages(error: unknown): unknown {
  // Errors that are no CoreClientError get an empty code, match neither pattern and pass
  // unchanged.
  const code = codeOf(error) ?? "";
  const { message } = error as Error;
  if (/^PROFILE_ACCESS_(REQUIRED|DENIED|LOCKED|NOT_CONFIGURED)$/.test(code)) return new Error(`${code}: ${message}`);
  // Both codes become one prefix that the Core itself does not use here, so a page has a single
  // case to recognise.
  if (/^(FORBIDDEN|UNSUPPORTED)_DOMAIN_OPERATION$/.test(code))
    return new Error(`PROFILE_ACCESS_UNSUPPORTED: ${message}`);
  return error;
}
