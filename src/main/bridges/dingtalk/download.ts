/** What needs a token: the pictures of messages. */
import { startWatch } from "@riziro/shared";
import type { BotCredentials } from "../platform";
import { fetchMedia } from "../media";
import { askDingTalk, type DingTalkService } from "./service";

export type Download = (code: string, robotCode: string | undefined) => Promise<Uint8Array>;

export function createAccess(service: DingTalkService, credentials: () => BotCredentials): { download: Download } {
  let token: { value: string; account: string; age: () => number; lifetimeMs: number } | undefined;

  async function currentToken(): Promise<string> {
    const { account: appKey, secret: appSecret } = credentials();
    if (token && token.account === appKey && token.age() < token.lifetimeMs) return token.value;
    const answer = await askDingTalk(
      service,
      "/v1.0/oauth2/accessToken",
      { appKey, appSecret },
      { failure: "获取 access_token 失败", secrets: [appSecret] },
    );
    const lifetime = Number(answer.expireIn ?? answer.expiresIn ?? 7200);
    const lifetimeMs = Math.max(60, lifetime - 300) * 1000;
    token = { value: String(answer.accessToken), account: appKey, age: startWatch(), lifetimeMs };
    return token.value;
  }

  return {
    async download(downloadCode, robotCode = credentials().account) {
      const value = await currentToken();
      const { downloadUrl } = await askDingTalk(
        service,
        "/v1.0/robot/messageFiles/download",
        { downloadCode, robotCode },
        { failure: "换取下载 URL 失败", secrets: [value], token: value },
      );
      if (typeof downloadUrl !== "string" || !downloadUrl) throw new Error("钉钉返回空 downloadUrl");
      return fetchMedia(service.http, downloadUrl, service.isOurs);
    },
  };
}
