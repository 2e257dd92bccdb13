/** What picture services are sent, each in the form that it takes. */
export const pictureSizes = ["1024x1024", "1536x1024", "1024x1536", "auto"] as const;
export const pictureQualities = ["auto", "low", "medium", "high"] as const;
/**
 * make cuts the list to this length without an error: of five references the fifth is dropped.
 */
export const MOST_REFERENCES = 4;

export interface ReferencePicture {
  bytes: Uint8Array;
  mediaType: string;
  filename: string;
}

export interface PictureOrder {
  prompt: string;
  size: (typeof pictureSizes)[number];
  quality: (typeof pictureQualities)[number];
  references: readonly ReferencePicture[];
}

export interface OrderBody {
  body: string | Uint8Array;
  contentType: string;
}

export type PictureProvider = "openai" | "xai";

/**
 * Addresses end at the host, because the callers append "/v1/..." themselves. Address and model
 * serve only where the person's settings are blank.
 */
export const pictureServices: Readonly<Record<PictureProvider, { label: string; address: string; model: string }>> = {
  openai: { label: "OpenAI", address: "https://api.openai.com", model: "gpt-image-1" },
  xai: { label: "xAI Grok", address: "https://api.x.ai", model: "grok-imagine-image" },
};

/**
 * JSON without references, a multipart form with them. `extra` is spread last, so its fields win
 * over those of the order. In the form each value becomes text: n is 1 in JSON and "1" here.
 */
export async function formOpenAiBody(order: PictureOrder, extra: Record<string, string>): Promise<OrderBody> {
  const { references, ...rest } = order;
  const fields = { ...rest, n: 1, ...extra };
  if (references.length === 0) return { body: JSON.stringify(fields), contentType: "application/json" };
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, String(value));
  for (const { bytes, mediaType, filename } of references) {
    const file = new Blob([Uint8Array.from(bytes)], { type: mediaType });
    // A single picture goes under "image"; several repeat the name "image[]".
    form.append(references.length === 1 ? "image" : "image[]", file, filename);
  }
  // Encoding the form picks the boundary that separates its parts, and the content-type header
  // names it. Body and header must therefore come from this same Response.
  const encoded = new Response(form);
  return { body: new Uint8Array(await encoded.arrayBuffer()), contentType: encoded.headers.get("content-type")! };
}

/**
 * Needs an entry for each of pictureSizes, as formXaiBody looks the size up here. 1536x1024
 * divided by 512 is 3:2.
 */
const shapes = { "1024x1024": "1:1", "1536x1024": "3:2", "1024x1536": "2:3", auto: "auto" };

/**
 * References travel inside the JSON as data URLs: one as `image`, several as `images`, none as
 * neither field. A size of "1024x1536" becomes ratio "2:3" at "2k", while "auto" stays "auto" at
 * "1k". Quality is sent only to the exact default model and only when it is not "auto"; a
 * condition that fails spreads nothing into the body.
 */
export function formXaiBody({ prompt, size, quality, references }: PictureOrder, model: string): OrderBody {
  const images = references.map(({ bytes, mediaType }) => ({
    type: "image_url",
    url: `data:${mediaType};base64,${Buffer.from(bytes).toString("base64")}`,
  }));
  const body = {
    model,
    prompt,
    response_format: "b64_json",
    n: 1,
    // Older models refuse these.
    ...(model.startsWith("grok-imagine") && {
      aspect_ratio: shapes[size],
      resolution: size.includes("1536") ? "2k" : "1k",
    }),
    ...(model === pictureServices.xai.model && quality !== "auto" && { quality }),
    ...(images.length === 1 ? { image: images[0] } : images.length > 1 && { images }),
  };
  return { body: JSON.stringify(body), contentType: "application/json" };
}
