/*
 * Translates the window's pointer, wheel and key actions into the parameters of DevTools input
 * commands. Nothing is kept between calls; positions are divided by the zoom, since the window
 * counts in zoomed points.
 */
import type { ViewCommand, ViewKey, ViewPointer, ViewWheel } from "@riziro/shared/web-view";
import { macCommands } from "./mac-commands";

const buttonNames = ["left", "middle", "right", "back", "forward"] as const;
const pointerTypes = { moved: "mouseMoved", pressed: "mousePressed", released: "mouseReleased" } as const;

/**
 * `buttons` is a mask: 1 is left, 4 middle, 2 right, looked up in that order. A movement with mask
 * 2 names "right"; with mask 0 the index is -1, which finds nothing and gives "none".
 */
export function pointerEvent({ event, x, y, button, buttons, clicks, modifiers }: ViewPointer, zoom: number) {
  // A page that is pressed takes a movement as a selection only when it names the button.
  const held = buttons & 1 ? 0 : buttons & 4 ? 1 : buttons & 2 ? 2 : -1;
  return {
    type: pointerTypes[event],
    x: x / zoom,
    y: y / zoom,
    buttons,
    modifiers,
    clickCount: clicks,
    button: buttonNames[event === "moved" ? held : button] ?? ("none" as const),
  };
}

/**
 * Distances shrink like positions: a delta of 120 at zoom 2 scrolls 60.
 */
export const wheelEvent = ({ x, y, deltaX, deltaY, modifiers }: ViewWheel, zoom: number) => ({
  type: "mouseWheel" as const,
  x: x / zoom,
  y: y / zoom,
  modifiers,
  deltaX: deltaX / zoom,
  deltaY: deltaY / zoom,
});

const isMac = process.platform === "darwin";

/**
 * A press with text is "keyDown" and one without is "rawKeyDown", which writes nothing. Empty text
 * spreads to no keys at all.
 */
export function keyEvent({ event, key, code, keyCode, location, isRepeat, modifiers, text }: ViewKey) {
  return {
    type: event === "released" ? ("keyUp" as const) : text ? ("keyDown" as const) : ("rawKeyDown" as const),
    key,
    code,
    location,
    modifiers,
    windowsVirtualKeyCode: keyCode,
    autoRepeat: isRepeat,
    ...(text && { text, unmodifiedText: text }),
    ...(event === "pressed" && isMac && { commands: macCommands(code, modifiers) }),
  };
}

/** A command without a key, as a menu gives it. */
export const commandEvent = (name: ViewCommand) => ({ type: "rawKeyDown" as const, commands: [name] });
