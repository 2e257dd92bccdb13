/** What the browser cannot do with its windows: take the frame away, keep one above all others, hide it, name it early. */
import { setTimeout as delay } from "node:timers/promises";
import type { PropertyValue, ShapeExtension } from "x11";
import { statusIconPixels } from "../../../icon";
import type { PopupManner } from "../../../runtime";
import type { FloatingWindow } from "../../floating-windows";
import { connectToScreen, screenServer, type ScreenServer } from "./connection";

const className = "Riziro";
/** Window managers put a window into frames of their own. */
const frameWindows = 3;
/** How long a browser may take until its first page has told its title. */
const introductionMs = 10_000;
/** How long a window manager may take to let go of a window. */
const withdrawalMs = 1_000;
const [substructureNotify, propertyChange] = [0x80000, 0x400000];
const everyDesktop = 0xffffffff;
/** The events that window managers listen to. */
const substructure = substructureNotify | 0x100000;

/** The windows of our browsers, as the X server numbers them. */
export async function browserWindows(): Promise<number[]> {
  const server = await screenServer();
  return findBelow(server, server.root, frameWindows);
}

async function findBelow(server: ScreenServer, window: number, depth: number): Promise<number[]> {
  const { client, ask } = server;
  // Windows come and go while we look.
  const tree = await ask<{ children: number[] }>((answer) => client.QueryTree(window, answer)).catch(() => undefined);
  const found = (tree?.children ?? []).map(async (child) => {
    if (await isOurs(server, child)) return [child];
    return depth > 1 ? findBelow(server, child, depth - 1) : [];
  });
  return (await Promise.all(found)).flat();
}

const isOurs = async (server: ScreenServer, window: number) =>
  (await textProperty(server, window, "WM_CLASS")).split("\0")[1] === className;

export async function textProperty(
  { client, ask, atom }: ScreenServer,
  window: number,
  property: string,
): Promise<string> {
  const name = await atom(property);
  const answer = await ask<{ data: Buffer }>((tell) => client.GetProperty(0, window, name, 0, 0, 256, tell)).catch(
    () => undefined,
  );
  return answer?.data.toString() ?? "";
}

/**
 * Until a page has told its title, a window shows the page's address, at first with the browser's icon. Waits for such a
 * window and gives it ours: once for the empty page that it begins with, and once for the page itself.
 */
export async function introduceWindow(title: string, isNew: (shown: string) => boolean): Promise<void> {
  // A connection of its own: what it follows is told to nobody else, and no longer when it closes.
  const server = await connectToScreen();
  const { client, root, atom } = server;
  const [name, text, icon, cardinal] = await Promise.all(
    ["_NET_WM_NAME", "UTF8_STRING", "_NET_WM_ICON", "CARDINAL"].map(atom),
  );
  const pixels = Buffer.from(statusIconPixels());
  const picture = Array.from({ length: pixels.length / 4 }, (_, place) => pixels.readUInt32BE(place * 4));
  let untitledPages = 2;
  const timer = setTimeout(() => {
    untitledPages = 0;
    client.terminate();
  }, introductionMs).unref();

  async function introduce(window: number): Promise<void> {
    if (
      untitledPages === 0 ||
      !isNew(await textProperty(server, window, "_NET_WM_NAME")) ||
      !(await isOurs(server, window))
    )
      return;
    client.ChangeProperty(0, window, name!, text!, 8, Buffer.from(title));
    client.ChangeProperty(0, window, icon!, cardinal!, 32, [32, 32, ...picture]);
    if (--untitledPages > 0) return;
    clearTimeout(timer);
    client.terminate();
  }
  // Windows are introduced one after the other: what still asks when the last one has closed the connection fails, and
  // each failure is costly.
  let introduced = Promise.resolve();
  client.on("event", (event) => {
    if (untitledPages === 0) return;
    if (event.name === "CreateNotify") client.ChangeWindowAttributes(event.wid, { eventMask: propertyChange });
    if (event.name === "PropertyNotify" && event.atom === name)
      introduced = introduced.then(() => introduce(event.wid));
  });
  client.ChangeWindowAttributes(root, { eventMask: substructureNotify });
}

