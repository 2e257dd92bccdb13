import { parcelMarks, parcelPath, ticketHeader } from "@riziro/shared/wire";

type Message = string | Uint8Array<ArrayBuffer>;

/** Reads the messages of a connection in their order, also when a large one has to be fetched first. */
export function inOrder(ticket: string, read: (message: Message) => void, onLost: () => void) {
  const waiting: (string | ArrayBuffer)[] = [];
  let isFetching = false;

  function readAll(): void {
    while (!isFetching && waiting.length > 0) {
      const data = waiting.shift()!;
      if (typeof data !== "string") read(new Uint8Array(data));
      else if (data[0] === parcelMarks.text) fetchParcel(data, (bytes) => new TextDecoder().decode(bytes));
      else if (data[0] === parcelMarks.bytes) fetchParcel(data, (bytes) => new Uint8Array(bytes));
      else read(data);
    }
  }

  function fetchParcel(data: string, toMessage: (bytes: ArrayBuffer) => Message): void {
    isFetching = true;
    const request = new XMLHttpRequest();
    request.open("GET", parcelPath + data.slice(1));
    request.setRequestHeader(ticketHeader, ticket);
    request.responseType = "arraybuffer";
    request.onload = () => {
      if (request.status !== 200) return onLost();
      isFetching = false;
      read(toMessage(request.response as ArrayBuffer));
      readAll();
    };
    request.onerror = onLost;
    request.send();
  }

  return ({ data }: MessageEvent<string | ArrayBuffer>): void => {
    waiting.push(data);
    readAll();
  };
}
