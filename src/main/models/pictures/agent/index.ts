/** Agents order pictures. Each order is recorded, so that the timeline shows how far it is, and later the picture. */
import { randomUUID } from "node:crypto";
import { join, parse, relative, sep } from "node:path";
import { defineAgentTool, jsonOutcome, textOutcome, type AgentTool } from "@riziro/agent-core/contract";
import { atomicWriteBeside, diskReason, ensureFolder, errorCode, resolveInside } from "@riziro/storage/files";
import { pictureTypeOf } from "@riziro/shared/conversations";
import type { ImageGenerationRecord } from "@riziro/shared/messages";
import * as z from "zod";
import type { Pictures, ReferencePicture } from "..";
import { extensionOf, type PictureFile } from "../answer";
import { MOST_REFERENCES, pictureQualities, pictureSizes } from "../order";
import { createPictureRecords, PICTURES_FOLDER } from "./records";

export { PICTURE_PLACES } from "./records";

interface Turn {
  sessionId: string;
  cwd: string;
}

export interface ShownElsewhere {
  /** What the agent reads. */
  told: string;
  hasArrived: boolean;
}

export interface SentPicture {
  name: string;
  bytes: Uint8Array;
}

interface OrderingTurn extends Turn {
  /** Keeps apart what two turns order under the same id of a call. */
  id: string;
  startedAt: number;
}

export interface AgentPicturesPorts {
  /** The person has switched it on, and there is somebody to ask. */
  isReady(): boolean;
  pictures: Pick<Pictures, "make">;
  storageDirOf(sessionId: string): string;
  /** The calls that the session still remembers: a rewind takes some back. */
  callsOf(sessionId: string): Promise<ReadonlySet<string>>;
  /** Fails, in words for the model, for what the session may not read. */
  readPicture(path: string, turn: Turn): Promise<{ bytes: Uint8Array; name: string; mediaType: string }>;
  /** To who follows the session from elsewhere. Gives what the agent is told of it; undefined when nobody does. */
  showElsewhere(sessionId: string, picture: SentPicture): Promise<ShownElsewhere | undefined>;
  /** Tells the pages that show the session. */
  changed(record: ImageGenerationRecord): void;
}

/** Stands in the record of an order that said nothing. */
const NO_PROMPT = "（无效提示词）";
const input = z.object({
  prompt: z.string().min(1).max(10_000).describe("What the picture shows, or what to change in the given ones."),
  size: z.enum(pictureSizes).optional(),
  quality: z.enum(pictureQualities).optional(),
  referenceImagePaths: z
    .array(z.string().min(1).max(4096))
    .min(1)
    .max(MOST_REFERENCES, `参考图最多只能提供 ${MOST_REFERENCES} 张。`)
    .optional()
    .describe("Local pictures to edit or to go by. They are sent to the picture service."),
  useLastGeneratedImage: z.boolean().optional().describe("Edit the picture that this session has made last."),
});

const DESCRIPTION =
  "Generate one image with AI, or edit up to four local reference images. Every call costs the user money: make one image, and another only when the user asks. Riziro shows the finished image in the reply, so do not repeat it as Markdown or open it.";

/** An agent can write there, and so could put a link in its place. */
function folderIn(storageDir: string): string {
  try {
    return resolveInside(storageDir, PICTURES_FOLDER);
  } catch (error) {
    const isGone = errorCode(error) === "ENOENT";
    throw new Error(isGone ? "当前会话存储目录不存在或不可访问" : "图片输出目录不在当前会话工作目录内", {
      cause: error,
    });
  }
}

