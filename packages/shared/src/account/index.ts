/** What people read when their team account cannot pay for a model, wherever they had asked it. */
import { SIGN_IN_AGAIN } from "../providers";

export const ACCOUNT_SIGNED_OUT = `团队账号的登录已失效，${SIGN_IN_AGAIN}`;
/** Nobody has to sign in again for that. */
export const ACCOUNT_UNREACHABLE = "无法连接团队服务器";
export const OUT_OF_CREDITS = "团队账号的积分不足";

/** Below it the account's service takes questions to models. */
export const MODELS_PATH = "/v1/proxy";

export const ACCOUNT_TITLES = { account_signed_out: "登录已失效", insufficient_credits: "额度不足" } as const;

/** By these sentences, in the middle of whatever a library or a protocol has put around them. */
export function accountFailureIn(text: string): "signed-out" | "no-credits" | undefined {
  if (text.includes(ACCOUNT_SIGNED_OUT)) return "signed-out";
  return text.includes(OUT_OF_CREDITS) ? "no-credits" : undefined;
}
