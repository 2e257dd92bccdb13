/*
 * Announces a count to docks as a signal on the session bus, over one connection that opens with
 * the first badge and is shared by later ones.
 */
import type { Socket } from "node:net";
import type { MessageBus } from "dbus-native";
import { launcherName } from "./launcher";

const entry = "com.canonical.Unity.LauncherEntry";

let connecting: Promise<MessageBus> | undefined;

/** Docks that show numbers listen for this signal, and find the icon by the launcher entry's name. */
export async function showBadge(count: number): Promise<void> {
  const bus = await (connecting ??= connect());
  const values = [
    ["count", ["x", count]],
    ["count-visible", ["b", count > 0]],
  ];
  bus.sendSignal("/com/riziro/app", entry, "Update", "sa{sv}", [`application://${launcherName}`, values]);
}

async function connect(): Promise<MessageBus> {
  const { default: dbus } = await import("dbus-native");
  const bus = dbus.sessionBus();
  // Forgets a broken connection, so that the next badge opens a new one.
  for (const event of ["error", "close"]) bus.connection.on(event, () => (connecting = undefined));
  // An open bus connection must not keep the process running.
  (bus.connection.stream as Socket).unref();
  return bus;
}
