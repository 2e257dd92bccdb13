import { setTimeout as wait } from "node:timers/promises";
import type { HttpRequest, ServiceAnswer } from "@riziro/desktop/network";
import type { OrderBody } from "./order";

interface AccountSession {
  baseUrl: string;
  bearer: string;
  accessToken: string;
  accountId: string;
}

/** The person's account with the service that makes pictures without a key of theirs. */
export interface PictureAccount {
  isSignedIn(): boolean;
  /** Undefined while nobody is signed in. */
  session(): Promise<AccountSession | undefined>;
  /** After the service has refused its tokens. */
  recoverSession(refused: AccountSession): Promise<AccountSession | undefined>;
}

interface ManagedOrder extends OrderBody {
  isEdit: boolean;
  idempotencyKey: string;
  signal: AbortSignal;
}

interface ManagedRoute {
  account: PictureAccount;
  ask(request: HttpRequest): Promise<ServiceAnswer>;
  /** How long to wait before each question what has become of an order. */
  delaysMs: readonly number[];
}

/** An order that a gateway gave up on goes on at the service, so it is asked for its picture and never ordered anew. */
export async function askManagedRoute(
  { account, ask, delaysMs }: ManagedRoute,
  session: AccountSession,
  { isEdit, idempotencyKey, signal, body, contentType }: ManagedOrder,
): Promise<ServiceAnswer> {
  const imagesAddress = ({ baseUrl }: AccountSession) => `${baseUrl.replace(/\/+$/, "")}/v1/proxy/images`;
  const authorization = ({ bearer }: AccountSession) => ({ authorization: `Bearer ${bearer}` });

  async function recovered(session: AccountSession): Promise<ServiceAnswer | undefined> {
    const operation = [isEdit ? "edit" : "generation", idempotencyKey].map(encodeURIComponent).join("/");
    const url = `${imagesAddress(session)}/operations/by-idempotency/${operation}`;
    for (const delay of delaysMs) {
      await wait(delay, undefined, { signal });
      const answer = await ask({ url, headers: authorization(session), signal });
      if (answer.status === 404) return undefined;
      if (answer.status !== 409 || !answer.text.includes('"IMAGE_OPERATION_PROCESSING"')) return answer;
    }
    return undefined;
  }

  async function order(session: AccountSession): Promise<ServiceAnswer> {
    const answer = await ask({
      url: `${imagesAddress(session)}/${isEdit ? "edits" : "generations"}`,
      method: "POST",
      headers: { ...authorization(session), "idempotency-key": idempotencyKey, "content-type": contentType },
      body,
      signal,
    });
    if (answer.status !== 504) return answer;
    try {
      return (await recovered(session)) ?? answer;
    } catch (error) {
      signal.throwIfAborted();
      console.warn("[AI 图片生成] 504 恢复检查失败:", error);
      return answer;
    }
  }

  const answer = await order(session);
  if (answer.status !== 401) return answer;
  const renewed = await account.recoverSession(session);
  return renewed ? order(renewed) : answer;
}
