/*
 * Plays the desktop panel on a session bus: it owns the watcher's name, remembers the icon that
 * registers there, and reads or clicks that icon's menu over D-Bus. Both labels and choose go
 * through readMenu, which waits until an icon has registered. A later registration takes the place
 * of the former one.
 */
import dbus from "dbus-native";
import { startSessionBus } from "../../tools/testing/session-bus";
import { until } from "./until";

const watcher = "org.kde.StatusNotifierWatcher";
const menu = { path: "/MenuBar", interface: "com.canonical.dbusmenu" };

type Item = [id: number, properties: { label?: string }, children: unknown[]];

/** A session bus with a panel on it that shows status icons. `environment` leads a host there. */
export async function startStatusPanel() {
  const { bus, environment, close } = await startSessionBus();
  let icon: string | undefined;
  bus.exportInterface({ RegisterStatusNotifierItem: (name: string) => void (icon = name) }, "/StatusNotifierWatcher", {
    name: watcher,
    methods: { RegisterStatusNotifierItem: ["s", "", ["service"], []] },
  });
  // The object is exported before the name is taken, so whoever sees the name finds the method
  // behind it.
  await bus.requestName(watcher, 0);

  async function readMenu(): Promise<{ id: number; label: string }[]> {
    const destination = await until("an icon is there", () => icon);
    await bus.invoke({ ...menu, destination, member: "AboutToShow", signature: "i", body: [0] });
    const answer = await bus.invoke({
      ...menu,
      destination,
      member: "GetLayout",
      signature: "iias",
      body: [0, -1, []],
    });
    const [, layout] = answer as [number, Item];
    // Index 2 holds the root's children; entries deeper in submenus are not listed.
    return layout[2].map((child) => {
      const [id, { label = "" }] = dbus.toPlain<Item>(child);
      return { id, label };
    });
  }

  return {
    environment,
    labels: async () => (await readMenu()).map(({ label }) => label),
    async choose(label: string): Promise<void> {
      // The menu is read anew for each choice, and the first label that contains the text wins.
      const id = (await readMenu()).find((item) => item.label.includes(label))?.id;
      if (id === undefined) throw new Error(`The menu has no "${label}".`);
      const body = [id, "clicked", ["i", 0], 0];
      await bus.invoke({ ...menu, destination: icon!, member: "Event", signature: "isvu", body });
    },
    close,
  };
}
