import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import path from "node:path";
import dbus from "dbus-native";

const service = "org.freedesktop.Notifications";
const objectPath = "/org/freedesktop/Notifications";

/**
 * A session bus with a notice service on it, as a Linux desktop has. `environment` leads a host there.
 * With `clicksAtOnce` a person clicks on each notice before the host has heard its number.
 */
export async function startNoticeService({ clicksAtOnce = false } = {}) {
  const folder = mkdtempSync(path.join(tmpdir(), "riziro-bus-"));
  const broker = dbus.createBroker();
  const busAddress = await new Promise<string>((resolve, reject) =>
    broker.listen({ socket: path.join(folder, "bus") }, (error, address) => (error ? reject(error) : resolve(address))),
  );
  const bus = dbus.sessionBus({ busAddress });
  const shown: { program: string; title: string; body: string; click(): void }[] = [];
  const answers = {
    GetCapabilities: () => ["actions", "body", "body-markup"],
    Notify(program: string, _replaces: number, _icon: string, title: string, body: string) {
      const id = shown.length + 1;
      const click = () => bus.sendSignal(objectPath, service, "ActionInvoked", "us", [id, "default"]);
      if (clicksAtOnce) process.nextTick(click);
      return shown.push({ program, title, body, click });
    },
    CloseNotification: (id: number) => bus.sendSignal(objectPath, service, "NotificationClosed", "uu", [id, 3]),
  };
  bus.exportInterface(answers, objectPath, {
    name: service,
    methods: {
      GetCapabilities: ["", "as", [], []],
      Notify: ["susssasa{sv}i", "u", [], []],
      CloseNotification: ["u", "", [], []],
    },
  });
  await bus.requestName(service, 0);
  return {
    environment: { DBUS_SESSION_BUS_ADDRESS: busAddress },
    /** Oldest first. */
    shown,
    close() {
      bus.connection.end();
      broker.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
