import { startSessionBus } from "./session-bus";

const service = "org.freedesktop.Notifications";
const objectPath = "/org/freedesktop/Notifications";

/**
 * A session bus with a notice service on it, as a Linux desktop has. `environment` leads a host there.
 * With `clicksAtOnce` a person clicks on each notice before the host has heard its number.
 */
export async function startNoticeService({ clicksAtOnce = false } = {}) {
  const { bus, environment, close } = await startSessionBus();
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
    environment,
    /** Oldest first. */
    shown,
    close,
  };
}
