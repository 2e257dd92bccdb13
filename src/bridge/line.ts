/*
 * Keeps one lasting line to the host over a series of WebSocket connections. Calls, notices and
 * replies become frames that go out at once while `socket` is set and otherwise wait in `unsent`;
 * incoming messages pass through `inOrder` and the frame reader to `take`, which settles calls by
 * their number and hands pushes to the page. `socket` is set by the host's `connected` frame, not
 * by the opening of the WebSocket. When a connection ends, `onclose` fails the calls concerned and
 * brings up the next one, whose address tells how many pushes have arrived.
 */
import {
  createFrameReader,
  errorFrom,
  largeMessage,
  linePath,
  lineProtocol,
  textFollows,
  toMessages,
  type FrameFromHost,
  type FrameFromPage,
} from "@riziro/shared/wire";
import { inOrder } from "./parcels";

/** The page's end of its line to the host. */
export interface HostLine {
  /**
   * Rejects when the connection breaks before the answer, or when an attempt to connect fails
   * while the call waits. On a connected line it has no time limit.
   */
  call(name: string, args: readonly unknown[]): Promise<unknown>;
  /**
   * Waits through failed attempts, unlike a call; the page is not told whether it arrived.
   */
  notify(name: string, args: readonly unknown[]): void;
  filePath(key: string): Promise<string>;
  refuseNavigation(address: string): void;
  /** How many frames went out on this connection. */
  readonly framesSent: number;
}

export interface LineEvents {
  push(name: string, payload: readonly unknown[]): void;
  /** The page should save what it holds before it returns; false when it could not. */
  save(): boolean;
  /** `isComplete` is false when the host could not keep all pushes for this page. */
  changed(connected: boolean, isComplete: boolean): void;
}

type Messages = ReturnType<typeof toMessages>;

const longestPause = 5_000;
/** The host keeps a push until it is confirmed: soon after it came, and at once when many come. */
const confirmAfterMs = 200;
const confirmAfterPushes = 16;

export function openLine(ticket: string, events: LineEvents): HostLine {
  // Stays the same over all connections of this line, as does the running count in `pushes`.
  const page = crypto.randomUUID();
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  let lastCall = 0;
  /** What waits for a connection. Nothing is ever sent a second time. */
  let unsent: { messages: Messages; call?: number }[] = [];
  let socket: WebSocket | undefined;
  let framesSent = 0;
  let pushes = 0;
  let confirmed = 0;
  let confirmation: ReturnType<typeof setTimeout> | undefined;
  let pause = 0;
  // Undefined until the first result, so that a first attempt that fails is told too.
  let wasConnected: boolean | undefined;

  function connect(): void {
    const next = new WebSocket(`ws://${location.host}${linePath}?page=${page}&received=${pushes}`, [
      lineProtocol,
      ticket,
    ]);
    // `inOrder` takes whatever is not a string for an ArrayBuffer; by default a browser gives a
    // Blob.
    next.binaryType = "arraybuffer";
    let isOver = false;
    const read = createFrameReader<FrameFromHost>((frame) => {
      // What is still being fetched when the connection ends comes again on the next one.
      if (!isOver) take(next, frame);
    });
    // A lost parcel closes the connection, since what is behind it could not be read in order
    // without it. A push inside it was not counted, so the next address does not claim it.
    next.onmessage = inOrder(ticket, read, () => next.close());
    next.onclose = () => {
      isOver = true;
      // `socket` is this one only if the host had said `connected`; otherwise nothing was sent on
      // it.
      if (socket === next) interrupted();
      else unreachable();
    };
  }

  function connected(next: WebSocket, isComplete: boolean): void {
    socket = next;
    framesSent = 0;
    // The address of this connection has already told the host this count.
    confirmed = pushes;
    pause = 0;
    const waiting = unsent;
    unsent = [];
    for (const { messages } of waiting) transmit(messages);
    // Comes last, so that what waited goes out before anything the page sends in response.
    tellChange(true, isComplete);
  }

  function interrupted(): void {
    socket = undefined;
    // While connected nothing stays in `unsent`, so these calls were sent and the host may have
    // carried them out.
    for (const [id] of calls) fail(id, "与后台的连接中断，不确定操作是否已经完成，请查看结果后再重试");
    connect();
    tellChange(false);
  }

  function unreachable(): void {
    for (const { call } of unsent) if (call !== undefined) fail(call, "暂时连接不上后台，请稍后重试");
    unsent = unsent.filter(({ call }) => call === undefined);
    setTimeout(connect, pause);
    // Gives 0, 50, 150, 350 ms and so on up to the limit; `connected` sets it back to 0.
    pause = Math.min(longestPause, pause * 2 + 50);
    tellChange(false);
  }

  function tellChange(isConnected: boolean, isComplete = true): void {
    if (isConnected === wasConnected) return;
    wasConnected = isConnected;
    events.changed(isConnected, isComplete);
  }

  function fail(id: number, message: string): void {
    calls.get(id)?.reject(new Error(message));
    calls.delete(id);
  }

  function take(from: WebSocket, frame: FrameFromHost): void {
    switch (frame[0]) {
      case "connected":
        return connected(from, frame[1]);
      case "push": {
        pushes += 1;
        if (pushes - confirmed >= confirmAfterPushes) confirm();
        else confirmation ??= setTimeout(confirm, confirmAfterMs);
        return events.push(frame[1], frame[2]);
      }
      case "save":
        // Saving runs before the reply is sent, so notices the page sends while it saves go out
        // ahead of it.
        return send(["saved", events.save()]);
      case "answer":
        // Numbers are not reused, so an answer to a call that has already failed finds no entry
        // and is dropped.
        calls.get(frame[1])?.resolve(frame[2]);
        return void calls.delete(frame[1]);
      case "failure":
        calls.get(frame[1])?.reject(errorFrom(frame[2]));
        return void calls.delete(frame[1]);
    }
  }

  function confirm(): void {
    clearTimeout(confirmation);
    confirmation = undefined;
    // Nothing is lost here: the next connection tells the count in its address.
    if (!socket) return;
    confirmed = pushes;
    send(["received", pushes]);
  }

  function transmit(messages: Messages): void {
    for (const message of messages) {
      if (message.length < largeMessage) socket!.send(message);
      else {
        // A Blob arrives as binary, so the host needs this mark to know that it holds text.
        if (typeof message === "string") socket!.send(textFollows);
        socket!.send(new Blob([message]));
      }
    }
    framesSent += 1;
  }

  function send(frame: FrameFromPage, call?: number): void {
    const messages = toMessages(frame);
    if (socket) transmit(messages);
    else unsent.push({ messages, call });
  }

  function ask(frameOf: (id: number) => FrameFromPage): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastCall;
      // If the frame cannot be encoded, this throws inside the executor: the promise rejects and
      // `calls` keeps no entry. An answer cannot overtake the next line, as both run in one turn.
      send(frameOf(id), id);
      calls.set(id, { resolve, reject });
    });
  }

  connect();

  return {
    call: (name, args) => ask((id) => ["call", id, name, args]),
    notify: (name, args) => send(["notice", name, args]),
    filePath: (key) => ask((id) => ["file-path", id, key]) as Promise<string>,
    refuseNavigation: (address) => send(["navigation-refused", address]),
    get framesSent() {
      return socket ? framesSent : 0;
    },
  };
}