export function createAgentPictures(ports: AgentPicturesPorts) {
  const { storageDirOf, changed } = ports;
  const records = createPictureRecords(storageDirOf);
  /** Each attempt is paid for, so two windows place the same one only once. */
  const retries = new Map<string, AbortController>();

  /** A copy of its own, so that a reply keeps its pictures whatever becomes of the files that they came from. */
  async function save(sessionId: string, name: string, { bytes, mediaType }: PictureFile) {
    const detected = pictureTypeOf(bytes);
    if (!detected) throw new Error("不支持的图片格式；仅支持 PNG、JPEG、GIF 和 WebP");
    if (detected !== mediaType) throw new Error("图片媒体类型与文件内容不一致");
    const storageDir = storageDirOf(sessionId);
    const folder = folderIn(storageDir);
    ensureFolder(folder);
    const extension = extensionOf(mediaType);
    const file = `${randomUUID()}${extension}`;
    await atomicWriteBeside(join(folder, file), bytes);
    const localPath = join(storageDir, PICTURES_FOLDER, file);
    return {
      localPath,
      relativePath: relative(storageDir, localPath).split(sep).join("/"),
      filename: name + extension,
      mediaType,
    };
  }

  async function lastPicture({ sessionId, startedAt }: OrderingTurn): Promise<ImageGenerationRecord | undefined> {
    const remembered = await ports.callsOf(sessionId);
    return (await records.list(sessionId)).findLast(
      ({ status, toolCallId, createdAt }) =>
        status === "succeeded" && (createdAt >= startedAt || remembered.has(toolCallId)),
    );
  }

  async function order(
    args: z.output<typeof input>,
    turn: OrderingTurn,
    toolCallId: string,
    signal: AbortSignal,
    retried?: ImageGenerationRecord,
  ) {
    const { size = "auto", quality = "auto", referenceImagePaths: paths = [], useLastGeneratedImage = false } = args;
    const { sessionId } = turn;
    const prompt = args.prompt.trim();
    const editedId = retried?.reference.generationId;
    const edited = editedId && (await records.list(sessionId)).find(({ id }) => id === editedId);
    const last = useLastGeneratedImage ? edited || (await lastPicture(turn)) : undefined;
    const now = Date.now();
    let record: ImageGenerationRecord = {
      version: 1,
      id: randomUUID(),
      sessionId,
      toolCallId,
      status: "requesting",
      prompt: prompt || NO_PROMPT,
      size,
      quality,
      reference: useLastGeneratedImage
        ? { kind: "last_generated", generationId: last?.id }
        : paths.length > 0
          ? { kind: "paths", paths }
          : { kind: "none" },
      ...(retried && { retryOf: retried.id }),
      createdAt: now,
      updatedAt: now,
    };
    const become = (change: Partial<ImageGenerationRecord>) => {
      const updatedAt = Date.now();
      const isOver = change.status === "succeeded" || change.status === "failed";
      record = { ...record, ...change, updatedAt, ...(isOver && { completedAt: updatedAt }) };
      records.append(record);
      changed(record);
    };
    become({});
    try {
      if (!prompt) throw new Error("参数缺失：prompt");
      if (useLastGeneratedImage && paths.length > 0) {
        throw new Error("useLastGeneratedImage 不能与 referenceImagePaths 同时使用");
      }
      if (useLastGeneratedImage && !last?.image) throw new Error("当前会话没有可用于编辑的已成功生成图片");
      const references: ReferencePicture[] = [];
      for (const path of last?.image ? [last.image.localPath] : paths) {
        const { bytes, name, mediaType } = await ports.readPicture(path, turn);
        references.push({ bytes, mediaType, filename: name });
      }
      const idempotencyKey = ["agent-gpt-image", sessionId, turn.id, toolCallId].join(":");
      const made = await ports.pictures.make({ prompt, size, quality, references, idempotencyKey, signal });
      become({ status: "saving" });
      const image = await save(sessionId, `generated-image-${toolCallId.replace(/[^\w-]/g, "_")}`, made);
      const { mode, revisedPrompt } = made;
      const isOfficial = mode === "official";
      become({
        status: "succeeded",
        image,
        mode,
        ...(isOfficial && { chargedCredits: 5 }),
        ...(revisedPrompt && { revisedPrompt }),
      });
      // As the agent's other tools find it: a project's session works elsewhere than in its own folder.
      const path = relative(turn.cwd, image.localPath).split(sep).join("/");
      return textOutcome(
        `图片已成功${references.length > 0 ? "编辑" : "生成"}（1 张）${isOfficial ? "，已扣 5 积分" : ""}，已附加到本轮回复。文件相对路径：${path}。${revisedPrompt ? `\n修订后的提示词：${revisedPrompt}` : ""}\n如需将图片用于皮肤壁纸等后续文件工作流，请使用该相对路径。图片已经显示给用户，回复里不要再写图片链接。`,
      );
    } catch (error) {
      const message = diskReason(error);
      console.error("[Agent GPT Image] failed:", message);
      try {
        become({ status: "failed", error: signal.aborted ? "已停止" : message.slice(0, 2000) });
      } catch (refusal) {
        console.error("[Agent GPT Image] failed to persist failure:", (refusal as Error).message);
      }
      throw error;
    }
  }

  /** Placed again by the person, as it was; what it makes belongs to the call that it came from. */
  async function retry(turn: Turn, generationId: string): Promise<void> {
    const key = `${turn.sessionId}/${generationId}`;
    const all = await records.list(turn.sessionId);
    const failed = all.find(({ id }) => id === generationId);
    if (!failed) throw new Error("图片生成记录不存在或不属于当前会话");
    if (failed.status !== "failed") throw new Error("这张图片没有失败，不需要重试");
    if (failed.prompt === NO_PROMPT) throw new Error("Agent 没有给出提示词，无法重试。请告诉它要画什么");
    if (retries.has(key) || all.some(({ retryOf }) => retryOf === generationId)) {
      throw new Error("这张图片已经重试过了");
    }
    const stop = new AbortController();
    retries.set(key, stop);
    const { prompt, size, quality, reference, toolCallId } = failed;
    const args = {
      prompt,
      size,
      quality,
      referenceImagePaths: reference.paths,
      useLastGeneratedImage: reference.kind === "last_generated" || undefined,
    };
    // How it ends stands in its record.
    const orderingTurn = { ...turn, id: generationId, startedAt: Date.now() };
    void order(input.parse(args), orderingTurn, toolCallId, stop.signal, failed).catch(() => {});
  }

  /** What the person has ordered again. What an agent orders ends with its turn. */
  async function stopRetry(sessionId: string, generationId: string): Promise<void> {
    const card = (await records.list(sessionId)).find(({ id }) => id === generationId);
    retries.get(`${sessionId}/${card?.retryOf}`)?.abort();
  }

  return {
    sendingToolFor: (turn: Turn): AgentTool =>
      defineAgentTool({
        server: "agent-image-output",
        name: "send_local_image",
        knownAs: "send_local_image",
        effect: { reads: "path" },
        description:
          "Show the user an image file that already exists: PNG, JPEG, GIF or WebP, up to 20 MB, in the session's folders. Riziro puts it into the reply, so do not repeat it as Markdown. Not for images that you only look at yourself.",
        input: () =>
          z.object({
            path: z.string().min(1).max(4096).describe("Relative paths resolve from the working directory."),
          }),
        async run({ path }) {
          const { bytes, name, mediaType } = await ports.readPicture(path, turn);
          const image = await save(turn.sessionId, parse(name).name, { bytes, mediaType });
          const shown = await ports.showElsewhere(turn.sessionId, { name, bytes });
          const outcome = jsonOutcome({ message: shown?.told ?? "图片已附加到本轮回复。", image });
          return { ...outcome, left: shown?.hasArrived ? { name } : undefined };
        },
      }),

    toolsFor(turn: Turn): AgentTool[] {
      if (!ports.isReady()) return [];
      const orderingTurn = { ...turn, id: randomUUID(), startedAt: Date.now() };
      return [
        defineAgentTool({
          server: "agent-gpt-image",
          name: "generate_image",
          knownAs: "generate_image",
          leaves: "nothing",
          description: DESCRIPTION,
          input,
          runsBesideOthers: true,
          run: (args, { toolUseId, signal }) => order(args, orderingTurn, toolUseId, signal),
        }),
      ];
    },
    list: records.list,
    passOn: records.passOn,
    retry,
    stopRetry,
  };
}
