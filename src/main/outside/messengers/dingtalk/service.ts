/** DingTalk's open interface. */
import { askService } from "@riziro/desktop/network";
import type { PlatformSite } from "../media";
import { answerIn } from "../read-record";
import { PlatformRefusal } from "../speaking";

/** Rejects with `failure` and what the service says. Its answer never repeats the secrets. */
export async function askDingTalk(
  { http, address }: PlatformSite,
  path: string,
  body: object,
  { failure, secrets, token }: { failure: string; secrets: readonly string[]; token?: string },
): Promise<Record<string, unknown>> {
  // Requests for a token or a line have none yet; spreading undefined then adds no header.
  const headers = { "content-type": "application/json", ...(token && { "x-acs-dingtalk-access-token": token }) };
  const request = { url: `${address}${path}`, method: "POST", headers, body: JSON.stringify(body) } as const;
  const answer = await askService(http, request, secrets);
  const said = answerIn(answer);
  if (!answer.isSuccess) {
    const reason = (typeof said.message === "string" ? said.message : answer.text).slice(0, 300);
    // The class tells callers what kind of failure it was: 403 becomes a `PlatformRefusal`, while
    // 429 and 503 stay plain errors, since they concern load or the service and not what was
    // asked.
    const Reason = answer.status < 500 && answer.status !== 429 ? PlatformRefusal : Error;
    throw new Reason(`${failure}: HTTP ${answer.status} ${reason}`.trim());
  }
  return said;
}
