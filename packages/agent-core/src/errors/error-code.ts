/**
 * By which code everybody knows what a turn has failed of. What services say has been read before it comes here; only the
 * libraries' own words, and those of this machine, are read now.
 */
import { accountFailureIn } from "@riziro/shared/account";
import {
  FAILURES,
  kindOfFailure,
  writtenFailureIn,
  type AgentErrorCode,
  type ServiceFailure,
} from "@riziro/shared/failures";
import { SIGN_IN_AGAIN } from "@riziro/shared/providers";
import { extractHttpStatus, isNetworkFailureText } from "./failure-texts";
import { isUnanswered } from "./unanswered";

/** Such failures happen on this machine, whatever their words have in common with those of a network. */
export const DISK_FULL = /\b(?:ENOSPC|EDQUOT)\b/;
export const PROGRAM_KILLED = /process terminated by signal/;

/** The first that fits decides. */
const RULES: readonly (readonly [AgentErrorCode, (said: string, kind: string) => boolean])[] = [
  ["unknown_error", (said) => DISK_FULL.test(said) || PROGRAM_KILLED.test(said)],
  // A service that was not reached may have a name that looks like another sign.
  ["network_error", isUnanswered],
  [
    "agent_runtime_not_found",
    (said, kind) => /agent_runtime_not_found|runtime (?:is )?not (?:installed|found)/i.test(`${kind}\n${said}`),
  ],
  ["empty_output", (_, kind) => kind === "empty_output"],
  ["login_expired", (said) => said.endsWith(SIGN_IN_AGAIN)],
  ["network_error", isNetworkFailureText],
];

export function classifyFailure(said: string, kind = ""): AgentErrorCode {
  const told = writtenFailureIn(said)?.kind ?? accountFailureIn(said);
  if (told) return FAILURES[told].turn;
  const known = RULES.find(([, fits]) => fits(said, kind))?.[0];
  const meant = known ? undefined : serviceFailureIn(said);
  return known ?? (meant ? FAILURES[meant.kind].turn : "unknown_error");
}

/** Libraries tell in words of their own how a reply has ended, and a Core what its services have said. */
export function serviceFailureIn(said: string): ServiceFailure | undefined {
  const status = extractHttpStatus(said) ?? 0;
  const kind = kindOfFailure({ status, words: said });
  return writtenFailureIn(said) ?? (kind && { kind, status, words: said, restMs: 0 });
}
