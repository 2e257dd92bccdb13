/** A person's words to the makers. The host sends them, so that no page ever holds the account's token. */
import type { HttpClient } from "@riziro/desktop/network";
import type { Feedback } from "@riziro/shared/messages";
import * as z from "zod";

const ANSWER_BYTES = 64 * 1024;

/**
 * Trimming comes before the length checks, so content made of spaces alone is refused.
 */
const feedbackSchema = z.object({
  content: z.string().trim().min(1).max(5000),
  category: z.enum(["general", "bug", "suggestion", "experience"]),
  contact: z.string().trim().max(200).optional(),
});

/** What takes them. The token is that of somebody who is signed in. */
interface MakersService {
  address: string;
  accessToken?: string;
}

interface FeedbackPorts {
  http: Pick<HttpClient, "send">;
  service(): MakersService | undefined | Promise<MakersService | undefined>;
}

/**
 * Resolves only for a status from 200 to 299. Invalid input, a missing address and any other
 * status reject.
 */
export async function sendFeedback(given: Feedback, { http, service }: FeedbackPorts): Promise<void> {
  const { content, category, contact } = feedbackSchema.parse(given);
  // Without a service both values are undefined, and the check of the address covers that case
  // too.
  const { address, accessToken } = (await service()) ?? {};
  if (!address) throw new Error("未连接到 Riziro 服务端，请先在账户设置中登录团队账号。");
  // Slashes at the end of the address are cut first, so "host//" gives "host/v1/feedback". Without
  // a token the authorization header is left out.
  const { status, readText } = await http.send({
    url: `${address.replace(/\/+$/, "")}/v1/feedback`,
    method: "POST",
    headers: {
      "content-type": "application/json",
      ...(accessToken && { authorization: `Bearer ${accessToken}` }),
    },
    body: JSON.stringify({ content, ...(contact && { contact }), category, pageUrl: "riziro://settings/about" }),
  });
  if (status >= 200 && status <= 299) return;
  const reason = reasonIn((await readText(ANSWER_BYTES)).text);
  throw new Error(reason ?? `请求失败 (${status})`);
}

/**
 * A string in `error` is the reason. Other readable JSON usually gives undefined, and the caller
 * names the status instead. Text that does not parse, or a bare `null`, gives the fixed message.
 */
function reasonIn(text: string): string | undefined {
  try {
    const { error } = JSON.parse(text) as { error?: unknown };
    return typeof error === "string" ? error : undefined;
  } catch {
    return "请求失败";
  }
}
