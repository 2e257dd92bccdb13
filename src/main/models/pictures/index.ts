/**
 * Pictures that an image service makes or changes, for the models of Chat and for agents. One is paid for when the
 * service draws it. So an order that only its gateway gave up on is asked for by its key, never placed again, and the
 * person's key goes to no site but the one in their settings.
 */
import {
  askService,
  HttpFailure,
  type HttpClient,
  type HttpRequest,
  type ServiceAnswer,
} from "@riziro/desktop/network";
import { ACCOUNT_SIGNED_OUT } from "@riziro/shared/account";
import { withoutKey } from "@riziro/shared/providers";
import { extensionOf, itemIn, PictureRefusal, readPicture, type PictureFile } from "./answer";
import { askManagedRoute, type PictureAccount } from "./managed-route";
import {
  formOpenAiBody,
  formXaiBody,
  MOST_REFERENCES,
  pictureQualities,
  pictureServices,
  pictureSizes,
  type PictureOrder,
  type PictureProvider,
  type ReferencePicture,
} from "./order";

export type { PictureProvider, ReferencePicture } from "./order";

export interface PictureSettings {
  /** With a key of the person's own, or through their account. */
  mode: "byok" | "official";
  provider: PictureProvider;
  apiKey: string;
  /** Either may be blank, for the provider's own. */
  baseUrl: string;
  model: string;
}

export interface PictureRequest {
  prompt: string;
  /** As a model has given them: what is on no list counts as "auto". */
  size?: unknown;
  quality?: unknown;
  references?: readonly ReferencePicture[];
  /** The same for every attempt at one picture, and for no other picture. */
  idempotencyKey: string;
  signal: AbortSignal;
}

interface MadePicture extends PictureFile {
  mode: PictureSettings["mode"];
  /** With its dot. */
  extension: string;
  revisedPrompt?: string;
}

export interface Pictures {
  readonly services: typeof pictureServices;
  hasAccount(): boolean;
  /** Rejects with what the model and the person are told. */
  make(request: PictureRequest): Promise<MadePicture>;
  test(): Promise<{ success: boolean; message: string }>;
}

interface PicturesPorts {
  http: HttpClient;
  settings(): PictureSettings;
  account: PictureAccount;
  recoveryDelaysMs?: readonly number[];
}

/** The better pictures take minutes, and come as text that is a third longer than they are. */
const limits = { timeLimitMs: 10 * 60_000, maximumBytes: 64 * 1024 * 1024 };
/** Models hear it too, whatever a service has written there. */
const MOST_REVISED_PROMPT = 10_000;
const RECOVERY_DELAYS_MS = [2, 3, 5, 10, 15, 20, 30, 30, 30, 30].map((seconds) => seconds * 1000);

