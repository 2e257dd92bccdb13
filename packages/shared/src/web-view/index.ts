/**
 * The line on which a window shows a page of the web. The host sends pictures as binary messages and news as JSON; the
 * window sends back what the person does there. Places are in pixels of the page as it is shown.
 */
export const viewPath = "/-/view";
export const viewProtocol = "riziro-view";

/** Added up like the DevTools protocol does. */
export const modifierBits = { alt: 1, control: 2, meta: 4, shift: 8 } as const;

export interface ViewPointer {
  readonly kind: "pointer";
  readonly event: "moved" | "pressed" | "released";
  readonly x: number;
  readonly y: number;
  /** As `MouseEvent.button` names it; -1 for none. */
  readonly button: number;
  readonly buttons: number;
  /** How many times in a row it was pressed. */
  readonly clicks: number;
  readonly modifiers: number;
}

export interface ViewKey {
  readonly kind: "key";
  readonly event: "pressed" | "released";
  readonly key: string;
  readonly code: string;
  readonly keyCode: number;
  readonly location: number;
  readonly isRepeat: boolean;
  readonly modifiers: number;
  /** What it writes, which an input method may have changed: "，" for the key ",". */
  readonly text: string;
}

export interface ViewWheel {
  readonly kind: "wheel";
  readonly x: number;
  readonly y: number;
  readonly deltaX: number;
  readonly deltaY: number;
  readonly modifiers: number;
}

/** The place that the page is shown in; a hidden page sends no pictures. */
interface ViewPlace {
  readonly kind: "place";
  readonly width: number;
  readonly height: number;
  /** Pixels of the screen for each of these. */
  readonly density: number;
  readonly screenWidth: number;
  readonly screenHeight: number;
  readonly isShown: boolean;
}

/** What a clipboard holds, in the forms that pages know. */
export interface ViewClipboard {
  readonly text?: string;
  readonly html?: string;
  /** A PNG in Base64. */
  readonly picture?: string;
}

export interface ViewDrag {
  readonly kind: "drag";
  readonly event: "entered" | "moved" | "left" | "dropped";
  readonly x: number;
  readonly y: number;
  readonly modifiers: number;
  /** Paths on this computer. */
  readonly files: readonly string[];
}

export type ViewCommand = "copy" | "cut" | "paste" | "pasteAndMatchStyle" | "selectAll" | "undo" | "redo";

export type ViewAction =
  | ViewPlace
  | ViewPointer
  | ViewKey
  | ViewWheel
  | ViewDrag
  /** What an input method shows before it is decided. */
  | { readonly kind: "compose"; readonly text: string; readonly start: number; readonly end: number }
  | { readonly kind: "write"; readonly text: string }
  /** What the person has copied elsewhere, and is about to paste here. */
  | { readonly kind: "clipboard"; readonly content: ViewClipboard }
  | { readonly kind: "command"; readonly name: ViewCommand }
  /** The answer to a `choice`. A colour changes many times before it is final. */
  | { readonly kind: "choose"; readonly value: string; readonly isFinal: boolean }
  | { readonly kind: "focus"; readonly isFocused: boolean }
  /** The window has heard that the page is another one. What comes from now on is meant for that. */
  | { readonly kind: "replaced" }
  | { readonly kind: "reload" }
  /** The last picture is on the screen; the next one may come. */
  | { readonly kind: "drawn" };

/** What is under the pointer. */
export interface ViewPointing {
  /** A name that CSS knows. */
  readonly cursor: string;
  /** The address of the link, or empty. */
  readonly link: string;
  /** The title that a page gives for it, or empty. */
  readonly hint: string;
  /** The page has done something of its own with the last turn of the wheel: a map becomes larger, for example. */
  readonly takesWheel: boolean;
}

export interface ViewArea {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** A menu was asked for, and the page has none of its own. */
export interface ViewMenu {
  readonly x: number;
  readonly y: number;
  /** Addresses; empty where there is none. */
  readonly link: string;
  readonly picture: string;
  readonly selection: string;
  readonly isEditable: boolean;
}

/** A field wants the person to choose something. */
export type ViewChoice = {
  readonly area: ViewArea;
  readonly fontSize: number;
  readonly isDark: boolean;
  readonly value: string;
} & (
  | { readonly type: "list"; readonly options: readonly ViewOption[] }
  | {
      readonly type: "date" | "time" | "datetime-local" | "month" | "week" | "color";
      readonly min: string;
      readonly max: string;
      readonly step: string;
    }
);

export interface ViewOption {
  readonly value: string;
  readonly label: string;
  readonly group: string;
  readonly isDisabled: boolean;
}

export type ViewNews =
  | ({ readonly kind: "pointing" } & ViewPointing)
  /** Where the person writes; without an area nowhere. */
  | { readonly kind: "caret"; readonly area: ViewArea | undefined }
  | { readonly kind: "menu"; readonly menu: ViewMenu }
  | { readonly kind: "choice"; readonly choice: ViewChoice }
  /** The Tab key has gone past the last or first place of the page, and the next one leaves it. */
  | { readonly kind: "passed" }
  /** Another document has taken the place of the one in which the person writes, and they have not asked for it. */
  | { readonly kind: "replaced"; readonly isByAgent: boolean }
  | { readonly kind: "crashed"; readonly isCrashed: boolean }
  /** The person has copied something in the page. */
  | { readonly kind: "copied"; readonly content: ViewClipboard };
