import { parcelMarks, parcelPath, ticketHeader } from "@riziro/shared/wire";

type Message = string | Uint8Array<ArrayBuffer>;

/** Decoded in one go, the text of a large file would hold up the page. */
const bytesInOneGo = 4 * 1024 * 1024;

/** Reads the messages of a connection in their order, also when a large one has to be fetched first. */
export function inOrder(ticket: string, read: (message: Message) => void, onLost: () => void) {
  const waiting: (string | ArrayBuffer)[] = [];
  let isReading = false;

  async function readAll(): Promise<void> {
    isReading = true;
    try {
      for (;;) {
        const message = messageOf(waiting.shift()!);
        read(message instanceof Promise ? await message : message);
        if (waiting.length === 0) return;
        // As if it came only now: whoever gets an answer must have it before the push that makes it old.
        await nextTask();
      }
    } finally {
      isReading = false;
    }
  }

  function messageOf(data: string | ArrayBuffer): Message | Promise<Message> {
    if (typeof data !== "string") return new Uint8Array(data);
    if (data[0] === parcelMarks.text) return fetchParcel(data).then(decode);
    if (data[0] === parcelMarks.bytes) return fetchParcel(data).then((bytes) => new Uint8Array(bytes));
    return data;
  }

  /** Never answers when the parcel is lost: the connection ends then. */
  function fetchParcel(data: string): Promise<ArrayBuffer> {
    return new Promise((resolve) => {
      const request = new XMLHttpRequest();
      request.open("GET", parcelPath + data.slice(1));
      request.setRequestHeader(ticketHeader, ticket);
      request.responseType = "arraybuffer";
      request.onload = () => (request.status === 200 ? resolve(request.response as ArrayBuffer) : onLost());
      request.onerror = onLost;
      request.send();
    });
  }

  return ({ data }: MessageEvent<string | ArrayBuffer>): void => {
    waiting.push(data);
    if (!isReading) void readAll();
  };
}

async function decode(bytes: ArrayBuffer): Promise<string> {
  const decoder = new TextDecoder();
  const pieces: string[] = [];
  for (let start = 0; start < bytes.byteLength; start += bytesInOneGo) {
    pieces.push(decoder.decode(bytes.slice(start, start + bytesInOneGo), { stream: true }));
    await nextTask();
  }
  const text = pieces.join("") + decoder.decode();
  // Whoever reads it takes as long again.
  await nextTask();
  return text;
}

function nextTask(): Promise<void> {
  const { port1, port2 } = new MessageChannel();
  return new Promise<void>((resolve) => {
    port1.onmessage = () => resolve();
    port2.postMessage(null);
  }).finally(() => port1.close());
}
