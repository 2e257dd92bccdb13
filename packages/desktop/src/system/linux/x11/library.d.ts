/** The part of the library that we use; it has no types of its own. */
declare module "x11" {
  export interface KeyEvent {
    name: "KeyPress" | "KeyRelease";
    keycode: number;
    /** In milliseconds of the server. */
    time: number;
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
    /** 0 for a new value, 1 when it was taken away. */
    state: number;
  }
  /** Somebody wants what we have copied. */
  export interface SelectionRequest {
    name: "SelectionRequest";
    time: number;
    requestor: number;
    selection: number;
    target: number;
    property: number;
  }
  /** The answer to a request for a selection; its property is 0 when that is not to be had. */
  export interface SelectionNotify extends Omit<SelectionRequest, "name"> {
    name: "SelectionNotify";
  }
  export interface UnmapNotify {
    name: "UnmapNotify";
    event: number;
    wid: number;
    fromConfigure: 0 | 1;
  }
  export interface SelectionClear {
    name: "SelectionClear";
    selection: number;
  }
  export type ScreenEvent =
    KeyEvent | WindowEvent | PropertyEvent | SelectionRequest | SelectionNotify | SelectionClear;
  export interface PropertyValue {
    type: number;
    /** Bits of each of its parts. */
    format: 8 | 16 | 32;
    data: Buffer;
  }
  export interface TestExtension {
    KeyPress: number;
    KeyRelease: number;
    FakeInput(type: number, key: number, time: number, window: number, x: number, y: number): void;
  }
  export interface ShapeExtension {
    Op: { Set: number };
    /** Input: where the window takes the pointer. */
    Kind: { Input: number };
    Rectangles(operation: number, kind: number, window: number, x: 0, y: 0, areas: [][]): void;
    /** Without a mask it is the whole window again. */
    Mask(operation: number, kind: number, window: number, x: 0, y: 0, mask: 0): void;
  }
  type Answer<Result> = (error: unknown, result: Result) => boolean | void;
  export interface Client {
    stream: { unref?(): void };
    on(event: "event", listener: (event: ScreenEvent) => void): this;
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
      answer: Answer<PropertyValue>,
    ): void;
    ChangeProperty(
      /** 0 to replace what it holds, 2 to append to it. */
      mode: 0 | 2,
      window: number,
      name: number,
      type: number,
      width: 8 | 16 | 32,
      data: Buffer | number[],
    ): void;
    require(name: "xtest", answer: Answer<TestExtension>): void;
    require(name: "shape", answer: Answer<ShapeExtension>): void;
    AllocID(): number;
    CreateWindow(
      id: number,
      parent: number,
      x: number,
      y: number,
      width: number,
      height: number,
      border: number,
      depth: number,
      kind: number,
      visual: number,
      attributes: { eventMask: number },
    ): void;
    GetSelectionOwner(selection: number, answer: Answer<number>): void;
    SetSelectionOwner(owner: number, selection: number): void;
    ConvertSelection(requestor: number, selection: number, target: number, property: number): void;
    SendEvent(destination: number, propagate: 0 | 1, eventMask: number, event: SelectionNotify | UnmapNotify): void;
    QueryKeymap(answer: Answer<Buffer>): void;
    SetInputFocus(window: number, revertTo: 0 | 1 | 2): void;
    GetInputFocus(answer: Answer<{ focus: number }>): void;
    GetAtomName(atom: number, answer: Answer<string>): void;
    ChangeWindowAttributes(window: number, attributes: { eventMask?: number; overrideRedirect?: 0 | 1 }): void;
    QueryTree(window: number, answer: Answer<{ parent: number; children: number[] }>): void;
    QueryPointer(window: number, answer: Answer<{ rootX: number; rootY: number }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    RaiseWindow(window: number): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
    SendClientMessage(destination: number, window: number, type: number, width: 32, data: number[]): void;
  }
  export interface Display {
    client: Client;
    min_keycode: number;
    max_keycode: number;
    /** The bits that tell the things of one program apart. */
    resource_mask: number;
    screen: { root: number }[];
  }
  export function createClient(answer: (error: unknown, display: Display) => void): Client;
}
