/** What somebody who works without a mouse wants next. Up and down lead to the previous and the next thing. */
export type NavigationCommand = "previous" | "next" | "left" | "right" | "confirm" | "back" | "altLeft" | "altRight";
export type Direction = Extract<NavigationCommand, "previous" | "next" | "left" | "right">;

/** Answers whether it has done something. */
type NavigationHandler = (command: NavigationCommand) => boolean;

const commands: Readonly<Record<string, NavigationCommand>> = {
  ArrowUp: "previous",
  ArrowDown: "next",
  ArrowLeft: "left",
  ArrowRight: "right",
  Enter: "confirm",
  Escape: "back",
};

export function keyToNavigationCommand(
  press: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey" | "shiftKey">,
): NavigationCommand | undefined {
  if (press.ctrlKey || press.metaKey || press.shiftKey) return undefined;
  return Object.hasOwn(commands, press.key) ? commands[press.key] : undefined;
}

export function isDirection(command: NavigationCommand): command is Direction {
  return command === "previous" || command === "next" || command === "left" || command === "right";
}

const handlers: { handle: NavigationHandler; priority: number }[] = [];

/** The handler of the highest priority is asked first; of two equals the newer one. */
export function onNavigation(handle: NavigationHandler, priority: number): () => void {
  const handler = { handle, priority };
  const place = handlers.findIndex((other) => other.priority <= priority);
  handlers.splice(place < 0 ? handlers.length : place, 0, handler);
  return () => void handlers.splice(handlers.indexOf(handler), 1);
}

export function navigate(command: NavigationCommand): boolean {
  return [...handlers].some(({ handle }) => handle(command));
}