export function createPictures(ports: PicturesPorts): Pictures {
  const { http, account, recoveryDelaysMs: delaysMs = RECOVERY_DELAYS_MS } = ports;
  const ask = (request: HttpRequest) => askService(http, request, [], limits);
  const addressOf = ({ provider, baseUrl }: PictureSettings) => baseUrl || pictureServices[provider].address;

  async function askWithKey(settings: PictureSettings, order: PictureOrder, signal: AbortSignal) {
    const { provider, apiKey } = settings;
    const model = settings.model || pictureServices[provider].model;
    const url = `${addressOf(settings)}/v1/images/${order.references.length > 0 ? "edits" : "generations"}`;
    async function send(extra: Record<string, string>): Promise<ServiceAnswer> {
      const { body, contentType } =
        provider === "xai" ? formXaiBody(order, model) : await formOpenAiBody(order, { model, ...extra });
      const headers = { authorization: `Bearer ${apiKey}`, "content-type": contentType };
      return ask({ url, method: "POST", headers, body, signal });
    }
    const answer = await send({ response_format: "b64_json" });
    // Some models know no other form, and refuse to be asked for it.
    const isTooMuch = provider === "openai" && answer.status === 400 && answer.text.includes("response_format");
    return isTooMuch ? send({}) : answer;
  }

  async function make(settings: PictureSettings, request: PictureRequest): Promise<MadePicture> {
    const { signal, idempotencyKey, references = [] } = request;
    const { mode, provider, apiKey } = settings;
    const session = mode === "official" ? await account.session() : undefined;
    const order: PictureOrder = {
      prompt: request.prompt.trim(),
      size: pictureSizes.find((size) => size === request.size) ?? "auto",
      quality: pictureQualities.find((quality) => quality === request.quality) ?? "auto",
      references: references.slice(0, MOST_REFERENCES),
    };
    if (!order.prompt) throw new PictureRefusal("参数缺失：prompt");
    if (mode === "official" && !session) throw new PictureRefusal("官方生图需要先登录 Riziro 团队账号。");
    if (!session && !apiKey) throw new PictureRefusal("请先在“自带 Key”模式填写 API Key。");
    const isTaken = ({ mediaType }: ReferencePicture) => /^image\/(png|jpeg|webp)$/i.test(mediaType);
    if (!session && provider === "xai" && !order.references.every(isTaken)) {
      throw new PictureRefusal("xAI Grok Imagine 参考图仅支持 PNG、JPEG 或 WebP。");
    }

    const answer = session
      ? await askManagedRoute({ account, ask, delaysMs }, session, {
          ...(await formOpenAiBody(order, { model: pictureServices.openai.model })),
          isEdit: order.references.length > 0,
          idempotencyKey,
          signal,
        })
      : await askWithKey(settings, order, signal);
    if (session && answer.status === 401) throw new PictureRefusal(ACCOUNT_SIGNED_OUT);
    const item = itemIn(answer);
    const source = {
      trustedOrigin: new URL(session?.baseUrl ?? addressOf(settings)).origin,
      ...(!session && provider === "openai" && { authorization: `Bearer ${apiKey}` }),
    };
    const file = await readPicture(item, { http, signal, ...source }).catch((error: unknown) => {
      signal.throwIfAborted();
      console.error("[AI 图片生成] 图片读取失败:", (error as Error).message);
      throw new PictureRefusal("图片生成结果无法读取，本次不会报告为成功。");
    });
    const { revised_prompt: revisedPrompt } = item;
    return {
      ...file,
      mode,
      extension: extensionOf(file.mediaType),
      ...(typeof revisedPrompt === "string" &&
        revisedPrompt && { revisedPrompt: revisedPrompt.slice(0, MOST_REVISED_PROMPT) }),
    };
  }

  return {
    services: pictureServices,
    hasAccount: account.isSignedIn,

    async make(request) {
      const settings = ports.settings();
      try {
        return await make(settings, request);
      } catch (error) {
        const message = withoutKey((error as Error).message, settings.apiKey);
        if (error instanceof PictureRefusal) throw new Error(message, { cause: error });
        if (!request.signal.aborted) console.error("[AI 图片生成] provider 请求失败:", message);
        const isTooSlow = error instanceof HttpFailure && error.kind === "timeout";
        const reason = isTooSlow ? "图片服务一直没有画完，请稍后重试" : message;
        throw new Error(`图片生成失败：${reason}`, { cause: error });
      }
    },

    async test() {
      const failure = (message: string) => ({ success: false, message });
      const settings = ports.settings();
      const { mode, provider, apiKey } = settings;
      const { label } = pictureServices[provider];
      const check = (url: string, key: string) =>
        askService(http, { url, headers: { authorization: `Bearer ${key}` } }, [key], { timeLimitMs: 10_000 });
      if (mode === "official") {
        const session = await account.session();
        if (!session) return failure("请先登录 Riziro 团队账号");
        try {
          const { baseUrl, accessToken } = session;
          const { isSuccess, status } = await check(
            `${baseUrl.replace(/\/+$/, "")}/v1/account/channels/health`,
            accessToken,
          );
          if (isSuccess) return { success: true, message: "连接成功，Riziro 官方生图服务可用" };
          const isSignedOut = status === 401 || status === 403;
          return failure(isSignedOut ? "Riziro 团队账号登录已失效，请重新登录" : `官方生图服务检查失败 (${status})`);
        } catch (error) {
          return failure(`官方生图服务连接失败: ${(error as Error).message}`);
        }
      }
      if (!apiKey) return failure(`请先填写 ${provider === "xai" ? "xAI" : "OpenAI"} API Key`);
      try {
        const { isSuccess, status, text } = await check(`${addressOf(settings)}/v1/models`, apiKey);
        if (!isSuccess) return failure(`${label} API 请求失败 (${status}): ${text.slice(0, 200)}`);
        return { success: true, message: `连接成功，${label} Images API 可用` };
      } catch (error) {
        return failure(`连接失败: ${(error as Error).message}`);
      }
    },
  };
}
