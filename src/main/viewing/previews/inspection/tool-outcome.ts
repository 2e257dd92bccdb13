/** What a model gets to see of an inspection: the facts as text, and as many pictures as one answer carries. */
import type { ToolOutcome } from "@riziro/agent-core/contract";
import type { AgentPreviewResult } from "@riziro/shared/messages";
import type { Inspection, InspectionOutcome } from "./inspect-file";

/** A request to a model holds everything that its conversation has brought, and providers refuse a large one. */
const MOST_PICTURES = 12;
const MOST_BASE64 = 6 * 1024 * 1024;

type Picture = AgentPreviewResult["images"][number] & { filename?: string };
type Shown = Omit<Inspection, "visual" | "content"> &
  Pick<Inspection, "content"> & { visual?: Omit<NonNullable<Inspection["visual"]>, "images"> & { images: Picture[] } };

export function inspectionOutcome(result: Shown | Extract<InspectionOutcome, { error: unknown }>): ToolOutcome {
  if ("error" in result) {
    return { content: [{ type: "text", text: JSON.stringify(result, null, 2) }], details: result };
  }
  const { visual, warnings, ...facts } = result;
  const images = visual?.images ?? [];
  const taken = fitting(images);
  const summary = {
    ...facts,
    ...(visual && {
      visual: {
        ...visual,
        images: taken.map(({ filename, mediaType, page, data }) => ({
          filename,
          mediaType,
          page,
          bytes: Math.floor(data.length * 0.75),
        })),
        ...(taken.length < images.length && { totalImages: images.length }),
      },
    }),
    ...(warnings && { warnings }),
  };
  const texts = [
    taken.length > 0 &&
      "[Riziro] 以上图片仅供你观察核验，属于思考过程，不要用 send_local_image 转发给用户；只有用户明确要求查看这张图时才单独发送。",
    taken.length < images.length &&
      `[Riziro preview budget: 本次仅返回前 ${taken.length}/${images.length} 张图片以控制请求体大小；其余页面请用 scope=page 指定页码继续检查。]`,
  ];
  return {
    details: result,
    content: [
      { type: "text", text: JSON.stringify(summary, null, 2) },
      ...taken.flatMap(({ data, mediaType, page }) => [
        // Where a later cut leaves only some of them, each still says which it is.
        ...(taken.length > 1 && page ? [{ type: "text" as const, text: `第 ${page} 页：` }] : []),
        { type: "image" as const, data, mimeType: mediaType },
      ]),
      ...texts.flatMap((text) => (text ? [{ type: "text" as const, text }] : [])),
    ],
  };
}

function fitting(images: readonly Picture[]): Picture[] {
  let room = MOST_BASE64;
  const end = images.findIndex(({ data }, index) => index >= MOST_PICTURES || (room -= data.length) < 0);
  return end < 0 ? [...images] : images.slice(0, end);
}
