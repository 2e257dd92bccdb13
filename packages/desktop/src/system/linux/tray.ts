/** The icon among the desktop's status icons, and its menu. Both are objects on the session bus that panels read. */
import type { Socket } from "node:net";
import type { MessageBus } from "dbus-native";
import { statusIconPixels } from "../../icon";
import type { MenuItem, Tray, TrayOptions } from "../../runtime";

const watcher = "org.kde.StatusNotifierWatcher";
const watcherAddress = { destination: watcher, path: "/StatusNotifierWatcher", interface: watcher };
const itemInterface = "org.kde.StatusNotifierItem";
const itemPath = "/StatusNotifierItem";
const menuInterface = "com.canonical.dbusmenu";
const menuPath = "/MenuBar";

/**
 * Follows the bus signature "(ia{sv}av)". A property's value is a pair of signature and value, and
 * each child is wrapped in the same way, with its own signature.
 */
type Layout = [id: number, properties: [string, [string, unknown]][], children: ["(ia{sv}av)", Layout][]];

/** Rejects when there is no session bus. A panel that starts later shows the icon then. */
export async function showTray({ title, menu, onActivate }: TrayOptions): Promise<Tray> {
  const { default: dbus } = await import("dbus-native");
  const bus = dbus.sessionBus();
  // Never resolves. It lets the race below fail when the connection breaks before the match is
  // answered.
  const ended = new Promise<never>((_, reject) => {
    for (const event of ["error", "close"]) bus.connection.on(event, () => reject(new Error("没有会话总线")));
  });
  // Nobody waits for this promise once the race is over; a later end, such as the one hide()
  // brings about, must not surface as an unhandled rejection.
  ended.catch(() => {});

  // Both objects are exported before the icon is registered, because a panel may read them as soon
  // as it learns of the name.
  const menuObject = createMenuObject(bus, menu);
  exportItem(bus, title, onActivate);
  const register = () =>
    bus
      .invoke({ ...watcherAddress, member: "RegisterStatusNotifierItem", signature: "s", body: [bus.name] })
      .catch(() => {}); // no panel shows such icons yet
  // The match stands before the first registration, so a panel that starts in between is not
  // missed.
  await Promise.race([
    ended,
    bus.addMatch(`type='signal',sender='org.freedesktop.DBus',member='NameOwnerChanged',arg0='${watcher}'`),
  ]);
  bus.connection.on("message", ({ member, body }: { member?: string; body?: unknown[] }) => {
    // The body is name, old owner, new owner. Without a new owner the watcher has just gone; with
    // one it has started, perhaps again, and knows nothing of this icon.
    if (member === "NameOwnerChanged" && body?.[0] === watcher && body[2]) void register();
  });
  void register();
  (bus.connection.stream as Socket).unref();
  return {
    renew: menuObject.renew,
    // Only the menu is taken back by hand; the icon's own object goes with the connection.
    hide() {
      menuObject.end();
      bus.close().catch(() => {});
    },
  };
}

function exportItem(bus: MessageBus, title: string, onActivate: () => void): void {
  // One table gives both the values and their declared types, so the two cannot drift apart.
  const properties: Record<string, [signature: string, value: unknown]> = {
    Category: ["s", "ApplicationStatus"],
    Id: ["s", "riziro"],
    Title: ["s", title],
    Status: ["s", "Active"],
    WindowId: ["i", 0],
    IconName: ["s", ""],
    IconPixmap: ["a(iiay)", [[32, 32, Buffer.from(statusIconPixels())]]],
    ToolTip: ["(sa(iiay)ss)", ["", [], title, ""]],
    // A left click opens the menu too.
    ItemIsMenu: ["b", true],
    Menu: ["o", menuPath],
  };
  const click: [string, string, string[], string[]] = ["ii", "", ["x", "y"], []];
  bus.exportInterface(
    {
      ...Object.fromEntries(Object.entries(properties).map(([name, [, value]]) => [name, value])),
      Activate: () => onActivate(),
      SecondaryActivate: () => onActivate(),
      ContextMenu: () => {},
      Scroll: () => {},
    },
    itemPath,
    {
      name: itemInterface,
      methods: {
        Activate: click,
        SecondaryActivate: click,
        ContextMenu: click,
        Scroll: ["is", "", ["delta", "orientation"], []],
      },
      properties: Object.fromEntries(
        Object.entries(properties).map(([name, [type]]) => [name, { type, access: "read" as const }]),
      ),
    },
  );
}

