/** A picture service on this machine. It draws a plain picture of the asked size, and remembers what it was asked. */
import type { IncomingMessage, ServerResponse } from "node:http";
import { buffer } from "node:stream/consumers";
import { setTimeout as wait } from "node:timers/promises";
import { pngOf } from "../sample-files/png";
import { sendJson, startLoopbackServer } from "../testing/loopback-server";

interface PictureServiceRequest {
  readonly method: string;
  readonly path: string;
  readonly key: string | undefined;
  readonly idempotencyKey: string | undefined;
  /** The fields of JSON or form; of a file in a form its name and type. */
  readonly fields: Readonly<Record<string, unknown>>;
}

type Failure = "refuse-format" | "time-out" | { status: number; message: string };

export interface PictureServiceOptions {
  /** The only key that is right. */
  key: string;
  port?: number;
  /** What it does instead of drawing, once for each that is given. */
  failures?: Failure[];
  /** How long it draws. */
  drawingMs?: number;
  /** It is done with no picture before that. */
  after?: Promise<unknown>;
  /** The picture is left at this address instead of coming along; "" stands for the service itself. */
  leaveAt?: string;
}

interface PictureService {
  readonly url: string;
  readonly requests: readonly PictureServiceRequest[];
  /** Those that are still to come; more can be added. */
  readonly failures: Failure[];
  /** How many pictures were drawn, and so paid for. */
  drawn(): number;
  close(): Promise<void>;
}

const colours = [
  [90, 160, 220],
  [230, 150, 90],
  [110, 190, 130],
] as const;

export async function startPictureService(options: PictureServiceOptions): Promise<PictureService> {
  const { key, port = 0, failures = [], drawingMs = 0, after, leaveAt } = options;
  const requests: PictureServiceRequest[] = [];
  /** By its key: the picture, and how often it still says that it is drawing. */
  const operations = new Map<string, { answer: object; busy: number }>();
  let drawn = 0;

  const explain = (error: unknown) => ({ error: { message: String(error) } });
  const { url, close } = await startLoopbackServer(answer, { port, explain });

  function draw({ prompt, size }: Record<string, unknown>): object {
    const [width = 1024, height = 1024] = String(size).split("x").map(Number).filter(Boolean);
    const data = pngOf(colours[drawn++ % colours.length]!, width, height).toString("base64");
    const picture = leaveAt === undefined ? { b64_json: data } : { url: `${leaveAt || url}/pictures/1.png` };
    return { created: 1, data: [{ ...picture, revised_prompt: `${String(prompt)}，柔和的光线` }] };
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { method = "", url: path = "", headers } = request;
    const sentKey = headers.authorization?.replace(/^Bearer /, "");
    const idempotencyKey = headers["idempotency-key"]?.toString();
    const fields = await fieldsOf(request);
    requests.push({ method, path, key: sentKey, idempotencyKey, fields });

    if (path === "/pictures/1.png") {
      return void response.writeHead(200, { "content-type": "image/png" }).end(pngOf(colours[0]));
    }
    if (sentKey !== key) return sendJson(response, 401, { error: { message: `Incorrect API key: ${sentKey}` } });
    if (path === "/v1/models") return sendJson(response, 200, { object: "list", data: [] });
    const asked = /\/operations\/by-idempotency\/\w+\/(.+)$/.exec(path)?.[1];
    if (asked) {
      const operation = operations.get(decodeURIComponent(asked));
      if (!operation) return sendJson(response, 404, {});
      if (operation.busy-- > 0) return sendJson(response, 409, { code: "IMAGE_OPERATION_PROCESSING" });
      return sendJson(response, 200, operation.answer);
    }
    if (method !== "POST" || !/\/images\/(generations|edits)$/.test(path)) return sendJson(response, 404, {});

    const failure = failures.shift();
    if (failure === "refuse-format") {
      return sendJson(response, 400, { error: { message: "Unknown parameter: 'response_format'." } });
    }
    if (failure === "time-out") {
      if (idempotencyKey) operations.set(idempotencyKey, { answer: draw(fields), busy: 2 });
      return void response.writeHead(504).end("<h1>Gateway Time-out</h1>");
    }
    if (failure) return sendJson(response, failure.status, { error: { message: failure.message } });
    await Promise.all([wait(drawingMs), after]);
    sendJson(response, 200, draw(fields));
  }

  return {
    url,
    requests,
    failures,
    drawn: () => drawn,
    close,
  };
}

async function fieldsOf(request: IncomingMessage): Promise<Record<string, unknown>> {
  const body = await buffer(request);
  const type = request.headers["content-type"] ?? "";
  if (body.length === 0) return {};
  if (!type.startsWith("multipart/")) return JSON.parse(body.toString()) as Record<string, unknown>;
  const form = await new Response(Uint8Array.from(body), { headers: { "content-type": type } }).formData();
  const fields: Record<string, unknown> = {};
  for (const name of new Set(form.keys())) {
    const values = form
      .getAll(name)
      .map((value) => (typeof value === "string" ? value : `${value.name} ${value.type}`));
    fields[name] = values.length === 1 ? values[0] : values;
  }
  return fields;
}
