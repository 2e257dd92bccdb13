import { modifierBits, type ViewKey, type ViewPointer, type ViewWheel } from "@riziro/shared/web-view";

const buttonNames = ["left", "middle", "right", "back", "forward"] as const;
const pointerTypes = { moved: "mouseMoved", pressed: "mousePressed", released: "mouseReleased" } as const;

export const pointerEvent = ({ event, x, y, button, buttons, clicks, modifiers }: ViewPointer, zoom: number) => ({
  ...{ type: pointerTypes[event], x: x / zoom, y: y / zoom, buttons, modifiers, clickCount: clicks },
  button: buttonNames[button] ?? ("none" as const),
});

export const wheelEvent = ({ x, y, deltaX, deltaY, modifiers }: ViewWheel, zoom: number) => ({
  ...{ type: "mouseWheel" as const, x: x / zoom, y: y / zoom, modifiers },
  ...{ deltaX: deltaX / zoom, deltaY: deltaY / zoom },
});

export function keyEvent({ event, key, code, keyCode, location, isRepeat, modifiers }: ViewKey) {
  const isCommand = Boolean(modifiers & (modifierBits.control | modifierBits.meta));
  const text = key === "Enter" ? "\r" : [...key].length === 1 && !isCommand ? key : undefined;
  return {
    type: event === "released" ? ("keyUp" as const) : text ? ("keyDown" as const) : ("rawKeyDown" as const),
    ...{ key, code, location, modifiers, windowsVirtualKeyCode: keyCode, autoRepeat: isRepeat },
    ...(text && event === "pressed" && { text, unmodifiedText: text }),
  };
}