function createMenuObject(bus: MessageBus, readMenu: () => readonly MenuItem[]): { renew(): void; end(): void } {
  let revision = 1;
  // Must stand before the layout: build() assigns it, and would otherwise reach a variable that is
  // not yet initialised.
  let actions = new Map<number, () => void>();
  let layout = build(readMenu());

  // Numbers the entries in the order they are walked, with 0 for the root: A holding B, followed
  // by C, gives A 1, B 2 and C 3. Numbers can shift between builds, so the actions are replaced
  // together with them.
  function build(items: readonly MenuItem[]): Layout {
    const found = new Map<number, () => void>();
    let lastId = 0;
    const layoutOf = (item: MenuItem): Layout => {
      const id = ++lastId;
      if (item === "separator") return [id, [["type", ["s", "separator"]]], []];
      if (item.run) found.set(id, item.run);
      // An entry with neither an action nor a submenu is only a line to read, and is shown as
      // disabled.
      const isEnabled = item.run !== undefined || item.items !== undefined;
      const properties: Layout[1] = [
        // An underscore would mark a key.
        ["label", ["s", item.label.replaceAll("_", "__")]],
        ["enabled", ["b", isEnabled]],
      ];
      if (item.items) properties.push(["children-display", ["s", "submenu"]]);
      return [id, properties, (item.items ?? []).map((inner) => ["(ia{sv}av)", layoutOf(inner)])];
    };
    const root: Layout = [0, [["children-display", ["s", "submenu"]]], []];
    root[2] = items.map((item) => ["(ia{sv}av)", layoutOf(item)]);
    actions = found;
    return root;
  }

  /** Panels ask before they open the menu; what has changed by then is told to them. */
  function renew(): boolean {
    const before = JSON.stringify(layout);
    layout = build(readMenu());
    // Only what a panel can see is compared. The actions are already the new ones, even when this
    // returns false.
    if (JSON.stringify(layout) === before) return false;
    revision++;
    // The 0 is the root: panels are to read the whole menu again.
    bus.sendSignal(menuPath, menuInterface, "LayoutUpdated", "ui", [revision, 0]);
    return true;
  }

  // Searches depth first, and gives undefined for a number that the present layout does not have.
  function find(id: number, from = layout): Layout | undefined {
    if (from[0] === id) return from;
    for (const [, child] of from[2]) {
      const found = find(id, child);
      if (found) return found;
    }
    return undefined;
  }

  const act = (id: number, event: string) => {
    // Other events need no answer, and a click on a number without an action does nothing.
    if (event === "clicked") actions.get(id)?.();
  };

  bus.exportInterface(
    {
      Version: 3,
      Status: "normal",
      TextDirection: "ltr",
      IconThemePath: [],
      // The wanted depth and property names are ignored: the whole subtree is returned, or the
      // whole menu for an unknown parent.
      GetLayout: (parent: number) => [revision, find(parent) ?? layout],
      GetGroupProperties: (ids: number[]) =>
        ids.flatMap((id) => {
          const item = find(id);
          return item ? [[id, item[1]]] : [];
        }),
      // The reply has to be a variant of some type, so an unknown entry or property gives an empty
      // string.
      GetProperty: (id: number, name: string) => find(id)?.[1].find(([key]) => key === name)?.[1] ?? ["s", ""],
      Event: (id: number, event: string) => act(id, event),
      EventGroup(events: [number, string][]) {
        for (const [id, event] of events) act(id, event);
        return [];
      },
      AboutToShow: () => renew(),
      // The menu is rebuilt once for the whole group, and then either all the numbers are reported
      // as changed or none. The second list is for errors and stays empty.
      AboutToShowGroup: (ids: number[]) => [renew() ? ids : [], []],
    },
    menuPath,
    {
      name: menuInterface,
      methods: {
        GetLayout: ["iias", "u(ia{sv}av)", ["parentId", "depth", "names"], ["revision", "layout"]],
        GetGroupProperties: ["aias", "a(ia{sv})", ["ids", "names"], ["properties"]],
        GetProperty: ["is", "v", ["id", "name"], ["value"]],
        Event: ["isvu", "", ["id", "eventId", "data", "timestamp"], []],
        EventGroup: ["a(isvu)", "ai", ["events"], ["idErrors"]],
        AboutToShow: ["i", "b", ["id"], ["needUpdate"]],
        AboutToShowGroup: ["ai", "aiai", ["ids"], ["updatesNeeded", "idErrors"]],
      },
      signals: { LayoutUpdated: ["ui", "revision", "parent"] },
      properties: {
        Version: { type: "u", access: "read" },
        Status: { type: "s", access: "read" },
        TextDirection: { type: "s", access: "read" },
        IconThemePath: { type: "as", access: "read" },
      },
    },
  );
  return { renew, end: () => bus.unexportInterface(menuPath) };
}
