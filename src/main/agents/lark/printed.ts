/** What the programs print, as far as somebody may see it. */
import { isRecord, parseJson } from "@riziro/shared";
import type { LarkAuthStatus } from "@riziro/shared/messages";

const LONGEST = 300;
const ADDRESS = /https?:\/\/[^\s<>"']+/gi;

/**
 * Masks values behind telling names, so token=xyz becomes token=••••••, and cuts addresses at the
 * question mark. The length is limited last, so it counts what is left after that.
 */
export function cleaned(output: string): string {
  return output
    .replace(
      /(token|secret|authorization|cookie|password)(["']?\s*[=:]\s*)(?:bearer\s+)?["']?[^\s,;"']+/gi,
      "$1$2••••••",
    )
    .replace(ADDRESS, (address) => address.split("?")[0]!)
    .replaceAll(ANSI, "")
    .trim()
    .slice(0, LONGEST);
}
const ANSI = new RegExp(`${String.fromCharCode(27)}\\[[0-9;]*m`, "g");

/**
 * Unlike cleaned, this keeps the query, without which a login address would be incomplete.
 */
export const addressesIn = (output: string): string[] => output.match(ADDRESS) ?? [];

/**
 * The first match counts: "v1.2.3-beta.1" gives "1.2.3-beta.1", while "v20" has no dot and gives
 * null.
 */
export function versionIn(output: string): string | null {
  return /\d+\.\d+(?:\.\d+)?(?:[-+][\w.-]+)?/.exec(output)?.[0] ?? null;
}

/**
 * For a record, a needed login or a nonzero exit code outweighs any sign of being logged in. Only
 * a zero exit code with no sign either way means logged_out, as for {}.
 */
export function parseLarkAuthStatus(output: string, exitCode = 0): LarkAuthStatus {
  const read = readJson(output);
  const { isLoggedIn, needsLogin, userLabel, scopeCount } = read ? fromRecord(read) : fromText(output);
  const state =
    // A text that says so is believed before the exit code.
    !read && isLoggedIn
      ? "logged_in"
      : needsLogin || exitCode !== 0
        ? "reauthorization_required"
        : isLoggedIn
          ? "logged_in"
          : "logged_out";
  return { state, userLabel, scopeCount, checkedAt: Date.now() };
}

function readJson(output: string): Record<string, unknown> | undefined {
  const value = parseJson(output);
  return isRecord(value) ? value : undefined;
}

const word = (value: unknown) => (typeof value === "string" ? value.toLowerCase() : "");

function fromRecord(said: Record<string, unknown>) {
  const profile = [said.user, said.account, said.profile].find(isRecord) ?? {};
  const identity = isRecord(said.identities) && isRecord(said.identities.user) ? said.identities.user : {};
  const [status, tokenStatus] = [word(identity.status), word(identity.tokenStatus)];
  // In order of preference; the first string wins.
  const labels = [said.userLabel, said.email, identity.userName, profile.email, profile.name];
  return {
    isLoggedIn:
      [said.loggedIn, said.logged_in, said.authenticated, identity.available].includes(true) ||
      ["ready", "active"].includes(status),
    needsLogin: tokenStatus === "expired" || ["missing", "expired", "reauthorization_required"].includes(status),
    userLabel: labels.find((label) => typeof label === "string") ?? null,
    scopeCount: scopesIn(said.scopes ?? said.grantedScopes ?? identity.scope ?? said.scopeCount),
  };
}

/**
 * Takes a list, a text divided by spaces ("a b" gives 2) or a ready number. Null means unknown,
 * not zero.
 */
function scopesIn(value: unknown): number | null {
  if (Array.isArray(value)) return value.length;
  if (typeof value === "string") return value.split(/\s+/).filter(Boolean).length;
  return typeof value === "number" ? value : null;
}

function fromText(output: string) {
  const text = cleaned(output);
  // Tested first because "not logged in" also contains "logged in".
  const needsLogin = /re-?author|unauthor|expired|login required|not logged|status.*missing/is.test(text);
  return {
    needsLogin,
    isLoggedIn: !needsLogin && /logged\s*in|authenticated|status.*ready/is.test(text),
    userLabel: /[\w.+-]+@[\w-]+(?:\.[\w-]+)+/.exec(text)?.[0] ?? null,
    scopeCount: null,
  };
}
