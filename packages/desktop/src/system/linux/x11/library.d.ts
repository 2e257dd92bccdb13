/** The part of the library that we use; it has no types of its own. */
declare module "x11" {
  export interface KeyPressEvent {
    name: "KeyPress";
    keycode: number;
    /** The modifiers that are held. */
    buttons: number;
  }
  export interface WindowEvent {
    name: "CreateNotify";
    wid: number;
  }
  export interface PropertyEvent {
    name: "PropertyNotify";
    wid: number;
    /** The property that has changed. */
    atom: number;
  }
  type Answer<Result> = (error: unknown, result: Result) => boolean | void;
  export interface Client {
    stream: { unref?(): void };
    on(event: "event", listener: (event: KeyPressEvent | WindowEvent | PropertyEvent) => void): this;
    on(event: "error" | "end", listener: (error?: unknown) => void): this;
    sync(): Promise<void>;
    terminate(): void;
    GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void;
    GrabKey(window: number, ownerEvents: 0 | 1, modifiers: number, key: number, pointer: 0 | 1, keyboard: 0 | 1): void;
    UngrabKey(window: number, key: number, modifiers: number): void;
    InternAtom(onlyIfExists: boolean, name: string, answer: Answer<number>): void;
    GetProperty(
      remove: 0 | 1,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      answer: Answer<{ data: Buffer }>,
    ): void;
    ChangeProperty(mode: 0, window: number, name: number, type: number, width: 8 | 32, data: Buffer | number[]): void;
    ChangeWindowAttributes(window: number, attributes: { eventMask: number }): void;
    QueryTree(window: number, answer: Answer<{ children: number[] }>): void;
    QueryPointer(window: number, answer: Answer<{ rootX: number; rootY: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
    SendClientMessage(destination: number, window: number, type: number, width: 32, data: number[]): void;
  }
  export interface Display {
    client: Client;
    min_keycode: number;
    max_keycode: number;
    screen: { root: number }[];
  }
  export function createClient(answer: (error: unknown, display: Display) => void): Client;
}
