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
export interface ViewPlace {
  readonly kind: "place";
  readonly width: number;
  readonly height: number;
  /** Pixels of the screen for each of these. */
  readonly density: number;
  readonly isShown: boolean;
}

export type ViewAction =
  | ViewPlace
  | ViewPointer
  | ViewKey
  | ViewWheel
  /** What an input method shows before it is decided. */
  | { readonly kind: "compose"; readonly text: string; readonly start: number; readonly end: number }
  | { readonly kind: "write"; readonly text: string }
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
}

export type ViewNews = { readonly kind: "pointing" } & ViewPointing;