/** Takes the frame of a window away and keeps it above all others and out of their lists, unless its manner is another. */
export async function floatWindow(
  window: number,
  { hasFrame, isOrdinary, isListed, isOnEveryDesktop, sizes }: PopupManner = {},
): Promise<FloatingWindow> {
  const { client, root, atom } = await screenServer();
  const [atoms, state, active, desktop] = await Promise.all(
    ["ATOM", "_NET_WM_STATE", "_NET_ACTIVE_WINDOW", "_NET_WM_DESKTOP"].map(atom),
  );
  const floating = await Promise.all(
    [
      ...(isOrdinary ? [] : ["_NET_WM_STATE_ABOVE"]),
      ...(isListed ? [] : ["_NET_WM_STATE_SKIP_TASKBAR", "_NET_WM_STATE_SKIP_PAGER"]),
    ].map(atom),
  );
  const end = hasFrame ? () => {} : await keepFrameless(window);
  if (sizes) await limitSize(window, sizes);
  for (const each of floating) client.SendClientMessage(root, window, state!, 32, [1, each, 0, 2, 0]);
  if (isOnEveryDesktop) client.SendClientMessage(root, window, desktop!, 32, [everyDesktop, 2, 0, 0, 0]);
  await client.sync();

  return {
    async hide() {
      client.UnmapWindow(window);
      await client.sync();
    },
    async show() {
      // A window manager forgets these when a window is taken away.
      client.ChangeProperty(0, window, state!, atoms!, 32, floating);
      if (sizes) await limitSize(window, sizes);
      client.MapWindow(window);
      client.SendClientMessage(root, window, active!, 32, [2, 0, 0, 0, 0]);
      await client.sync();
    },
    letClicksThrough: (isLetting) => letClicksThrough(window, isLetting),
    end,
  };
}

/** The browser puts the frame back whenever its colours change. Returns the end of it. */
async function keepFrameless(window: number): Promise<() => void> {
  // A connection of its own: what it follows is told to nobody else.
  const { client, ask, atom } = await connectToScreen();
  const hints = await atom("_MOTIF_WM_HINTS");
  async function takeFrame(): Promise<void> {
    const { data } = await ask<PropertyValue>((answer) => client.GetProperty(0, window, hints, 0, 0, 5, answer));
    const hasFrame = data.length < 12 || data.readUInt32LE(8) !== 0;
    if (hasFrame) client.ChangeProperty(0, window, hints, hints, 32, [2, 0, 0, 0, 0]);
    await client.sync();
  }
  client.on("event", (event) => {
    // The window may just have gone.
    if (event.name === "PropertyNotify" && event.atom === hints) takeFrame().catch(() => {});
  });
  client.ChangeWindowAttributes(window, { eventMask: propertyChange });
  await takeFrame();
  return () => client.terminate();
}

async function limitSize(window: number, { smallest, largest }: NonNullable<PopupManner["sizes"]>): Promise<void> {
  const { client, atom } = await screenServer();
  const [normalHints, sizeHints] = await Promise.all(["WM_NORMAL_HINTS", "WM_SIZE_HINTS"].map(atom));
  const hasLeastAndMost = 0x10 | 0x20;
  const limits = [smallest.width, smallest.height, largest.width, largest.height];
  const rest = Array.from({ length: 9 }, () => 0);
  client.ChangeProperty(0, window, normalHints!, sizeHints!, 32, [hasLeastAndMost, 0, 0, 0, 0, ...limits, ...rest]);
}

async function letClicksThrough(window: number, isLetting: boolean): Promise<void> {
  const { client, ask } = await screenServer();
  const { Op, Kind, Rectangles, Mask } = await ask<ShapeExtension>((answer) => client.require("shape", answer));
  if (isLetting) Rectangles(Op.Set, Kind.Input, window, 0, 0, []);
  else Mask(Op.Set, Kind.Input, window, 0, 0, 0);
  await client.sync();
}

/**
 * Takes a window out of the window manager's hands, and hides it until it is shown. So it gets no frame and no keys, and is
 * there on every desktop and above programs that fill the screen.
 */
export async function detachWindow(window: number): Promise<FloatingWindow> {
  const { client, root, ask, atom } = await screenServer();
  const [atoms, state, above] = await Promise.all(["ATOM", "_NET_WM_STATE", "_NET_WM_STATE_ABOVE"].map(atom));
  const hide = async () => {
    client.UnmapWindow(window);
    await client.sync();
  };
  await hide();
  // A minimised window was hidden already, and its manager would keep it.
  client.SendEvent(root, 0, substructure, { name: "UnmapNotify", event: root, wid: window, fromConfigure: 0 });
  for (const end = performance.now() + withdrawalMs; performance.now() < end; await delay(10)) {
    if ((await ask<{ parent: number }>((answer) => client.QueryTree(window, answer))).parent === root) break;
  }
  client.ChangeWindowAttributes(window, { overrideRedirect: 1 });
  return {
    hide,
    async show() {
      client.MapWindow(window);
      client.RaiseWindow(window);
      // Nobody else tells the browser that it is no longer minimised.
      client.ChangeProperty(0, window, state!, atoms!, 32, [above!]);
      await client.sync();
    },
    letClicksThrough: (isLetting) => letClicksThrough(window, isLetting),
    end() {},
  };
}

export async function pointerPlace(): Promise<{ x: number; y: number }> {
  const { client, root, ask } = await screenServer();
  const { rootX, rootY } = await ask<{ rootX: number; rootY: number }>((answer) => client.QueryPointer(root, answer));
  return { x: rootX, y: rootY };
}
