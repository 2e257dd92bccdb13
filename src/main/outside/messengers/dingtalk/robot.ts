/** What needs a token: the pictures of messages, and answers to chats whose address has run out. */
import { createAccessToken, type GivenToken } from "../access-token";
import { fetchMedia, type PlatformSite } from "../media";
import type { BotCredentials } from "../platform";
import { askDingTalk } from "./service";

/**
 * Taken from what `createRobot` returns, so `Download` follows the method's signature by itself.
 */
type Robot = ReturnType<typeof createRobot>;
export type Download = Robot["download"];

export function createRobot(site: PlatformSite, credentials: () => BotCredentials) {
  async function request({ account: appKey, secret: appSecret }: BotCredentials): Promise<GivenToken> {
    const answer = await askDingTalk(
      site,
      "/v1.0/oauth2/accessToken",
      { appKey, appSecret },
      { failure: "获取 access_token 失败", secrets: [appSecret] },
    );
    // Either spelling of the lifetime is read, and 7200 seconds stand in when both are absent.
    return { value: String(answer.accessToken), seconds: Number(answer.expireIn ?? answer.expiresIn ?? 7200) };
  }
  const accessToken = createAccessToken(credentials, request);
  async function ask(path: string, body: object, failure: string): Promise<Record<string, unknown>> {
    // Asked for before each request, not held here. The token is also listed as a secret, to keep
    // it out of error texts.
    const token = await accessToken.current();
    return askDingTalk(site, path, body, { failure, secrets: [token], token });
  }

  return {
    // Two steps: the code is exchanged for an address, then the bytes are fetched from there. A
    // caller that passes undefined for `robotCode` gets the account of the current credentials.
    async download(downloadCode: string, robotCode = credentials().account): Promise<Uint8Array> {
      const path = "/v1.0/robot/messageFiles/download";
      const { downloadUrl } = await ask(path, { downloadCode, robotCode }, "换取下载 URL 失败");
      if (typeof downloadUrl !== "string" || !downloadUrl) throw new Error("钉钉返回空 downloadUrl");
      return fetchMedia(site, downloadUrl);
    },
    /** To a person, or to the group that the chat is. */
    async write({ chatId, staffId }: { chatId: string; staffId: string }, content: string): Promise<void> {
      const message = {
        robotCode: credentials().account,
        msgKey: "sampleText",
        msgParam: JSON.stringify({ content }),
      };
      // The staff ID alone decides: "u1" goes to that person as `userIds: ["u1"]`, while a blank
      // one sends to the group whose conversation ID is `chatId`.
      await (staffId
        ? ask("/v1.0/robot/oToMessages/batchSend", { ...message, userIds: [staffId] }, "单聊消息没能发送")
        : ask("/v1.0/robot/groupMessages/send", { ...message, openConversationId: chatId }, "群消息没能发送"));
    },
  };
}
