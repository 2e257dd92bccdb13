/** What needs a token: the pictures of messages. */
import { createAccessToken, type GivenToken } from "../access-token";
import { fetchMedia, type PlatformSite } from "../media";
import type { BotCredentials } from "../platform";
import { askDingTalk } from "./service";

export type Download = (code: string, robotCode: string | undefined) => Promise<Uint8Array>;

/**
 * Gives back one function that turns a message's download code into bytes in three steps: the
 * current token, a download URL bought with it, and the fetch of that URL.
 */
export function createDownload(site: PlatformSite, credentials: () => BotCredentials): Download {
  async function request({ account: appKey, secret: appSecret }: BotCredentials): Promise<GivenToken> {
    const answer = await askDingTalk(
      site,
      "/v1.0/oauth2/accessToken",
      { appKey, appSecret },
      { failure: "获取 access_token 失败", secrets: [appSecret] },
    );
    // The lifetime is looked for under two names, and counts as 7200 seconds when neither is
    // there.
    return { value: String(answer.accessToken), seconds: Number(answer.expireIn ?? answer.expiresIn ?? 7200) };
  }
  const accessToken = createAccessToken(credentials, request);

  // Without a robot code the bot's own account stands in, read at each call and so following
  // changed credentials.
  return async (downloadCode, robotCode = credentials().account) => {
    const token = await accessToken.current();
    const { downloadUrl } = await askDingTalk(
      site,
      "/v1.0/robot/messageFiles/download",
      { downloadCode, robotCode },
      { failure: "换取下载 URL 失败", secrets: [token], token },
    );
    if (typeof downloadUrl !== "string" || !downloadUrl) throw new Error("钉钉返回空 downloadUrl");
    return fetchMedia(site, downloadUrl);
  };
}
