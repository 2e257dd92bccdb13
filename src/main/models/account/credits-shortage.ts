import { parseJson } from "@riziro/shared";

/** Whether a refusal means that the account's credits are used up, and what the service says of it. */
export function creditsShortageIn(text: string, status: number): string | undefined {
  const isProvidersBalance = /insufficient\s+account\s+balance/i.test(text);
  const isCredits =
    !isProvidersBalance &&
    /额度不足|预扣费|平台额度|insufficient[\s_]*(?:credits|quota|balance)|[$＄]\s*\d/i.test(text);
  if (status !== 402 && !(status === 403 && isCredits)) return undefined;
  return wordsIn(text) ?? "账户额度不足，请联系管理员充值";
}

function wordsIn(text: string): string | undefined {
  const { message, error } = Object(parseJson(text)) as { message?: unknown; error?: unknown };
  const words = [message, Object(error).message, error].find((value) => typeof value === "string" && value.trim());
  return (words as string | undefined)?.replaceAll(/["\\\n]/g, " ").slice(0, 300);
}
